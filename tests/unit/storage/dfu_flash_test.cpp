// Tests writing to DFU alternates on flash memories, as host tools and scripts do.
#include <gtest/gtest.h>

#include "empty_environment.h"
#include "env/env.h"
#include "fake_flash.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "storage/dfu/dfu.h"

namespace tarn {
namespace {

TEST(DfuFlash, WornBlocksAfterAUbiImageAreAnErrorOnNor) {
  EmptyEnvironment environment;
  // The image fills exactly one 64 KiB block, so blocks 1 to 7 lie behind it.
  const std::vector<u8> image(64 * 1024, 0x55);
  for (auto [type, name, expected] : {std::tuple{MTD_NANDFLASH, "nand7", 0}, {MTD_NORFLASH, "nor7", -EIO}}) {
    FakeFlash flash{name, {.type = type, .block = 64 * 1024, .page = 2048, .blocks = 8}};
    // Starting from zeros makes the erased blocks recognisable, because a new fake flash is all
    // ones already.
    flash.data.assign(flash.data.size(), 0);
    flash.worn_blocks = {5};
    env_set("mtdids", (name + std::string("=chip")).c_str());
    env_set("mtdparts", "mtdparts=chip:-(UBI)");
    env_set("dfu_alt_info", "image partubi 1");
    EXPECT_EQ(dfu_write_by_name("image", image.data(), uint(image.size()), "mtd", name), expected);
    EXPECT_EQ(flash.bad_blocks.contains(5), type == MTD_NANDFLASH) << "only NAND has bad blocks, which UBI skips";
    // Block 4 lies behind the image but before worn block 5, so it must be erased on both chips,
    // even where the write fails later.
    EXPECT_EQ(flash.data[4 * flash.mtd.erasesize], 0xff);
  }
}

TEST(DfuFlash, AnImageWithAMissingPieceIsAnError) {
  EmptyEnvironment environment;
  FakeFlash flash{"nor7", {.type = MTD_NORFLASH, .block = 64 * 1024, .page = 2048, .blocks = 8}};
  // Block 1 is in the middle of the three blocks of the image, so a success here would hide a gap
  // in the data.
  flash.worn_blocks = {1};
  env_set("dfu_alt_info", "image raw 0 80000");
  const std::vector<u8> image(3 * 64 * 1024, 0x55);
  EXPECT_EQ(dfu_write_by_name("image", image.data(), uint(image.size()), "mtd", "nor7"), -EIO);
}

TEST(DfuFlash, RawAreasEndAtTheEndOfTheChip) {
  EmptyEnvironment environment;
  FakeFlash flash{"nand7", {.block = 64 * 1024, .page = 2048, .blocks = 8}};
  // Numbers are hexadecimal: "most" starts at block 1 and claims 16 MiB of a 512 KiB chip, which
  // leaves 7 blocks, and "behind" starts exactly at the end of the chip.
  env_set("dfu_alt_info", "most raw 10000 1000000;behind raw 80000 10000");
  constexpr uint kRoom = 7 * 64 * 1024;
  const std::vector<u8> image(kRoom + 1, 0x55);
  EXPECT_NE(dfu_write_by_name("most", image.data(), kRoom + 1, "mtd", "nand7"), 0);
  EXPECT_NE(dfu_check_by_name("most", kRoom + 1, "mtd", "nand7"), 0);
  EXPECT_EQ(dfu_check_by_name("most", kRoom, "mtd", "nand7"), 0);
  EXPECT_EQ(dfu_write_by_name("most", image.data(), kRoom, "mtd", "nand7"), 0);
  // This is the last byte before the area, so block 0 must still be erased.
  EXPECT_EQ(flash.data[64 * 1024 - 1], 0xff);
  EXPECT_EQ(flash.data.back(), 0x55);
  EXPECT_NE(dfu_write_by_name("behind", image.data(), 1, "mtd", "nand7"), 0);
}

// The area "fip" also matches the name "fip-a", because the name begins with it.
TEST(DfuFlash, ExactNamesArePreferred) {
  EmptyEnvironment environment;
  FakeFlash flash{"nand7", {.block = 64 * 1024, .page = 2048, .blocks = 8}};
  // The shorter name comes first, so taking the first match would write to block 0 instead of
  // block 1.
  env_set("dfu_alt_info", "fip raw 0 10000;fip-a raw 10000 10000");
  const std::vector<u8> image(64 * 1024, 0x55);
  EXPECT_EQ(dfu_write_by_name("fip-a", image.data(), uint(image.size()), "mtd", "nand7"), 0);
  EXPECT_EQ(flash.data[0], 0xff);
  EXPECT_EQ(flash.data[64 * 1024], 0x55);
}

// Block numbers have 16 bits: with blocks of 4 KiB, they wrap around after 256 MiB.
TEST(DfuFlash, BlockNumbersMayWrapAround) {
  EmptyEnvironment environment;
  FakeFlash flash{"nand7", {.block = 64 * 1024, .page = 2048, .blocks = 8}};
  env_set("dfu_alt_info", "image raw 0 80000");
  ASSERT_EQ(dfu_init_env_entities("mtd", "nand7"), 0);
  dfu_entity *dfu = dfu_get_entity(0);
  // The last of these 65537 one-byte writes has the number 0 again. It must continue the transfer
  // rather than start a new one.
  for (uint block = 0; block <= 0x10000; block++)
    ASSERT_EQ(dfu_write(dfu, bytes_at("x", 1), block & 0xffff), 0) << block;
  EXPECT_EQ(dfu_flush(dfu), 0);
  dfu_free_entities();
}

}  // namespace
}  // namespace tarn
