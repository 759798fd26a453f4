// Starting and stopping an EHCI controller.
#include "ehci.h"

#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "host_supplies.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Regs = EhciRegisters;

constexpr int kFrames = 1024;

struct generic_ehci {
  ehci_ctrl ctrl;
  usb_host_supplies supplies;
};

template <class Change>
void for_each_port(const ehci_ctrl *ctrl, Change change) {
  for (u32 i = 0; i < ctrl->ports(); i++) {
    Mmio port = ctrl->port(i);
    u32 value = port.read(EhciPort::reg) & ~EhciPort::changes;
    u32 wanted = change(value);
    if (wanted != value) port.write(EhciPort::reg, wanted);
  }
}

// Resumes the ports that ehci_shutdown() suspended when USB was last stopped.
void resume_ports(const ehci_ctrl *ctrl) {
  bool any = false;
  for_each_port(ctrl, [&any](u32 value) {
    if (!(value & EhciPort::suspended)) return value;
    any = true;
    return value | EhciPort::force_resume;
  });
  if (!any) return;
  mdelay(40);
  for_each_port(ctrl, [](u32 value) {
    return value & EhciPort::force_resume ? value & ~(EhciPort::force_resume | EhciPort::suspended) : value;
  });
}

bool reset_controller(const ehci_ctrl *ctrl) {
  Mmio regs = ctrl->hcor;
  regs.write(Regs::command, (regs.read(Regs::command) & ~Regs::run) | Regs::reset);
  if (ehci_handshake(regs, Regs::command, Regs::reset, 0, 250000)) return true;
  printf("EHCI fail to reset\n");
  return false;
}

void set_up_async_list(ehci_ctrl *ctrl) {
  QH &head = ctrl->qh_list;
  head = {};
  head.link = address_for_device(&head) | kEhciQueueHead;
  head.characteristics = QH::list_head | QH::speed(2);
  head.overlay.next = head.overlay.alternate = kEhciTerminate;
  head.overlay.token = u32{EhciToken::halted};
  clean_for_device(&head, sizeof head);
  ctrl->hcor.write(Regs::async_list, address_for_device(&head));
}

// Every frame begins with the same queue head, which carries no data.
bool set_up_periodic_list(ehci_ctrl *ctrl) {
  auto list = dma_buffer<le32>(kFrames, 4096);
  if (!list) return false;
  for (int i = 0; i < kFrames; i++) list[i] = address_for_device(&ctrl->interrupt) | kEhciQueueHead;
  clean_for_device(list.get(), kFrames * sizeof(le32));
  ctrl->periodic_list = list.release();
  QH &head = ctrl->interrupt;
  head = {};
  head.link = head.overlay.next = head.overlay.alternate = kEhciTerminate;
  head.overlay.token = u32{EhciToken::halted};
  clean_for_device(&head, sizeof head);
  ctrl->hcor.write(Regs::periodic_list, address_for_device(ctrl->periodic_list));
  return true;
}

void run(const ehci_ctrl *ctrl) {
  constexpr u32 kOff = Regs::light_reset | Regs::doorbell | Regs::async_enable | Regs::periodic_enable | Regs::reset;
  Mmio regs = ctrl->hcor;
  regs.write(Regs::command, (regs.read(Regs::command) & ~kOff) | Regs::run);
  regs.write(Regs::config_flag, 1);  // all ports belong to this controller, not to its companion
  regs.read(Regs::command);          // make sure that the writes have arrived
  mdelay(5);
  u32 version = ctrl->hccr.get(EhciCapability::interface_version);
  printf("USB EHCI %x.%02x\n", version >> 8, version & 0xff);
}

int ehci_submit_control_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                            devrequest *setup) {
  auto *ctrl = priv<ehci_ctrl>(bus);
  if (pipe.type() != PIPE_CONTROL) return -1;
  if (int(pipe.device()) != ctrl->rootdev) return ehci_submit_async(ctrl, udev, pipe, buffer, length, setup);
  if (!ctrl->rootdev) udev->speed = USB_SPEED_HIGH;
  return ehci_submit_root(ctrl, udev, buffer, length, *setup);
}

