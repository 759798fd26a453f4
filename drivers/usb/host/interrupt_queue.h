// A queue of interrupt transfers to one endpoint, each with its part of the caller's buffer.
#pragma once

#include "common/dma/dma.h"
#include "drivers/usb/host/usb_host.h"

namespace tarn {

// The common part of all controllers' queues.
struct int_queue {
  usb_pipe pipe;
  int count, element_size;
  int next;  // the first element that has not been fetched
  u8 *buffer;
  HeapPtr<u8> data;  // a copy of `buffer` for the controller, which needs whole cache lines

  [[nodiscard]] bool prepare(usb_pipe endpoint, int elements, int size, void *memory);
  u32 address(int element) const { return u32(address_for_device(&data[element * element_size])); }
  // Called when the next transfer has ended: stores the result in `udev`, and returns the transfer's part of `buffer`.
  void *fetch(usb_device *udev, ulong status, u32 received);
};

// Runs a single transfer, with a queue of its own, and waits for its end.
[[nodiscard]] int usb_run_interrupt(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length);

}  // namespace tarn
