// Tests DMA transfers with a fake device. They must clean the caches before it accesses memory, and invalidate them
// before its data is read.
#include "common/dma/dma.h"

#include <numeric>

#include "gtest/gtest.h"
#include "platform.h"

namespace tarn {
namespace {

// The end is exclusive, so a range covers data that stops exactly where it does.
struct Range {
  ulong start = 0, stop = 0;
  bool covers(ulong address, size_t size) const { return start <= address && address + size <= stop; }
};
// Each holds the last range reported for its kind of maintenance. A later call replaces an earlier
// one, so a test must look at a range before the next operation changes it.
Range cleaned, refreshed;

struct Dma : testing::Test {
  Dma() {
    cleaned = refreshed = {};
    on_cache_maintenance = [](ulong start, ulong stop, bool fresh) { (fresh ? refreshed : cleaned) = {start, stop}; };
    std::iota(memory, memory + sizeof memory, u8{1});
    memcpy(before, memory, sizeof memory);
  }
  alignas(kCacheLine) u8 memory[4 * kCacheLine];
  u8 before[sizeof memory];
};

void device_writes(const DmaTransfer &transfer, size_t count) {
  // A dirty line that is still in the cache could be written back later, over the data of the
  // device. The whole transfer must therefore be cleaned first, not just the bytes that arrive.
  ASSERT_TRUE(cleaned.covers(transfer.address(), transfer.size()));
  memset(reinterpret_cast<void *>(transfer.address()), 0xee, count);
}

TEST_F(Dma, ReceivesAnywhereWithoutTouchingNeighbours) {
  struct {
    size_t offset, size, received;
    bool direct;
  } cases[] = {
      {0, 128, 128, true}, {64, 64, 64, true},  {1, 64, 64, false}, {0, 65, 65, false},   {3, 200, 200, false},
      {64, 8, 8, false},   {5, 100, 17, false}, {5, 100, 0, false}, {5, 100, 1000, false}};  // reports too many bytes
  // A transfer is direct if it starts and ends on a cache line boundary. With {0, 65} the last
  // byte shares its line with bytes of the caller, and invalidating that line could lose them, so
  // other memory is used.
  for (auto &[offset, size, received, direct] : cases) {
    SCOPED_TRACE(testing::Message() << offset << "+" << size);
    memcpy(memory, before, sizeof memory);
    auto transfer = DmaTransfer::from_device(memory + offset, size);
    ASSERT_TRUE(transfer);
    EXPECT_EQ(transfer.address() == ulong(memory + offset), direct);
    EXPECT_EQ(transfer.address() % kCacheLine, 0);
    // The fake device stays inside the buffer even in the case that reports 1000 bytes for a size
    // of 100. Only finish() gets the excessive count, and it must copy 100 bytes at most.
    device_writes(transfer, std::min(received, size));
    // Forgets what from_device() may have reported, so that the check below can only be met by
    // finish().
    refreshed = {};
    transfer.finish(received);
    EXPECT_TRUE(refreshed.covers(transfer.address(), size));
    // Bytes that were not received keep their old values: {5, 100, 17} changes bytes 5 to 21 and
    // no others.
    for (size_t i = 0; i < sizeof memory; i++)
      ASSERT_EQ(memory[i], i >= offset && i < offset + std::min(received, size) ? 0xee : before[i]) << i;
  }
}

TEST_F(Dma, ADroppedTransferLeavesTheCallersBufferAlone) {
  {
    DmaTransfer kept;
    {
      auto transfer = DmaTransfer::from_device(memory + 1, 100);
      device_writes(transfer, 100);
      // The transfer is moved out and then dropped without finish(). The 0xee bytes lie in
      // separate memory, because offset 1 is not aligned, and they must not be copied back on
      // destruction.
      kept = std::move(transfer);
      EXPECT_FALSE(transfer);
    }
    EXPECT_TRUE(kept);
  }
  EXPECT_FALSE(memcmp(memory, before, sizeof memory));
}

TEST_F(Dma, SendsFromWhereTheDeviceCanReadIt) {
  auto direct = DmaTransfer::to_device(memory + 4, 100);
  // Cleaning a shared line loses nothing, so sending needs no whole cache lines and offset 4 is
  // used in place.
  EXPECT_EQ(direct.address(), ulong(memory + 4));
  EXPECT_TRUE(cleaned.covers(direct.address(), 100));

  // The array is aligned to a cache line, so four bytes further on can't be a multiple of 4096.
  // The data has to be copied to memory that is.
  auto moved = DmaTransfer::to_device(memory + 4, 100, {.alignment = 4096});
  ASSERT_TRUE(moved);
  EXPECT_EQ(moved.address() % 4096, 0);
  EXPECT_TRUE(cleaned.covers(moved.address(), 100));
  EXPECT_FALSE(memcmp(reinterpret_cast<void *>(moved.address()), memory + 4, 100));
  moved.finish();
  EXPECT_FALSE(refreshed.stop);  // the device has written nothing
}

TEST_F(Dma, RefusesWhatTheDeviceCannotReach) {
  // The reach ends after the first cache line of the address space, so neither the buffer nor a
  // substitute for it is acceptable. An empty transfer needs no memory and succeeds.
  DmaReach nothing{.end = kCacheLine};
  EXPECT_FALSE(DmaTransfer::to_device(memory, 64, nothing));
  EXPECT_FALSE(DmaTransfer::from_device(memory, 64, nothing));
  EXPECT_TRUE(DmaTransfer::from_device(nullptr, 0, nothing));

  auto at = [](u64 address) { return reinterpret_cast<void *>(address); };
  // The end is exclusive: 512 bytes from 4 GiB - 512 just fit, and 513 do not.
  EXPECT_TRUE(kFirst4GiB.includes(at(4 * GiB - 512), 512));
  EXPECT_FALSE(kFirst4GiB.includes(at(4 * GiB - 512), 513));
  EXPECT_FALSE(kFirst4GiB.includes(at(5 * GiB), 1));
  // 512 + SIZE_MAX wraps around to 511, which must not pass for a low end address.
  EXPECT_FALSE(kFirst4GiB.includes(at(512), SIZE_MAX));
}

TEST_F(Dma, SharedMemoryStartsZeroedOnBothSides) {
  auto ring = dma_zeroed<u32>(20, 256);
  ASSERT_TRUE(ring);
  EXPECT_EQ(ulong(ring.get()) % 256, 0);
  // The 20 elements take 80 bytes. The zeros must be cleaned out of the cache, or the device could
  // read what was in memory before.
  EXPECT_TRUE(cleaned.covers(ulong(ring.get()), 80));
  EXPECT_EQ(std::accumulate(ring.get(), ring.get() + 20, 0u), 0u);
  // The size in bytes, (2^62 - 1) * 8, does not fit in 64 bits.
  EXPECT_FALSE(dma_buffer<u64>(SIZE_MAX / 4));
  EXPECT_FALSE(dma_buffer(SIZE_MAX));
}

}  // namespace
}  // namespace tarn
