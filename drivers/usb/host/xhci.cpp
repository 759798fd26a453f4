// Starting and stopping an xHCI controller, and dispatching the transfers to its devices.
#include "xhci.h"

#include <bit>

#include "common/text/format.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Regs = XhciRegisters;

// Brings a controller from an unknown state to running, and back to halted with its memory freed.
// xhci_register() locates the registers, resets the controller, gives it its rings, tables and
// scratchpad, and only then lets it run. From there on, the class reaches it through xhci_usb_ops,
// whose functions check the pipe's type and hand the transfer on. All of them share the xhci_ctrl
// in the device's private data, which owns the memory until xhci_cleanup().
constexpr ulong kHaltLimit = 16'000, kResetLimit = 250'000;  // in us

// Polls until the bit has the expected value. A register that reads as all ones means that the
// controller no longer responds, so waiting for the limit would be pointless.
int handshake(Mmio regs, const Bit<u32> &bit, bool expected, ulong limit) {
  for (ulong start = get_timer_us(0);; udelay(1)) {
    u32 value = regs.read(bit.reg);
    if (value == ~0u) return -ENODEV;
    if (bit.in(value) == expected) return 0;
    if (get_timer_us(start) > limit) return -ETIMEDOUT;
  }
}

// The controller must be halted before it is reset. Afterwards both waits are needed: it may clear
// the reset bit while it is still not ready for other register writes.
int xhci_reset(Mmio regs) {
  if (!regs.get(Regs::halted)) {
    regs.set(Regs::run, false);
    if (handshake(regs, Regs::halted, true, kHaltLimit)) {
      printf("Host not halted after %u microseconds.\n", uint{kHaltLimit});
      return -EBUSY;
    }
  }
  regs.set(Regs::reset, true);
  if (int err = handshake(regs, Regs::reset, false, kResetLimit)) return err;
  return handshake(regs, Regs::not_ready, false, kResetLimit);
}

// Memory for the controller's own use.
int create_scratchpad(xhci_ctrl *ctrl) {
  u32 count = ctrl->hccr.get(XhciCapability::scratchpads_high) << 5 | ctrl->hccr.get(XhciCapability::scratchpads_low);
  if (!count) return 0;
  u32 sizes = ctrl->hcor.read(Regs::page_size) & 0xffff;
  if (!sizes) return -EINVAL;
  // Bit n stands for pages of 4096 << n bytes, and the lowest bit set is taken: 1 gives 4096, 2
  // gives 8192.
  ctrl->page = size_t{4096} << std::countr_zero(sizes);
  auto list = dma_zeroed<le64>(count, XhciCapability::kPage);
  if (!list) return -ENOMEM;
  ctrl->scratchpad = list.release();
  // Counts in the controller's own field, so that after a failure halfway xhci_cleanup() frees
  // just the buffers that exist.
  for (; ctrl->scratchpads < count; ctrl->scratchpads++) {
    auto buffer = dma_zeroed(ctrl->page, ctrl->page);
    if (!buffer) return -ENOMEM;
    ctrl->scratchpad[ctrl->scratchpads] = address_for_device(buffer.release());
  }
  clean_for_device(ctrl->scratchpad, count * sizeof(le64));
  ctrl->dcbaa[0] = address_for_device(ctrl->scratchpad);
  clean_for_device(ctrl->dcbaa, sizeof(le64));
  return 0;
}

struct EventSegment {
  le64 address;
  le32 blocks, unused;
};

void set_up_events(const xhci_ctrl *ctrl) {
  EventSegment segment = {ctrl->event_ring.address_of(0), xhci_ring::kBlocks};
  memcpy(ctrl->erst, &segment, sizeof segment);
  clean_for_device(ctrl->erst, sizeof segment);
  Mmio regs = ctrl->run_regs;
  XhciInterrupter::dequeue.write(regs, ctrl->event_ring.address_of(0));
  regs.write(XhciInterrupter::table_size, (regs.read(XhciInterrupter::table_size) & 0xffff0000) | 1);
  // Comes last, because writing the table's address makes the controller take up the event ring;
  // size and dequeue pointer must be in place by then.
  XhciInterrupter::table.write(regs, address_for_device(ctrl->erst));
}