int ehci_submit_bulk_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  if (pipe.type() != PIPE_BULK) return -1;
  return ehci_submit_async(priv<ehci_ctrl>(bus), udev, pipe, buffer, length, nullptr);
}

int ehci_get_max_xfer_size(udevice *, size_t *size) {
  *size = SIZE_MAX;
  return 0;
}

int ehci_usb_probe(udevice *dev) { return usb_host_start(dev, &priv<generic_ehci>(dev)->supplies, ehci_register); }

int ehci_usb_remove(udevice *dev) {
  ehci_deregister(dev);
  usb_host_power_down(dev, &priv<generic_ehci>(dev)->supplies);
  return 0;
}

constexpr dm_usb_ops ehci_usb_ops = {
    .control = ehci_submit_control_msg,
    .bulk = ehci_submit_bulk_msg,
    .interrupt = ehci_submit_int_msg,
    .create_int_queue = ehci_create_int_queue,
    .poll_int_queue = ehci_poll_int_queue,
    .destroy_int_queue = ehci_destroy_int_queue,
    .get_max_xfer_size = ehci_get_max_xfer_size,
    .lock_async = ehci_lock_async,
};
constexpr udevice_id ehci_usb_ids[] = {{"generic-ehci"}, {}};

}  // namespace

bool ehci_handshake(Mmio regs, const Reg32 &reg, u32 mask, u32 expected, int count) {
  while (count--) {
    u32 value = regs.read(reg);
    if (value == ~0u) return false;
    if ((value & mask) == expected) return true;
    udelay(5);
  }
  return false;
}

int ehci_register(udevice *dev, ulong capability_base) {
  auto *ctrl = priv<ehci_ctrl>(dev);
  if (!ctrl || capability_base == FDT_ADDR_T_NONE) return -1;
  uclass_priv<usb_bus_priv>(dev)->desc_before_addr = true;
  ctrl->hccr = Mmio{capability_base};
  ctrl->hcor = Mmio{capability_base + ctrl->hccr.get(EhciCapability::length)};

  resume_ports(ctrl);
  if (!reset_controller(ctrl)) return -1;
  if (ctrl->hccr.get(EhciCapability::addresses_64_bits)) ctrl->hcor.write(Regs::upper_address, 0);
  set_up_async_list(ctrl);
  if (!set_up_periodic_list(ctrl)) return -ENOMEM;
  run(ctrl);
  return 0;
}

bool ehci_shutdown(ehci_ctrl *ctrl) {
  Mmio regs = ctrl->hcor;
  bool stopped = true;
  if (regs.get(Regs::run)) {
    regs.clear_bits(Regs::command, Regs::async_enable | Regs::periodic_enable);
    stopped = ehci_handshake(regs, Regs::status, Regs::async_on | Regs::periodic_on, 0, 100000);
    for_each_port(ctrl, [](u32 value) { return value | EhciPort::suspended; });
    regs.set(Regs::run, false);
    stopped = ehci_handshake(regs, Regs::status, Regs::halted, Regs::halted, 8000) && stopped;
  }
  if (!stopped) printf("EHCI failed to shut down host controller.\n");
  return stopped;
}

void ehci_deregister(udevice *dev) {
  auto *ctrl = priv<ehci_ctrl>(dev);
  // A controller that doesn't stop must be reset, because its memory is about to be freed.
  if (!ehci_shutdown(ctrl) && !reset_controller(ctrl)) return;
  refresh_from_device(&ctrl->qh_list, 3 * sizeof(QH));  // leave no stale cache lines to the memory's next owner
  free(ctrl->periodic_list);
  ctrl->periodic_list = nullptr;
}

DRIVER(ehci_generic) = {
    .name = "ehci_generic",
    .id = UCLASS_USB,
    .of_match = ehci_usb_ids,
    .probe = ehci_usb_probe,
    .remove = ehci_usb_remove,
    .priv_auto = sizeof(generic_ehci),
    .ops = &ehci_usb_ops,
    .flags = DRVF_DMA_PRIV,
};

}  // namespace tarn
