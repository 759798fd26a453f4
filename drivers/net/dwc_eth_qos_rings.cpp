// See dwc_eth_qos_rings.h.
#include "dwc_eth_qos_rings.h"

#include <cstring>

#include "common/dma/dma.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct Descriptor3 {
  static constexpr u32 own = 1u << 31, first = 1 << 29, last = 1 << 28, buffer_valid = 1 << 24;
  static constexpr u32 length = 0x7fff;
};

constexpr int next(int index) { return (index + 1) % eqos_rings::kDescriptors; }

// Returns des3 as last written by the controller, not a stale copy from the cache.
u32 fresh_des3(const eqos_desc &desc) {
  refresh_from_device(&desc, sizeof desc);
  return desc.des3;
}

void fill(eqos_desc &desc, const void *buffer, u32 length, u32 control) {
  desc.des0 = u32(ulong(buffer));
  desc.des1 = 0;
  desc.des2 = length;
  memory_barrier();
  desc.des3 = control;
}

}  // namespace

void eqos_rings::start(uint slot_size) {
  slot_size_ = slot_size;
  tx_index_ = rx_index_ = 0;
  memset(tx_descs_, 0, sizeof tx_descs_);
  clean_for_device(tx_descs_, sizeof tx_descs_);
  // While it was being stopped, the controller may have written frames to memory: drop stale cache lines.
  refresh_from_device(rx_descs_, sizeof rx_descs_);
  refresh_from_device(rx_buffers_, sizeof rx_buffers_);
  for (int i = 0; i < kDescriptors; i++) hand_over(i);
  clean_for_device(rx_descs_, sizeof rx_descs_);
}

ulong eqos_rings::send(const void *packet, uint length) {
  memcpy(tx_buffer_, packet, length);
  clean_for_device(tx_buffer_, length);
  eqos_desc &desc = tx(tx_index_);
  fill(desc, tx_buffer_, length, Descriptor3::own | Descriptor3::first | Descriptor3::last | length);
  clean_for_device(&desc, sizeof desc);
  tx_index_ = next(tx_index_);
  return ulong(&tx(tx_index_));
}

bool eqos_rings::is_sent() const {
  return !(fresh_des3(tx((tx_index_ + kDescriptors - 1) % kDescriptors)) & Descriptor3::own);
}

int eqos_rings::receive(u8 **packet) {
  u32 des3 = fresh_des3(rx(rx_index_));
  if (des3 & Descriptor3::own) return -EAGAIN;
  *packet = rx_buffers_[rx_index_];
  uint length = des3 & Descriptor3::length;
  if (length > kBufferSize) return 0;
  refresh_from_device(*packet, length);
  return int(length);
}

// The caller must write the descriptor back from the cache to memory.
void eqos_rings::hand_over(int index) {
  fill(rx(index), rx_buffers_[index], 0, Descriptor3::own | Descriptor3::buffer_valid);
}

ulong eqos_rings::give_back(uint length) {
  // Drop modified cache lines of this buffer: written back later, they would overwrite the next frame.
  refresh_from_device(rx_buffers_[rx_index_], length);
  const int shared = int(kCacheLine / slot_size_), last = rx_index_;
  rx_index_ = next(rx_index_);
  if (last % shared != shared - 1) return 0;
  for (int i = last - shared + 1; i <= last; i++) hand_over(i);
  clean_for_device(&rx(last), sizeof(eqos_desc));
  return ulong(&rx(last));
}

}  // namespace tarn
