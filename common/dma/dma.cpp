// See dma.h.
#include "common/dma/dma.h"

#include "arch/global_data.h"

namespace tarn {
namespace {

// The address for transfers of size 0, which must not be null.
u8 *const kNowhere = reinterpret_cast<u8 *>(kCacheLine);

HeapPtr<u8> bounce_buffer(size_t size, const DmaReach &reach) {
  HeapPtr<u8> buffer = dma_buffer(size, reach.alignment);
  if (buffer && !reach.includes(buffer.get(), size)) buffer.reset();
  return buffer;
}

// If a cache line of the buffer also contains other data, changes of that data during the transfer would be lost, or
// overwrite what the device has written.
bool has_its_own_lines(const void *buffer, size_t size) {
  return reinterpret_cast<ulong>(buffer) % kCacheLine == 0 && size % kCacheLine == 0;
}

}  // namespace

bool DmaReach::includes(const void *data, size_t size) const {
  u64 start = reinterpret_cast<u64>(data);
  return start >= gd->ram_base && start % alignment == 0 && start <= end && size <= end - start;
}

bool DmaTransfer::goes_directly(const void *buffer, size_t size, const DmaReach &reach) {
  return has_its_own_lines(buffer, size) && reach.includes(buffer, size);
}

DmaTransfer DmaTransfer::to_device(const void *data, size_t size, const DmaReach &reach) {
  DmaTransfer transfer;
  transfer.size_ = size;
  transfer.memory_ = size ? static_cast<u8 *>(const_cast<void *>(data)) : kNowhere;
  if (!size) return transfer;
  if (!reach.includes(data, size)) {
    transfer.bounce_ = bounce_buffer(size, reach);
    transfer.memory_ = transfer.bounce_.get();
    if (!transfer) return transfer;
    memcpy(transfer.memory_, data, size);
  }
  clean_for_device(transfer.memory_, size);
  return transfer;
}

DmaTransfer DmaTransfer::from_device(void *buffer, size_t size, const DmaReach &reach) {
  DmaTransfer transfer;
  transfer.size_ = size;
  transfer.memory_ = size ? static_cast<u8 *>(buffer) : kNowhere;
  if (!size) return transfer;
  if (!goes_directly(buffer, size, reach)) {
    transfer.bounce_ = bounce_buffer(size, reach);
    transfer.memory_ = transfer.bounce_.get();
    if (!transfer) return transfer;
  }
  transfer.destination_ = buffer;
  clean_for_device(transfer.memory_, size);  // a line written back later would overwrite what the device has written
  return transfer;
}

DmaTransfer &DmaTransfer::operator=(DmaTransfer &&other) {
  if (this == &other) return *this;
  finish(0);
  memory_ = std::exchange(other.memory_, nullptr);
  destination_ = std::exchange(other.destination_, nullptr);
  size_ = std::exchange(other.size_, 0);
  bounce_ = std::move(other.bounce_);
  return *this;
}

void DmaTransfer::finish(size_t received) {
  void *destination = std::exchange(destination_, nullptr);
  if (!destination) return;
  refresh_from_device(memory_, size_);
  if (bounce_) memcpy(destination, memory_, received < size_ ? received : size_);
}

}  // namespace tarn
