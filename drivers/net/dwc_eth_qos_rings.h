// The memory that the Ethernet controller and the processor share: a ring of descriptors for each direction, and the
// buffers of the frames. The controller does not see the caches, so everything goes through them by hand.
#pragma once

#include "arch/arm/cpu/armv8/cpu.h"
#include "lib/types.h"

namespace tarn {

struct eqos_desc {
  u32 des0;  // address of the buffer
  u32 des1;
  u32 des2;
  u32 des3;  // whose it is, written last
};

class eqos_rings {
 public:
  static constexpr int kDescriptors = 4;
  static constexpr uint kBufferSize = 1600;

  // The distance of two descriptors. The controller can leave out seven words of its bus between them, which on a
  // narrow bus is not enough to give each a cache line of its own.
  static constexpr uint slot_size(uint bus_width) {
    uint size = kCacheLine;
    while (size > sizeof(eqos_desc) + 7 * bus_width) size /= 2;
    return size;
  }

  void start(uint slot_size);  // everything empty, all receive descriptors with the controller
  ulong transmit_ring() const { return ulong(tx_descs_); }
  ulong receive_ring() const { return ulong(rx_descs_); }
  ulong last_receive_descriptor() const { return ulong(&rx(kDescriptors - 1)); }

  // Queues a frame; returns the address up to which the controller shall send, the transmit tail pointer.
  ulong send(const void *packet, uint length);
  bool is_sent() const;  // the frame queued last

  [[nodiscard]] int receive(u8 **packet);  // its length, 0 when it is too long for a buffer, -EAGAIN without a frame
  // The oldest frame is done with. Returns the new receive tail pointer, or 0 when it stays: descriptors that share a
  // cache line go back together, because writing one back would undo what the controller did to the other.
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
