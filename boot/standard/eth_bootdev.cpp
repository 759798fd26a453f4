// The boot device of each Ethernet port. Boot methods fetch their files over the network themselves.
#include "boot/standard/bootdev.h"
#include "boot/standard/bootflow.h"
#include "boot/standard/bootmeth.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "net/fetch.h"

namespace tarn {
namespace {

int eth_get_bootflow(udevice *dev, bootflow_iter *iter, bootflow *bflow) {
  if (int error = bootflow_iter_check_net(iter)) return error;
  if (int error = bootmeth_check(bflow->method, iter)) return error;
  char name[60];
  snprintf(name, sizeof name, "%s.%d", dev->name, iter->part);
  bflow->name = strdup(name);
  if (!bflow->name) return -ENOMEM;
  return bootmeth_read_bootflow(bflow->method, bflow);
}

int eth_bootdev_bind(udevice *dev) {
  uclass_plat<bootdev_uc_plat>(dev)->prio = BOOTDEVP_6_NET_BASE;
  return 0;
}

int eth_bootdev_hunt(const bootdev_hunter *) { return dhcp_run(0, nullptr, false) ? -EINVAL : 0; }

constexpr bootdev_ops kOps = {.get_bootflow = eth_get_bootflow};
constexpr udevice_id kCompatible[] = {{"q-tarn,bootdev-eth"}, {}};

}  // namespace

DRIVER(eth_bootdev) = {
    .name = "eth_bootdev",
    .id = UCLASS_BOOTDEV,
    .of_match = kCompatible,
    .bind = eth_bootdev_bind,
    .ops = &kOps,
};

BOOTDEV_HUNTER(eth_bootdev_hunt) = {
    .prio = BOOTDEVP_6_NET_BASE,
    .uclass = UCLASS_ETH,
    .drv = DRIVER_GET(eth_bootdev),
    .hunt = eth_bootdev_hunt,
};

}  // namespace tarn
