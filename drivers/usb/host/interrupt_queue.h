// Interrupt transfers that wait for a device one behind the other, each with its piece of the caller's buffer.
#pragma once

#include "common/dma/dma.h"
#include "drivers/usb/host/usb_host.h"

namespace tarn {

// What the controllers' queues have in common.
struct int_queue {
  usb_pipe pipe;
  int count, element_size;
  int next;  // the first that nobody has fetched
  u8 *buffer;
  HeapPtr<u8> data;  // the same for the controller: the pieces needn't fill cache lines

  [[nodiscard]] bool prepare(usb_pipe endpoint, int elements, int size, void *memory);
  u32 address(int element) const { return u32(address_for_device(&data[element * element_size])); }
  // The next transfer has ended; returns its piece of the buffer.
  void *fetch(usb_device *udev, ulong status, u32 received);
};

// One transfer, through a queue of its own.
[[nodiscard]] int usb_run_interrupt(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length);

}  // namespace tarn
