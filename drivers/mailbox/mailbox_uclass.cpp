// The mailbox class: finding a device's channels.
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/mailbox/mailbox.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

const mbox_ops *operations(const mbox_chan *chan) { return driver_ops<mbox_ops>(chan->dev); }

// The reference may name the controller or a node inside it.
int get_provider(ofnode node, udevice **devp) {
  // Zero means found. After a failure the parent is tried, and the caller sees the parent's error,
  // not this one.
  if (!uclass_get_device_by_ofnode(UCLASS_MAILBOX, node, devp)) return 0;
  return uclass_get_device_by_ofnode(UCLASS_MAILBOX, ofnode_get_parent(node), devp);
}

int default_xlate(mbox_chan *chan, const ofnode_phandle_args &args) {
  if (args.args_count != 1) return -EINVAL;
  chan->id = args.args[0];
  return 0;
}

}  // namespace

int mbox_get_by_index(udevice *dev, int index, mbox_chan *chan) {
  ofnode_phandle_args args;
  if (int error = dev_read_phandle_with_args(dev, "mboxes", "#mbox-cells", 0, index, &args)) return error;
  // The device must be known first, because the operations are looked up through chan->dev.
  if (int error = get_provider(args.node, &chan->dev)) return error;
  auto ops = operations(chan);
  if (int error = ops->of_xlate ? ops->of_xlate(chan, &args) : default_xlate(chan, args)) return error;
  // Comes last so that the driver can check the translated id, as vexa_ipcc_request does.
  return ops->request ? ops->request(chan) : 0;
}

// Unlike of_xlate and request, send is called without a null check, so a mailbox driver has to
// provide it.
int mbox_send(mbox_chan *chan, const void *data) { return operations(chan)->send(chan, data); }

UCLASS_DRIVER(mailbox) = {.name = "mailbox", .id = UCLASS_MAILBOX};

}  // namespace tarn