int xhci_mem_init(xhci_ctrl *ctrl) {
  constexpr int kSlots = 257;
  auto contexts = dma_zeroed<le64>(kSlots, XhciCapability::kPage);
  if (!contexts) {
    printf("unable to allocate DCBA\n");
    return -ENOMEM;
  }
  ctrl->dcbaa = contexts.release();
  auto table = dma_zeroed(sizeof(EventSegment));
  if (!table || !xhci_ring_create(&ctrl->cmd_ring, true) || !xhci_ring_create(&ctrl->event_ring, false)) return -ENOMEM;
  ctrl->erst = table.release();
  if (int err = create_scratchpad(ctrl)) return err;
  Regs::context_array.write(ctrl->hcor, address_for_device(ctrl->dcbaa));
  // Blocks are aligned, which leaves the address's lowest bit free to carry the cycle state that
  // the controller starts with.
  Regs::command_ring.write(ctrl->hcor, ctrl->cmd_ring.address_of(0) | ctrl->cmd_ring.cycle);
  set_up_events(ctrl);
  ctrl->hcor.write(Regs::notifications, 0);
  return 0;
}

void xhci_cleanup(xhci_ctrl *ctrl) {
  xhci_free_devices(ctrl);
  // The list is the only record of the buffers' addresses, so they are freed before it.
  for (u32 i = 0; i < ctrl->scratchpads; i++)
    dma_free(reinterpret_cast<void *>(ulong{ctrl->scratchpad[i]}), ctrl->page);
  free(ctrl->scratchpad);
  free(ctrl->erst);
  dma_free(ctrl->event_ring.trbs, xhci_ring::kBlocks * sizeof(xhci_trb));
  free(ctrl->cmd_ring.trbs);
  free(ctrl->dcbaa);
  *ctrl = {};
}

int start(xhci_ctrl *ctrl) {
  printf("Register %x NbrPorts %d\n", ctrl->hccr.read(XhciCapability::structure1), ctrl->ports());
  printf("Starting the controller\n");
  ctrl->hcor.set(Regs::run, true);
  if (handshake(ctrl->hcor, Regs::halted, false, kHaltLimit)) return -ENODEV;
  ctrl->run_regs.write(XhciInterrupter::moderation, 0);
  // Leaves the interrupter disabled: events are taken off the ring with xhci_next_event().
  ctrl->run_regs.write(XhciInterrupter::management, 0);
  printf("USB XHCI %x.%02x\n", ctrl->hci_version >> 8, ctrl->hci_version & 0xff);
  return 0;
}

// Has to run before anything else touches the controller, as all later accesses use these bases.
// The low bits of the two offsets aren't part of them and are masked out: a doorbell offset read
// as 0x2003 means 0x2000.
void find_registers(xhci_ctrl *ctrl, ulong base) {
  Mmio capability{base};
  ctrl->hccr = capability;
  ctrl->hcor = Mmio{base + capability.get(XhciCapability::length)};
  ctrl->dba = Mmio{base + (capability.read(XhciCapability::doorbells) & ~3u)};
  ctrl->run_regs = Mmio{base + (capability.read(XhciCapability::runtime) & ~0x1fu)};
  ctrl->context_size = capability.get(XhciCapability::large_contexts) ? 64 : 32;
  ctrl->reach = capability.get(XhciCapability::addresses_64_bits) ? DmaReach{} : kFirst4GiB;
  ctrl->hci_version = u16(capability.get(XhciCapability::interface_version));
}

// --- Operations for the class ---

