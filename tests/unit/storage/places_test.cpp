// Tests writing images in pieces to areas of disks and flash memories. Data around the area must not change.
#include <gtest/gtest.h>

#include "drivers/mmc/mmc.h"
#include "fake_disk.h"
#include "fake_flash.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "storage/place.h"

namespace tarn {

// Cards erase whole groups of blocks.
mmc *mmc_get_mmc_dev(const udevice *) {
  // With groups of 8 blocks, an area of blocks 10 to 29 starts and ends inside a group, so erasing
  // whole groups would destroy its neighbours.
  static mmc card{.erase_grp_size = 8};
  return &card;
}

namespace storage {
namespace {

using Bytes = std::vector<u8>;

// The fixed seed makes the bytes repeatable, and a shorter result is always the beginning of a
// longer one.
Bytes noise(size_t size) {
  Bytes bytes(size);
  u32 state = 1;
  for (u8 &byte : bytes) byte = u8((state = state * 1664525 + 1013904223) >> 24);
  return bytes;
}

// Announces the whole size first, then writes ascending pieces, of which the last may be shorter.
// The first error is returned at once, without calling finish().
int write_in_pieces(Place &place, const Bytes &image, size_t piece) {
  if (int err = place.begin(image.size())) return err;
  for (size_t at = 0; at < image.size(); at += piece)
    if (int err = place.write(at, bytes_at(image.data() + at, std::min(piece, image.size() - at)))) return err;
  return place.finish(image.size());
}

void expect_kept(auto &place, const Bytes &image, size_t piece) {
  EXPECT_EQ(write_in_pieces(place, image, piece), 0);
  Bytes kept(image.size());
  EXPECT_EQ(place.read(0, bytes_at(kept.data(), kept.size())), s64(kept.size()));
  EXPECT_TRUE(kept == image);
}

TEST(StorageAreas, WritesBeyondADiskAreaAreRejected) {
  for (const char *interface : {"usb", "mmc"}) {
    SCOPED_TRACE(interface);
    FakeDisk disk{interface, 0, 100};
    disk.data.assign(disk.data.size(), 0xee);
    DiskArea area{&disk.device, 10, 20};
    // The image ends 100 bytes into block 29, the last one of the area, which leaves 412 bytes to
    // be filled.
    expect_kept(area, noise(19 * 512 + 100), 512 * 7);
    EXPECT_EQ(disk.data[30 * 512 - 1], 0) << "the rest of the last block must be zero";
    EXPECT_EQ(write_in_pieces(area, noise(20 * 512 + 1), 512), -ENOSPC);
    // Only 512 bytes are left from this offset, so the piece is one byte too long.
    EXPECT_EQ(area.write(19 * 512, bytes_at(disk.data.data(), 513)), -ENOSPC);
    EXPECT_EQ(area.erase(), 0);
    EXPECT_EQ(Bytes(&disk.data[10 * 512], &disk.data[30 * 512]), Bytes(20 * 512, 0));
    EXPECT_EQ(disk.data[10 * 512 - 1], 0xee);
    EXPECT_EQ(disk.data[30 * 512], 0xee);
    disk.good_blocks = 12;
    EXPECT_EQ(write_in_pieces(area, noise(5000), 5000), -EIO);
  }
}

TEST(StorageAreas, EachTransferGoesToItsHardwarePartition) {
  FakeDisk disk{"usb", 0, 100};
  const Bytes image = noise(512);
  DiskArea boot{blk_area(&disk.device, 1), 0, 10}, first{&disk.device, 0, 10};
  EXPECT_EQ(boot.write(0, bytes_at(image.data(), image.size())), -EIO)
      << "the fake disk only supports hardware partition 0";
  EXPECT_EQ(first.write_all(bytes_at(image.data(), image.size())), 0);
  // Repeats the failing write after a successful one to partition 0. It would succeed if the
  // partition selected for that transfer were still in use.
  EXPECT_EQ(boot.write(0, bytes_at(image.data(), image.size())), -EIO);
  EXPECT_EQ(blk_area(&disk.device, 2), nullptr);
}

TEST(StorageAreas, BadBlocksAreSkippedAndNewOnesMarked) {
  FakeFlash flash{"nand9", {.block = 16 * 1024, .page = 2048, .blocks = 16}};
  const u32 block = flash.mtd.erasesize;
  flash.bad_blocks = {3};
  // The area has blocks 2 to 7. Without bad block 3, there is room for five blocks of data.
  FlashArea area{&flash.mtd, 2 * block, 6 * block};
  console_output.clear();
  // This needs all five good blocks. Pieces of 6 KiB don't divide a block of 16 KiB, so some of
  // them cross from one block into the next.
  expect_kept(area, noise(4 * block + 3000), 3 * 2048);
  EXPECT_EQ(console_output, "Skipping bad block at 0x0000c000\n");
  EXPECT_EQ(area.begin(5 * block + 1), -ENOSPC);
  console_output.clear();
  const Bytes image = noise(2 * block);
  // The second piece belongs to block 4, not 3, which a new object can only find out by checking
  // the blocks before it.
  for (u32 at : {0u, block})
    EXPECT_EQ((FlashArea{&flash.mtd, 2 * block, 6 * block}.write(at, bytes_at(&image[at], block))), 0);
  EXPECT_EQ(console_output, "Skipping bad block at 0x0000c000\n")
      << "bad blocks must be skipped even if another object wrote the previous piece";
  // Block 4 fails while it is in use, so its data has to move on to block 5. Then just four good
  // blocks remain: 2, 5, 6 and 7.
  flash.worn_blocks = {4};
  expect_kept(area, noise(4 * block), 2048);
  EXPECT_TRUE(flash.bad_blocks.contains(4));
  EXPECT_EQ(write_in_pieces(area, noise(4 * block + 1), block), -ENOSPC);
  EXPECT_EQ(area.write(1, bytes_at(flash.data.data(), 10)), -EINVAL);
  FlashArea neighbour{&flash.mtd, 8 * block, block};
  EXPECT_EQ(neighbour.write_all(bytes_at(image.data(), block)), 0);
  // The four good blocks hold the offsets below 4 * block, so this piece would land in the
  // neighbour's block 8.
  EXPECT_EQ(area.write(4 * block, bytes_at(image.data(), block)), -ENOSPC)
      << "writing must stop at the end of the area, even if begin() wasn't called";
  EXPECT_EQ(flash.violations, "");
  EXPECT_EQ(flash.data[2 * block - 1], 0xff);
  EXPECT_EQ(flash.data[8 * block], image[0]);
}

TEST(StorageAreas, AnImageForUbiLeavesErasedPagesAlone) {
  FakeFlash flash{"nand9", {.block = 16 * 1024, .page = 2048, .blocks = 8}};
  const u32 block = flash.mtd.erasesize;
  FlashArea whole{&flash.mtd}, area{&flash.mtd, 0, 8 * block, FlashArea::kUbi};
  ASSERT_EQ(write_in_pieces(whole, noise(8 * block), block), 0);
  const Bytes old = flash.data;
  // An empty image must not even erase the area.
  EXPECT_EQ(area.write_all({}), 0);
  EXPECT_EQ(flash.data, old);
  // Of the 16 pages in this image, only the first has a byte other than 0xff.
  Bytes image(2 * block, 0xff);
  image[0] = 1;
  flash.operations = 0;
  expect_kept(area, image, block);
  EXPECT_EQ(flash.operations, 8 + 1 + 2)
      << "8 blocks erased, the only non-empty page written; before that, the last block erased and marked incomplete";
  EXPECT_EQ(Bytes(flash.data.begin() + 2 * block, flash.data.end()), Bytes(6 * block, 0xff));
}

}  // namespace
}  // namespace storage
}  // namespace tarn
