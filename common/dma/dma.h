// Memory that devices read and write directly, bypassing the processor's caches. A driver's transfer looks like this:
//
//   auto transfer = DmaTransfer::from_device(buffer, size, kReach);  // any memory of the caller's
//   if (!transfer) return -ENOMEM;
//   regs.write(Dma::address, u32(transfer.address()));
//   ... start the device and wait for it ...
//   transfer.finish(received);  // now `buffer` has the data
//
// Memory that driver and device share for longer, such as rings of descriptors, comes from `dma_zeroed`. The driver
// calls `clean_for_device` after it has written to such memory, and `refresh_from_device` before it reads what the
// device has written.
#pragma once

#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/heap/owner.h"

namespace tarn {

// Allocates memory that shares no cache lines with other data. Its contents are undefined. Returns null if memory is
// exhausted.
template <class T = u8>
HeapPtr<T> dma_buffer(size_t count = 1, size_t alignment = kCacheLine) {
  size_t bytes;
  if (__builtin_mul_overflow(count, sizeof(T), &bytes) || bytes > SIZE_MAX - kCacheLine) return {};
  if (alignment < kCacheLine) alignment = kCacheLine;
  return HeapPtr<T>{static_cast<T *>(memalign(alignment, align_up(bytes, kCacheLine)))};
}

// The address by which a device accesses memory. Devices with 32-bit addresses use its lower half, as the heap is below
// 4 GiB.
inline u64 address_for_device(const void *memory) { return reinterpret_cast<u64>(memory); }

// Writes the processor's changes back to memory. Afterwards, the caches hold nothing that could be written back later.
inline void clean_for_device(const void *data, size_t size) {
  flush_dcache_range(reinterpret_cast<ulong>(data), reinterpret_cast<ulong>(data) + size);
}

// Makes what the device has written visible to the processor. Works on whole cache lines: the processor's changes to
// other data in them would be lost.
inline void refresh_from_device(const void *data, size_t size) {
  ulong start = reinterpret_cast<ulong>(data);
  invalidate_dcache_range(align_down(start, kCacheLine), align_up(start + size, kCacheLine));
}

// Like dma_buffer, but the memory is zeroed, for the device as well.
template <class T = u8>
HeapPtr<T> dma_zeroed(size_t count = 1, size_t alignment = kCacheLine) {
  HeapPtr<T> memory = dma_buffer<T>(count, alignment);
  if (!memory) return memory;
  memset(static_cast<void *>(memory.get()), 0, count * sizeof(T));
  clean_for_device(memory.get(), count * sizeof(T));
  return memory;
}

// Frees memory that a device has written to, and leaves no stale cache lines to its next owner.
inline void dma_free(void *memory, size_t size) {
  if (memory) refresh_from_device(memory, size);
  free(memory);
}

// The memory that a device can access: RAM, but not other memory that the processor can read, such as mapped flash.
struct DmaReach {
  u64 end = ~u64{0};     // the first address beyond it
  size_t alignment = 1;  // of a buffer's start
  bool includes(const void *data, size_t size) const;
};
constexpr DmaReach kFirst4GiB{.end = 4 * GiB};

// One transfer between the caller's memory and a device. If the device can't use that memory, the data goes through
// another buffer of the same size: split long transfers if `goes_directly` returns false. Before the object is finished
// or destroyed, the device must have finished or been stopped.
class DmaTransfer {
 public:
  static DmaTransfer to_device(const void *data, size_t size, const DmaReach &reach = {});
  static DmaTransfer from_device(void *buffer, size_t size, const DmaReach &reach = {});
  static DmaTransfer either_way(bool from, void *buffer, size_t size, const DmaReach &reach = {}) {
    return from ? from_device(buffer, size, reach) : to_device(buffer, size, reach);
  }
  static bool goes_directly(const void *buffer, size_t size, const DmaReach &reach = {});

  DmaTransfer() = default;
  DmaTransfer(DmaTransfer &&other) { *this = std::move(other); }
  DmaTransfer &operator=(DmaTransfer &&other);
  ~DmaTransfer() { finish(0); }

  explicit operator bool() const { return memory_; }  // false: no usable memory could be allocated
  u64 address() const { return address_for_device(memory_); }
  size_t size() const { return size_; }

  // Ends the transfer after the device has finished: its data is then in the caller's buffer. After a short transfer,
  // only the first `received` bytes are valid.
  void finish() { finish(size_); }
  void finish(size_t received);

 private:
  u8 *memory_ = nullptr;         // what the device uses: the caller's memory or `bounce_`
  void *destination_ = nullptr;  // for data from the device; null once finished
  size_t size_ = 0;
  HeapPtr<u8> bounce_;
};

}  // namespace tarn
