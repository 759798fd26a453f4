// Starting and stopping an OHCI controller.
#include "ohci.h"

#include "common/text/format.h"
#include "common/time/timing.h"
#include "host_supplies.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Regs = OhciRegisters;

// Takes an OHCI controller to its operational state and back, and offers it to the USB core as a
// driver. Probing turns on the supplies, then ohci_register() resets the controller, prepares the
// memory that it reads and calls start(). Removal resets the controller first, because its
// registers need the supplies. Control messages go to the root hub or the bus, depending on
// rootdev.
struct generic_ohci {
  // Must stay the first member: the same private memory is also accessed as a plain `ohci`.
  ohci ctrl;
  usb_host_supplies supplies;
};

bool take_over_from_firmware(Mmio regs) {
  if (!regs.get(Regs::owned_by_firmware)) return true;
  // Asks the firmware to give up the controller, then waits up to 50 times 10 ms.
  regs.write(Regs::command, Regs::take_over);
  for (int waited = 0; waited < 50; waited++) {
    mdelay(10);
    if (!regs.get(Regs::owned_by_firmware)) return true;
  }
  printf("ERROR: USB HC TakeOver failed!\n");
  return false;
}

int hc_reset(Mmio regs) {
  constexpr u32 kAllInterrupts = 1u << 31;
  if (!take_over_from_firmware(regs)) return -1;
  regs.write(Regs::interrupt_disable, kAllInterrupts);
  regs.write(Regs::control, 0);
  regs.write(Regs::command, Regs::reset);
  for (int polls = 0; polls < 30; polls++) {
    if (!regs.get(Regs::reset)) return 0;
    udelay(1);
  }
  printf("ERROR: USB HC reset timed out!\n");
  return -1;
}

// The constants are the standard timing for frames of 1 ms.
void start(const ohci *ctrl) {
  Mmio regs = ctrl->regs;
  regs.write(Regs::control_head, 0);
  regs.write(Regs::bulk_head, 0);
  regs.write(Regs::hcca, address_for_device(ctrl->hcca));
  regs.write(Regs::periodic_start, 10799);
  // The low half, 0x2edf, is 11999: a frame has 12000 bit times at 12 Mbit/s, counted from 0.
  regs.write(Regs::frame_interval, 0x27782edf);
  regs.write(Regs::low_speed_threshold, 1576);
  // Comes after the other registers, since the controller begins to use them in this state. The
  // list enable bits are still 0.
  regs.write(Regs::control, Regs::ratio(3) | Regs::state(Regs::operational));
  u32 revision = regs.read(Regs::revision);
  printf("USB OHCI %x.%x\n", revision >> 4 & 0xf, revision & 0xf);
}

int ohci_submit_control_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                            devrequest *setup) {
  auto *ctrl = priv<ohci>(bus);
  if (!usb_maxpacket(udev, pipe)) {
    printf("ERROR: submit_control_message: pipesize for pipe %lx is zero\n", ulong{pipe.word});
    return -1;
  }
  // As rootdev starts at 0, the root hub gets the messages to address 0 until it has an address of
  // its own.
  if (int(pipe.device()) == ctrl->rootdev) return ohci_submit_root(ctrl, udev, buffer, length, *setup);
  return ohci_submit_transfer(ctrl, udev, pipe, buffer, length, setup);
}

int ohci_submit_bulk_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  return ohci_submit_transfer(priv<ohci>(bus), udev, pipe, buffer, length, nullptr);
}

int ohci_usb_probe(udevice *dev) { return usb_host_start(dev, &priv<generic_ohci>(dev)->supplies, ohci_register); }

int ohci_usb_remove(udevice *dev) {
  ohci_deregister(dev);
  usb_host_power_down(dev, &priv<generic_ohci>(dev)->supplies);
  return 0;
}

constexpr dm_usb_ops ohci_usb_ops = {
    .control = ohci_submit_control_msg,
    .bulk = ohci_submit_bulk_msg,
    .interrupt = ohci_submit_int_msg,
    .create_int_queue = ohci_create_int_queue,
    .poll_int_queue = ohci_poll_int_queue,
    .destroy_int_queue = ohci_destroy_int_queue,
};
constexpr udevice_id ohci_usb_ids[] = {{"generic-ohci"}, {}};

}  // namespace

int ohci_register(udevice *dev, ulong base) {
  auto *ctrl = priv<ohci>(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  uclass_priv<usb_bus_priv>(dev)->desc_before_addr = true;
  ctrl->regs = Mmio{base};
  auto hcca = dma_zeroed<ohci_hcca>(1, sizeof(ohci_hcca));
  if (!hcca) return -ENOMEM;
  // The HCCA still belongs to the local pointer here, so returning frees it.
  if (hc_reset(ctrl->regs)) return -EIO;
  // The controller skips this endpoint but follows its link. As all 32 frames begin with it, an
  // endpoint linked behind it is reached in every frame.
  ctrl->interrupt = {.info = ohci_ed::skip(true)};
  clean_for_device(&ctrl->interrupt, sizeof ctrl->interrupt);
  for (le32 &frame : hcca->int_table) frame = address_for_device(&ctrl->interrupt);
  clean_for_device(hcca.get(), sizeof(ohci_hcca));
  ctrl->hcca = hcca.release();
  start(ctrl);
  return 0;
}

void ohci_deregister(udevice *dev) {
  auto *ctrl = priv<ohci>(dev);
  // If the reset fails, the controller may still write to the HCCA, so the memory is not freed.
  if (hc_reset(ctrl->regs)) return;
  dma_free(ctrl->hcca, sizeof(ohci_hcca));
  // Covers `ed` and `interrupt`, which lie next to each other.
  refresh_from_device(&ctrl->ed, 2 * sizeof ctrl->ed);
  ctrl->hcca = nullptr;
}

DRIVER(ohci_generic) = {
    .name = "ohci_generic",
    .id = UCLASS_USB,
    .of_match = ohci_usb_ids,
    .probe = ohci_usb_probe,
    .remove = ohci_usb_remove,
    .priv_auto = sizeof(generic_ohci),
    .ops = &ohci_usb_ops,
    .flags = DRVF_DMA_PRIV,
};

}  // namespace tarn
