// The memory that the Ethernet controller and the processor share: a ring of descriptors for each direction, and the
// buffers of the frames. The controller bypasses the caches, so each access needs explicit cache maintenance.
#pragma once

#include "arch/arm/cpu/armv8/cpu.h"
#include "lib/types.h"

namespace tarn {

struct eqos_desc {
  u32 des0;  // address of the buffer
  u32 des1;
  u32 des2;
  u32 des3;  // flags such as the current owner; written last
};

class eqos_rings {
 public:
  static constexpr int kDescriptors = 4;
  static constexpr uint kBufferSize = 1600;

  // The distance between two descriptors. The controller can skip at most seven words of its bus between them. On a
  // narrow bus, that is too little to give each descriptor its own cache line.
  static constexpr uint slot_size(uint bus_width) {
    uint size = kCacheLine;
    while (size > sizeof(eqos_desc) + 7 * bus_width) size /= 2;
    return size;
  }

  void start(uint slot_size);  // empties both rings, and hands all receive descriptors to the controller
  ulong transmit_ring() const { return ulong(tx_descs_); }
  ulong receive_ring() const { return ulong(rx_descs_); }
  ulong last_receive_descriptor() const { return ulong(&rx(kDescriptors - 1)); }

  // Queues a frame. Returns the new transmit tail pointer, the address up to which the controller shall send.
  ulong send(const void *packet, uint length);
  bool is_sent() const;  // whether the frame queued last has been sent

  // Returns the length of the oldest received frame, 0 if it is too long for a buffer, or -EAGAIN if there is none.
  [[nodiscard]] int receive(u8 **packet);
  // Releases the oldest frame. Returns the new receive tail pointer, or 0 if it doesn't change: descriptors that share
  // a cache line are returned to the controller together, because writing back one of them would overwrite what the
  // controller has written to the others.
  ulong give_back(uint length);
  bool is_oldest(const u8 *packet) const { return packet == rx_buffers_[rx_index_]; }

 private:
  eqos_desc &tx(int index) const {
    return *reinterpret_cast<eqos_desc *>(ulong(tx_descs_) + ulong(index) * slot_size_);
  }
  eqos_desc &rx(int index) const {
    return *reinterpret_cast<eqos_desc *>(ulong(rx_descs_) + ulong(index) * slot_size_);
  }
  void hand_over(int index);

  alignas(kCacheLine) u8 tx_descs_[kDescriptors * kCacheLine];
  alignas(kCacheLine) u8 rx_descs_[kDescriptors * kCacheLine];
  alignas(kCacheLine) u8 tx_buffer_[kBufferSize];
  alignas(kCacheLine) u8 rx_buffers_[kDescriptors][kBufferSize];
  alignas(kCacheLine) uint slot_size_;
  int tx_index_, rx_index_;
};
static_assert(eqos_rings::kBufferSize % kCacheLine == 0);

}  // namespace tarn
