// Block devices: how they are numbered, found and described, and what their cache keeps.
#include "drivers/block/blk.h"

#include <gtest/gtest.h>

#include "drivers/core/device.h"
#include "fake_disk.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// The cache outlives a test, and one test turns it off. Each test therefore sets it up again, with
// 32 entries of up to 8 blocks, and empties it.
struct BlockCache : testing::Test {
  BlockCache() {
    blkcache_configure(8, 32);
    blkcache_invalidate(-1, 0);
  }
  // Reads blocks and checks their contents. Returns how many of them were read from the medium.
  ulong cost(FakeDisk &disk, lbaint_t start, lbaint_t count) {
    // The counter of the disk rises only when the medium is read, so a result of 0 means that the
    // cache supplied everything.
    ulong before = disk.blocks_read;
    std::vector<u8> buffer(count * 512);
    EXPECT_EQ(blk_read(disk.device.bdev, start, count, buffer.data()), count);
    EXPECT_EQ(buffer, std::vector<u8>(&disk.data[start * 512], &disk.data[(start + count) * 512]));
    return disk.blocks_read - before;
  }
  // `other` differs from `disk` only in its number and `stick` only in its interface, which shows
  // whether both are part of the cache's key.
  FakeDisk disk{"mmc", 0, 1000}, other{"mmc", 1, 1000}, stick{"usb", 0, 1000};
};

TEST_F(BlockCache, KeepsSmallReadsUntilTheDiskChanges) {
  for (size_t i = 0; i < disk.data.size(); i++) disk.data[i] = u8(i / 512 + i);
  EXPECT_EQ(cost(disk, 10, 9), 9u);
  EXPECT_EQ(cost(disk, 10, 9), 9u) << "too large to be kept";
  EXPECT_EQ(cost(disk, 10, 8), 8u);
  // Blocks 16 and 17 lie within the cached range of 10 to 17.
  EXPECT_EQ(cost(disk, 16, 2), 0u);
  EXPECT_EQ(cost(disk, 17, 2), 2u) << "extends past the cached blocks";
  EXPECT_EQ(cost(other, 10, 8), 8u);
  EXPECT_EQ(cost(stick, 10, 8), 8u) << "same number, but another interface";
  u8 block[512] = {1, 2, 3};
  // Block 900 isn't cached, yet a write drops everything kept for this disk. The other disk's
  // blocks stay.
  EXPECT_EQ(blk_write(disk.device.bdev, 900, 1, block), 1u);
  EXPECT_EQ(cost(disk, 10, 8), 8u);
  EXPECT_EQ(cost(other, 10, 8), 0u);
  EXPECT_EQ(blk_read(disk.device.bdev, ~0ull, 1, block), 0u) << "an end that wraps around";
  // The end wraps around to 11, which is within the disk. The buffer holds a single block, so
  // nothing may be read.
  EXPECT_EQ(blk_read(disk.device.bdev, ~0ull, 12, block), 0u);
}

TEST_F(BlockCache, DropsTheLeastRecentlyUsedBlocks) {
  for (lbaint_t block = 0; block < 32; block++) cost(disk, block * 10, 1);
  // Using block 0 again makes block 10 the oldest, so the 33rd entry below replaces block 10.
  EXPECT_EQ(cost(disk, 0, 1), 0u);
  cost(disk, 500, 4);
  EXPECT_EQ(cost(disk, 0, 1), 0u);
  EXPECT_EQ(cost(disk, 10, 1), 1u);
  block_cache_stats stats;
  blkcache_stats(&stats);
  EXPECT_EQ(stats.entries, 32u);
  blkcache_configure(0, 0);
  cost(disk, 0, 1);
  EXPECT_EQ(cost(disk, 0, 1), 1u);
}

TEST(BlockDevices, AreNumberedAndFoundByInterface) {
  FakeDisk first{"mmc", 1, 100}, second{"mmc", 1, 200}, stick{"usb", 0, 300};
  EXPECT_EQ(first.device.devnum, 2) << "a new device gets the number it asks for, and the old one another";
  EXPECT_EQ(blk_get_dev("mmc", 1), &second.device);
  EXPECT_EQ(blk_get_dev("usb", 0), &stick.device);
  EXPECT_EQ(blk_get_dev("mmc", 0), nullptr);
  // The next number follows the highest one in use, 2, although 0 is free.
  EXPECT_EQ(blk_next_free_devnum(UCLASS_MMC), 3);
  EXPECT_EQ(blk_next_free_devnum(UCLASS_NVME), 0);
  u8 block[512];
  // A gap below the highest number gives a different error from a number above it.
  EXPECT_EQ(long(blk_read_devnum(UCLASS_MMC, 0, 0, 1, block)), -ENOENT);
  EXPECT_EQ(long(blk_read_devnum(UCLASS_MMC, 3, 0, 1, block)), -ENODEV);

  udevice *dev;
  ASSERT_EQ(blk_first_device(UCLASS_MMC, &dev), 0);
  // Devices are visited in the order of their creation: number 2 comes before number 1.
  EXPECT_EQ(dev, first.device.bdev);
  ASSERT_EQ(blk_next_device(&dev), 0);
  EXPECT_EQ(dev, second.device.bdev);
  EXPECT_EQ(blk_next_device(&dev), -ENODEV);
  EXPECT_EQ(dev, nullptr);
}

TEST(BlockDevices, TellTheirCapacity) {
  // 3906250 * 512 bytes are 1907.34 MiB or 1.86 GiB. The last digit is cut off, not rounded, which
  // gives 1.8.
  blk_desc desc{.uclass_id = UCLASS_MMC, .removable = 1, .lba = 3906250, .blksz = 512};
  console_output.clear();
  dev_print(&desc);
  EXPECT_EQ(console_output,
            "Vendor:  Rev:  Prod: \n            Type: Removable Hard Disk\n"
            "            Capacity: 1907.3 MB = 1.8 GB (3906250 x 512)\n");
}

}  // namespace
}  // namespace tarn
