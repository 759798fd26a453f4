// See interrupt_queue.h.
#include "interrupt_queue.h"

#include <algorithm>
#include <cstring>

#include "common/time/timing.h"
#include "lib/error_codes.h"

namespace tarn {

// Moves the data of interrupt transfers between the caller's buffer and a copy for the controller,
// and runs single transfers through the driver's queue operations. prepare() has to come first;
// each fetch() then takes the next element in order.
bool int_queue::prepare(usb_pipe endpoint, int elements, int size, void *memory) {
  pipe = endpoint;
  count = elements;
  element_size = size;
  buffer = static_cast<u8 *>(memory);
  const size_t total = size_t(elements) * size;
  // An empty transfer still gets one byte, so that a null pointer can only mean lack of memory.
  data = dma_buffer(std::max<size_t>(total, 1));
  if (!data) return false;
  memcpy(data.get(), buffer, total);
  clean_for_device(data.get(), total);
  return true;
}

void *int_queue::fetch(usb_device *udev, ulong status, u32 received) {
  const int offset = next++ * element_size;
  udev->status = status;
  // The limit keeps the copy below within this element.
  udev->act_len = int(std::min(received, u32(element_size)));
  if (pipe.in()) {
    refresh_from_device(&data[offset], element_size);
    memcpy(buffer + offset, &data[offset], udev->act_len);
  }
  return buffer + offset;
}

int usb_run_interrupt(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  constexpr ulong kLimit = 1000;  // ms
  const auto *ops = driver_ops<dm_usb_ops>(bus);
  int_queue *queue = ops->create_int_queue(bus, udev, pipe, 1, length, buffer, 0);
  if (!queue) return -1;
  const ulong start = get_timer(0);
  bool done;
  while (!(done = ops->poll_int_queue(bus, udev, queue)) && get_timer(start) <= kLimit) udelay(10);
  // The queue is destroyed even after a timeout, and an error from that takes precedence over
  // -ETIMEDOUT.
  int err = ops->destroy_int_queue(bus, udev, queue);
  return err ? err : done ? 0 : -ETIMEDOUT;
}

}  // namespace tarn
