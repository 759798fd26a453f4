// The SoC's inter-processor communication controller: for each processor a group of registers in which it posts
// messages and acknowledges those that it received.
#include "common/console/log.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/mailbox/mailbox.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// The registers of one processor; the groups lie 0x10 bytes apart. In set_clear the low half
// acknowledges and the high half posts: channel 2 is acknowledged with 0x4 and posted with
// 0x40000.
struct Group {
  static constexpr u32 size = 0x10;
  static constexpr Reg32 set_clear{0x08}, occupied{0x0c};
  static constexpr u32 acknowledge(ulong channel) { return 1u << channel; }
  static constexpr u32 post(ulong channel) { return 1u << (16 + channel); }
};
// Counted from the controller's base, not from a group.
constexpr Reg32 kHardwareConfiguration{0x3f0};
constexpr Field kChannels{kHardwareConfiguration, 7, 0};

struct vexa_ipcc {
  // Writes go to `own`; `other` is read to find the other processor's messages.
  Mmio own, other;
  u32 n_chans;
};

vexa_ipcc *controller(const mbox_chan *chan) { return priv<vexa_ipcc>(chan->dev); }
bool is_occupied(Mmio group, ulong channel) { return group.read(Group::occupied) >> channel & 1; }

// Valid ids are 0 to n_chans - 1. No reservation is recorded, so vexa_ipcc_free has nothing to
// undo.
int vexa_ipcc_request(mbox_chan *chan) { return chan->id < controller(chan)->n_chans ? 0 : -EINVAL; }
int vexa_ipcc_free(mbox_chan *chan) { return 0; }

// `data` isn't used: a message is just the channel's bit. While the previous one is still marked
// as occupied, the caller gets -EBUSY and may try again.
int vexa_ipcc_send(mbox_chan *chan, const void *data) {
  Mmio own = controller(chan)->own;
  if (is_occupied(own, chan->id)) return -EBUSY;
  own.set_bits(Group::set_clear, Group::post(chan->id));
  return 0;
}

// The flag is read in the sender's group, but the acknowledgement is written in our own. `data`
// stays untouched.
int vexa_ipcc_recv(mbox_chan *chan, void *data) {
  const vexa_ipcc *ipcc = controller(chan);
  if (!is_occupied(ipcc->other, chan->id)) return -ENODATA;
  ipcc->own.set_bits(Group::set_clear, Group::acknowledge(chan->id));
  return 0;
}

int enable_clock(udevice *dev) {
  clk *clock = devm_clk_get(dev, nullptr);
  if (!is_error(clock)) return clk_enable(clock);
  int error = pointer_error(clock);
  return error == -ENODATA || error == -ENOENT ? 0 : error;  // no clock in the node: the controller is always running
}

int vexa_ipcc_probe(udevice *dev) {
  auto *ipcc = priv<vexa_ipcc>(dev);
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  u32 proc_id;
  if (dev_read_u32(dev, "zq,proc-id", &proc_id)) return -EINVAL;
  // This also keeps 1 - proc_id below from wrapping around. For proc_id 1, `own` is at base + 0x10
  // and `other` at base.
  if (proc_id > 1) {
    dev_err(dev, "Invalid proc_id (%d)\n", proc_id);
    return -EINVAL;
  }
  ipcc->own = Mmio{base + Group::size * proc_id};
  ipcc->other = Mmio{base + Group::size * (1 - proc_id)};
  // The clock is enabled before the first register access, the read of the channel count.
  if (int error = enable_clock(dev)) return error;
  ipcc->n_chans = Mmio{base}.get(kChannels);
  return 0;
}

constexpr mbox_ops vexa_ipcc_mbox_ops = {
    .request = vexa_ipcc_request,
    .rfree = vexa_ipcc_free,
    .send = vexa_ipcc_send,
    .recv = vexa_ipcc_recv,
};

constexpr udevice_id vexa_ipcc_ids[] = {{"zq,vexor1-ipcc"}, {}};

}  // namespace

DRIVER(vexa_ipcc) = {
    .name = "vexa_ipcc",
    .id = UCLASS_MAILBOX,
    .of_match = vexa_ipcc_ids,
    .probe = vexa_ipcc_probe,
    .priv_auto = sizeof(vexa_ipcc),
    .ops = &vexa_ipcc_mbox_ops,
};

}  // namespace tarn
