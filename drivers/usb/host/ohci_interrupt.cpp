// Interrupt transfers of an OHCI controller. Their endpoints are polled in every frame.
#include <utility>

#include "common/text/format.h"
#include "interrupt_queue.h"
#include "lib/error_codes.h"
#include "ohci.h"

namespace tarn {

struct ohci_int_queue : int_queue {
  HeapPtr<ohci_ed> ed;
  HeapPtr<ohci_td> tds;       // the last one is empty: the endpoint stops there
  ohci_int_queue *following;  // the next one in each frame
};

namespace {

void link(ohci_ed *ed, u32 following) {
  refresh_from_device(ed, sizeof *ed);
  ed->next = following;
  clean_for_device(ed, sizeof *ed);
}

// Calls `change`, which adds or removes a queue, and links the endpoints of all queues. Meanwhile the controller
// doesn't process them.
template <class Change>
void change_frames(ohci *ctrl, Change change) {
  if (ctrl->queues) ohci_stop_list(ctrl, OhciRegisters::periodic_enable);
  change();
  ohci_ed *last = &ctrl->interrupt;
  for (ohci_int_queue *queue = ctrl->queues; queue; queue = queue->following) {
    link(last, address_for_device(queue->ed.get()));
    last = queue->ed.get();
  }
  link(last, 0);
  if (ctrl->queues && !ctrl->disabled) ctrl->regs.set(OhciRegisters::periodic_enable, true);
}

void fill(ohci_int_queue *queue, const usb_device *udev) {
  const bool in = queue->pipe.in();
  for (int i = 0; i < queue->count; i++) {
    ohci_td &td = queue->tds[i];
    ohci_fill(&td, in ? kOhciIn : kOhciOut, 0, queue->address(i), u32(queue->element_size));
    td.info = td.info | ohci_td::rounding(in);
    td.next = address_for_device(&td + 1);
  }
  clean_for_device(queue->tds.get(), (queue->count + 1) * sizeof(ohci_td));
  ohci_fill(queue->ed.get(), udev, queue->pipe, address_for_device(&queue->tds[0]),
            address_for_device(&queue->tds[queue->count]));
}

}  // namespace

int_queue *ohci_create_int_queue(udevice *bus, usb_device *udev, usb_pipe pipe, int count, int element_size,
                                 void *buffer, int) {
  constexpr int kMostElements = 8, kMostBytes = 4096;
  auto *ctrl = priv<ohci>(bus);
  if (ctrl->disabled || !ohci_packet_size(udev, pipe)) return nullptr;
  if (count <= 0 || count > kMostElements || element_size < 0 || element_size > kMostBytes) return nullptr;
  auto queue = ObjectPtr<ohci_int_queue>::create();
  if (!queue || !queue->prepare(pipe, count, element_size, buffer)) return nullptr;
  queue->ed = dma_zeroed<ohci_ed>();
  queue->tds = dma_zeroed<ohci_td>(count + 1);
  if (!queue->ed || !queue->tds) {
    printf("ohci: Error out of memory allocating int queue\n");
    return nullptr;
  }
  fill(queue.get(), udev);
  change_frames(ctrl, [&] { queue->following = std::exchange(ctrl->queues, queue.get()); });
  return queue.release();
}

void *ohci_poll_int_queue(udevice *, usb_device *udev, int_queue *base) {
  auto *queue = static_cast<ohci_int_queue *>(base);
  if (queue->next == queue->count) return nullptr;
  const ohci_td &td = queue->tds[queue->next];
  refresh_from_device(queue->ed.get(), sizeof(ohci_ed));
  // Descriptors are processed in order, and `head` is the first one that is not done.
  if ((queue->ed->head & ohci_ed::link) == u32(address_for_device(&td))) return nullptr;
  refresh_from_device(&td, sizeof td);
  usb_settoggle(udev, queue->pipe, ohci_ed::toggle.in(queue->ed->head));
  const u32 received = td.current ? td.current - queue->address(queue->next) : u32(queue->element_size);
  return queue->fetch(udev, ohci_status_of(ohci_td::code.in(td.info)), received);
}

int ohci_destroy_int_queue(udevice *bus, usb_device *, int_queue *base) {
  ObjectPtr<ohci_int_queue> queue{static_cast<ohci_int_queue *>(base)};
  auto *ctrl = priv<ohci>(bus);
  change_frames(ctrl, [&] {
    ohci_int_queue **place = &ctrl->queues;
    while (*place != queue.get()) place = &(*place)->following;
    *place = queue->following;
  });
  refresh_from_device(queue->ed.get(), sizeof(ohci_ed));
  refresh_from_device(queue->tds.get(), queue->count * sizeof(ohci_td));
  refresh_from_device(queue->data.get(), size_t(queue->count) * queue->element_size);
  return 0;
}

int ohci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, int, bool) {
  int err = usb_run_interrupt(bus, udev, pipe, buffer, length);
  if (err != -ETIMEDOUT) return err;
  udev->status = USB_ST_CRC_ERR;
  udev->act_len = 0;
  return 0;
}

}  // namespace tarn
