// Memory that a device reads or writes by itself, behind the processor's caches. One transfer of a driver:
//
//   auto transfer = DmaTransfer::from_device(buffer, size, kReach);  // any memory of the caller's
//   if (!transfer) return -ENOMEM;
//   regs.write(Dma::address, u32(transfer.address()));
//   ... start the device and wait for it ...
//   transfer.finish(received);  // now `buffer` has the data
//
// Memory that driver and device share for longer, such as rings of descriptors, comes from `dma_zeroed`, and each
// change of hands is said with `clean_for_device` (written by us) and `refresh_from_device` (written by the device).
#pragma once

#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/heap/owner.h"

namespace tarn {

// Memory in whole cache lines of its own; null when there is none left. Its contents are undefined.
template <class T = u8>
HeapPtr<T> dma_buffer(size_t count = 1, size_t alignment = kCacheLine) {
  size_t bytes;
  if (__builtin_mul_overflow(count, sizeof(T), &bytes) || bytes > SIZE_MAX - kCacheLine) return {};
  if (alignment < kCacheLine) alignment = kCacheLine;
  return HeapPtr<T>{static_cast<T *>(memalign(alignment, align_up(bytes, kCacheLine)))};
}

// Where a device finds memory of ours. Those with addresses of 32 bits take the lower half: the heap lies below 4 GiB.
inline u64 address_for_device(const void *memory) { return reinterpret_cast<u64>(memory); }

// What the processor has written reaches memory. Afterwards the caches hold nothing that could be written back later.
inline void clean_for_device(const void *data, size_t size) {
  flush_dcache_range(reinterpret_cast<ulong>(data), reinterpret_cast<ulong>(data) + size);
}

// What the device has written becomes visible. Works on whole cache lines: no unwritten data of ours may share them.
inline void refresh_from_device(const void *data, size_t size) {
  ulong start = reinterpret_cast<ulong>(data);
  invalidate_dcache_range(align_down(start, kCacheLine), align_up(start + size, kCacheLine));
}

// The same, zeroed for both sides.
template <class T = u8>
HeapPtr<T> dma_zeroed(size_t count = 1, size_t alignment = kCacheLine) {
  HeapPtr<T> memory = dma_buffer<T>(count, alignment);
  if (!memory) return memory;
  memset(static_cast<void *>(memory.get()), 0, count * sizeof(T));
  clean_for_device(memory.get(), count * sizeof(T));
  return memory;
}

// Gives memory back that a device has written to. Whoever gets it next must not find in the caches what was there
// before.
inline void dma_free(void *memory, size_t size) {
  if (memory) refresh_from_device(memory, size);
  free(memory);
}

// What a device can address: RAM, but not what else the processor reads like it.
struct DmaReach {
  u64 end = ~u64{0};     // the first address beyond it
  size_t alignment = 1;  // of a buffer's start
  bool includes(const void *data, size_t size) const;
};
constexpr DmaReach kFirst4GiB{.end = 4 * GiB};

// One transfer between the caller's memory and a device. Where that memory doesn't suit, it goes by way of a buffer
// that does, as large as the transfer: cut long ones into pieces when `goes_directly` says no. The device must be done,
// or stopped, before the object is finished or dropped.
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

  explicit operator bool() const { return memory_; }  // false: no memory within reach
  u64 address() const { return address_for_device(memory_); }
  size_t size() const { return size_; }

  // The device is done. What it has written is in the caller's buffer; of a short transfer only the first bytes count.
  void finish() { finish(size_); }
  void finish(size_t received);

 private:
  u8 *memory_ = nullptr;         // what the device uses: the caller's memory or `bounce_`
  void *destination_ = nullptr;  // of data from the device, until the transfer is finished
  size_t size_ = 0;
  HeapPtr<u8> bounce_;
};

}  // namespace tarn
