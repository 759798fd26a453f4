// Interrupt transfers of an EHCI controller. Their endpoints are polled in every frame, which may be more often than
// requested.
#include <utility>

#include "common/text/format.h"
#include "ehci.h"
#include "interrupt_queue.h"
#include "lib/error_codes.h"

namespace tarn {

struct ehci_int_queue : int_queue {
  HeapPtr<QH> qh;
  HeapPtr<qTD> tds;
  ehci_int_queue *following;  // the next one in each frame
};

namespace {

using Regs = EhciRegisters;

bool switch_periodic(Mmio regs, bool on) {
  regs.set(Regs::periodic_enable, on);
  if (ehci_handshake(regs, Regs::status, Regs::periodic_on, on ? u32(Regs::periodic_on) : 0, 100000)) return true;
  printf("EHCI failed: timeout when %s periodic list\n", on ? "enabling" : "disabling");
  return false;
}

void link(QH *qh, u32 following) {
  refresh_from_device(qh, sizeof *qh);
  qh->link = following;
  clean_for_device(qh, sizeof *qh);
}

// Links the endpoints of all queues into the schedule, which must be stopped.
void link_all(ehci_ctrl *ctrl) {
  QH *last = &ctrl->interrupt;
  for (ehci_int_queue *queue = ctrl->queues; queue; queue = queue->following) {
    link(last, address_for_device(queue->qh.get()) | kEhciQueueHead);
    last = queue->qh.get();
  }
  link(last, kEhciTerminate);
}

void fill(ehci_int_queue *queue, const usb_device *udev) {
  const u32 pid = queue->pipe.in() ? kEhciIn : kEhciOut;
  for (int i = 0; i < queue->count; i++) {
    qTD &td = queue->tds[i];
    td.next = i + 1 < queue->count ? address_for_device(&td + 1) : kEhciTerminate;
    td.alternate = kEhciTerminate;
    td.token =
        EhciToken::active | EhciToken::retries(3) | EhciToken::pid(pid) | EhciToken::bytes(u32(queue->element_size));
    ehci_set_buffer(&td, queue->address(i));
  }
  clean_for_device(queue->tds.get(), queue->count * sizeof(qTD));
  QH &qh = *queue->qh;
  ehci_fill(&qh, udev, queue->pipe, queue->tds.get());
  qh.capabilities =
      qh.capabilities | QH::interrupt_mask(1) | QH::completion_mask(udev->speed == USB_SPEED_HIGH ? 0 : 0x1c);
  clean_for_device(&qh, sizeof qh);
}

}  // namespace

int_queue *ehci_create_int_queue(udevice *bus, usb_device *udev, usb_pipe pipe, int count, int element_size,
                                 void *buffer, int) {
  if (pipe.type() != PIPE_INTERRUPT || count <= 0 || element_size < 0) return nullptr;
  if (u32(element_size) > ehci_packet_size(udev, pipe)) {
    printf("%s: xfers requiring several transactions are not supported.\n", "_ehci_create_int_queue");
    return nullptr;
  }
  auto queue = ObjectPtr<ehci_int_queue>::create();
  if (!queue || !queue->prepare(pipe, count, element_size, buffer)) return nullptr;
  queue->qh = dma_zeroed<QH>();
  queue->tds = dma_zeroed<qTD>(count);
  if (!queue->qh || !queue->tds) return nullptr;
  fill(queue.get(), udev);

  auto *ctrl = priv<ehci_ctrl>(bus);
  if (!switch_periodic(ctrl->hcor, false)) return nullptr;
  queue->following = std::exchange(ctrl->queues, queue.get());
  link_all(ctrl);
  if (switch_periodic(ctrl->hcor, true)) return queue.release();
  ehci_destroy_int_queue(bus, udev, queue.release());
  return nullptr;
}

void *ehci_poll_int_queue(udevice *, usb_device *udev, int_queue *base) {
  auto *queue = static_cast<ehci_int_queue *>(base);
  if (queue->next == queue->count) return nullptr;
  const qTD &td = queue->tds[queue->next];
  refresh_from_device(&td, sizeof td);
  const u32 token = td.token;
  if (token & EhciToken::active) return nullptr;
  refresh_from_device(queue->qh.get(), sizeof(QH));
  usb_settoggle(udev, queue->pipe, EhciToken::toggle.in(queue->qh->overlay.token));
  return queue->fetch(udev, ehci_status_of(token), queue->element_size - EhciToken::bytes.in(token));
}

int ehci_destroy_int_queue(udevice *bus, usb_device *, int_queue *base) {
  auto *ctrl = priv<ehci_ctrl>(bus);
  ObjectPtr<ehci_int_queue> queue{static_cast<ehci_int_queue *>(base)};
  if (!switch_periodic(ctrl->hcor, false)) {
    printf("Timeout destroying interrupt endpoint queue\n");
    queue.release();  // leak the memory: the controller may still follow the links
    return -ETIMEDOUT;
  }
  ehci_int_queue **place = &ctrl->queues;
  while (*place != queue.get()) place = &(*place)->following;
  *place = queue->following;
  link_all(ctrl);
  refresh_from_device(queue->qh.get(), sizeof(QH));
  refresh_from_device(queue->tds.get(), queue->count * sizeof(qTD));
  refresh_from_device(queue->data.get(), size_t(queue->count) * queue->element_size);
  return !ctrl->queues || switch_periodic(ctrl->hcor, true) ? 0 : -ETIMEDOUT;
}

int ehci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, int, bool) {
  int err = usb_run_interrupt(bus, udev, pipe, buffer, length);
  if (err == -ETIMEDOUT) printf("Timeout poll on interrupt endpoint\n");
  return err;
}

}  // namespace tarn
