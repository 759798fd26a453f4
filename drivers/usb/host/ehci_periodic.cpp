// Interrupt transfers. Every frame serves the same queues, so that the interval asked for is not honoured but undercut.
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "ehci.h"
#include "lib/error_codes.h"

namespace tarn {

// Each element has a queue head of its own; its data goes by way of `data`.
struct int_queue {
  usb_pipe pipe;
  int count, current, elementsize;
  u8 *buffer;  // the caller's
  QH *heads;
  qTD *tds;
  u8 *data;
};

namespace {

using Regs = EhciRegisters;

u32 address_of(const void *record) { return u32(reinterpret_cast<ulong>(record)); }

bool switch_periodic(Mmio regs, bool on) {
  if (regs.get(Regs::periodic_enable) == on) return true;
  regs.set(Regs::periodic_enable, on);
  if (ehci_handshake(regs, Regs::status, Regs::periodic_on, on ? u32(Regs::periodic_on) : 0, 100000)) return true;
  printf("EHCI failed: timeout when %s periodic list\n", on ? "enabling" : "disabling");
  return false;
}

void release(int_queue *queue) {
  free(queue->heads);
  free(queue->tds);
  free(queue->data);
  free(queue);
}

void fill_element(int_queue *queue, int i, const usb_device *udev, u32 toggle) {
  bool last = i + 1 == queue->count, slow = udev->speed != USB_SPEED_HIGH;
  QH &qh = queue->heads[i];
  ehci_address_endpoint(&qh, udev, queue->pipe);
  qh.link = last ? kEhciTerminate : address_of(&queue->heads[i + 1]) | kEhciQueueHead;
  qh.characteristics = qh.characteristics | QH::toggle_from_qtd;
  qh.capabilities = qh.capabilities | QH::interrupt_mask(1) | QH::completion_mask(slow ? 0x1c : 0);
  qTD &td = queue->tds[i];
  qh.overlay.next = address_of(&td);
  qh.overlay.alternate = td.next = td.alternate = kEhciTerminate;
  td.token = EhciToken::active | EhciToken::retries(3) | EhciToken::pid(queue->pipe.in() ? kEhciIn : kEhciOut) |
             EhciToken::bytes(queue->elementsize) | EhciToken::toggle(toggle);
  ehci_set_buffer(&td, address_of(queue->data) + u32(i * queue->elementsize));
}

void link(ehci_ctrl *ctrl, int_queue *queue) {
  refresh_from_device(&ctrl->periodic_queue, sizeof(QH));
  queue->heads[queue->count - 1].link = ctrl->periodic_queue.link;
  clean_for_device(queue->heads, queue->count * sizeof(QH));
  clean_for_device(queue->tds, queue->count * sizeof(qTD));
  ctrl->periodic_queue.link = address_of(queue->heads) | kEhciQueueHead;
  clean_for_device(&ctrl->periodic_queue, sizeof(QH));
}

void unlink(ehci_ctrl *ctrl, const int_queue *queue) {
  u32 first = address_of(queue->heads) | kEhciQueueHead;
  refresh_from_device(queue->heads, queue->count * sizeof(QH));
  for (QH *qh = &ctrl->periodic_queue;;) {
    refresh_from_device(qh, sizeof *qh);
    if (qh->link == first) {
      qh->link = queue->heads[queue->count - 1].link;
      clean_for_device(qh, sizeof *qh);
      return;
    }
    if (qh->link & kEhciTerminate) return;
    qh = reinterpret_cast<QH *>(ulong{qh->link & ~0x1fu});
  }
}

}  // namespace

int_queue *ehci_create_int_queue(udevice *bus, usb_device *udev, usb_pipe pipe, int queuesize, int elementsize,
                                 void *buffer, int) {
  constexpr int kMostBytes = 16384;
  if (elementsize > usb_maxpacket(udev, pipe)) {
    printf("%s: xfers requiring several transactions are not supported.\n", "_ehci_create_int_queue");
    return nullptr;
  }
  if (pipe.type() != PIPE_INTERRUPT || queuesize < 1 || elementsize < 1 || elementsize >= kMostBytes) return nullptr;
  auto queue = HeapPtr<int_queue>::zeroed();
  auto heads = dma_zeroed<QH>(queuesize);
  auto tds = dma_zeroed<qTD>(queuesize);
  auto data = dma_zeroed(size_t(queuesize) * elementsize);
  if (!queue || !heads || !tds || !data) return nullptr;
  if (!pipe.in()) memcpy(data.get(), buffer, size_t(queuesize) * elementsize);
  clean_for_device(data.get(), size_t(queuesize) * elementsize);

  *queue = {pipe, queuesize, 0, elementsize, static_cast<u8 *>(buffer), heads.release(), tds.release(), data.release()};
  for (int i = 0; i < queuesize; i++) fill_element(queue.get(), i, udev, (usb_gettoggle(udev, pipe) + i) & 1);
  auto *ctrl = priv<ehci_ctrl>(bus);
  if (!switch_periodic(ctrl->hcor, false)) {
    release(queue.release());
    return nullptr;
  }
  link(ctrl, queue.get());
  ctrl->periodic_schedules++;
  if (!switch_periodic(ctrl->hcor, true)) {
    ehci_destroy_int_queue(bus, udev, queue.release());
    return nullptr;
  }
  return queue.release();
}

void *ehci_poll_int_queue(udevice *, usb_device *udev, int_queue *queue) {
  if (queue->current == queue->count) return nullptr;
  int i = queue->current;
  refresh_from_device(&queue->tds[i], sizeof(qTD));
  u32 token = queue->tds[i].token;
  if (token & EhciToken::active) return nullptr;
  queue->current++;
  usb_settoggle(udev, queue->pipe, EhciToken::toggle.in(token));
  udev->status = ehci_status_of(token);
  udev->act_len = queue->elementsize - int(EhciToken::bytes.in(token));
  size_t offset = size_t(i) * queue->elementsize;
  if (queue->pipe.in() && udev->act_len > 0) {
    refresh_from_device(queue->data + offset, queue->elementsize);
    memcpy(queue->buffer + offset, queue->data + offset, udev->act_len);
  }
  return queue->buffer + offset;
}

int ehci_destroy_int_queue(udevice *bus, usb_device *, int_queue *queue) {
  auto *ctrl = priv<ehci_ctrl>(bus);
  if (!switch_periodic(ctrl->hcor, false)) {
    // The controller may still use the queue, so its memory stays where it is.
    printf("Timeout destroying interrupt endpoint queue\n");
    return -ETIMEDOUT;
  }
  unlink(ctrl, queue);
  release(queue);
  if (--ctrl->periodic_schedules && !switch_periodic(ctrl->hcor, true)) return -ETIMEDOUT;
  return 0;
}

int ehci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, int interval, bool) {
  constexpr ulong kLimit = 1000;  // in ms
  int_queue *queue = ehci_create_int_queue(bus, udev, pipe, 1, length, buffer, interval);
  if (!queue) return -1;
  ulong start = get_timer(0);
  bool done;
  while (!(done = ehci_poll_int_queue(bus, udev, queue)) && get_timer(start) <= kLimit) schedule();
  if (!done) printf("Timeout poll on interrupt endpoint\n");
  if (int err = ehci_destroy_int_queue(bus, udev, queue)) return err;
  return done ? 0 : -ETIMEDOUT;
}

}  // namespace tarn