int xhci_submit_control_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                            devrequest *setup) {
  auto *ctrl = priv<xhci_ctrl>(bus);
  if (pipe.type() != PIPE_CONTROL) {
    printf("non-control pipe (type=%lu)", ulong{pipe.type()});
    return -EINVAL;
  }
  if (int(pipe.device()) == ctrl->rootdev) return xhci_submit_root(ctrl, udev, buffer, length, *setup);
  // The controller chooses the device's address itself; the one in the request is only used by the USB stack.
  if (setup->requesttype == 0 && setup->request == USB_REQ_SET_ADDRESS) return xhci_address_device(ctrl, udev);
  if (setup->requesttype == 0 && setup->request == USB_REQ_SET_CONFIGURATION)
    if (int err = xhci_set_configuration(ctrl, udev)) return err;
  int result = xhci_ctrl_tx(ctrl, udev, pipe, buffer, length, *setup);
  // Clearing a halt makes the device restart its data toggle, so the controller's side has to
  // restart too, but only if the request succeeded.
  bool cleared_halt = !result && !udev->status && setup->requesttype == USB_RECIP_ENDPOINT &&
                      setup->request == USB_REQ_CLEAR_FEATURE && setup->value == USB_ENDPOINT_HALT;
  if (!cleared_halt) return result;
  // The request's index is an endpoint address: 0x81 is endpoint 1, in, and gives context 1 * 2 +
  // 1 = 3.
  return xhci_restart_toggle(ctrl, udev, xhci_context_id(setup->index & 0xf, setup->index & USB_DIR_IN));
}

int xhci_submit_bulk_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  if (pipe.type() != PIPE_BULK) {
    printf("non-bulk pipe (type=%lu)", ulong{pipe.type()});
    return -EINVAL;
  }
  return xhci_bulk_tx(priv<xhci_ctrl>(bus), udev, pipe, buffer, length);
}

// The interval and the nonblock flag are ignored; the transfer takes the same path as a bulk one.
int xhci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, int, bool) {
  if (pipe.type() != PIPE_INTERRUPT) {
    printf("non-interrupt pipe (type=%lu)", ulong{pipe.type()});
    return -EINVAL;
  }
  return xhci_bulk_tx(priv<xhci_ctrl>(bus), udev, pipe, buffer, length);
}

int xhci_get_max_xfer_size(udevice *, size_t *size) {
  *size = 0x3e0000;  // always fits into a ring
  return 0;
}

}  // namespace

constinit const dm_usb_ops xhci_usb_ops = {
    .control = xhci_submit_control_msg,
    .bulk = xhci_submit_bulk_msg,
    .interrupt = xhci_submit_int_msg,
    .alloc_device = xhci_alloc_device,
    .free_device = xhci_free_device,
    .update_hub_device = xhci_update_hub_device,
    .get_max_xfer_size = xhci_get_max_xfer_size,
};

int xhci_register(udevice *dev, ulong capability_base) {
  auto *ctrl = priv<xhci_ctrl>(dev);
  ctrl->dev = dev;
  uclass_priv<usb_bus_priv>(dev)->desc_before_addr = false;
  find_registers(ctrl, capability_base);
  if (int err = xhci_reset(ctrl->hcor)) return err;
  // Enables as many slots as the controller has. This must follow the reset, which would clear it,
  // and precede the start.
  ctrl->hcor.write(Regs::config, ctrl->hccr.get(XhciCapability::slots));
  int err = xhci_mem_init(ctrl);
  if (!err) err = start(ctrl);
  // Don't free memory that the controller may still use.
  if (err && !xhci_reset(ctrl->hcor)) xhci_cleanup(ctrl);
  return err;
}

int xhci_deregister(udevice *dev) {
  auto *ctrl = priv<xhci_ctrl>(dev);
  // If the controller can't be reset, it may still access its memory, so nothing is freed and the
  // error is returned.
  if (int err = xhci_reset(ctrl->hcor)) return err;
  ctrl->hcor.write(Regs::status, ctrl->hcor.read(Regs::status) & ~Regs::event_interrupt);
  ctrl->run_regs.write(XhciInterrupter::management, 0);
  xhci_cleanup(ctrl);
  return 0;
}

}  // namespace tarn
