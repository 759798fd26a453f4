// Raw NAND flash is shared with Linux: the loader must write pages and the table of bad blocks exactly as Linux does.
#include <gtest/gtest.h>

#include "drivers/mtd/nand/raw/nand_chip.h"
#include "linux_case.h"
#include "raw_nand_flash.h"

namespace tarn {
namespace {

// The same chip as the one that Linux simulates with this ID.
simboard::RawNandShape simulated_by_linux() {
  simboard::RawNandShape shape = simboard::raw_nand_shape("PLAIN-1G-X8");
  shape.id = {0x20, 0xa1, 0x00, 0x15};
  return shape;
}

const std::string kSimulate = "modprobe nandsim id_bytes=0x20,0xa1,0x00,0x15 ";

void append(std::vector<u8> *image, const std::vector<u8> &pages) {
  image->insert(image->end(), pages.begin(), pages.end());
}

// Compares both copies of the table, a marked block and a good one, byte for byte.
TEST(NandForLinux, TableOfBadBlocksIsTheSame) {
  for (bool in_data : {false, true}) {
    RawNandFlash flash{simulated_by_linux()};
    flash.chip.bbt_options = NAND_BBT_OPT_ON_FLASH | (in_data ? u32(NAND_BBT_OPT_NO_OOB) : 0);
    ASSERT_EQ(flash.scan(), 0);
    for (u32 block : {5, 9}) EXPECT_EQ(mtd_block_markbad(flash.mtd(), loff_t(flash.offset(block))), 0);
    std::vector<u8> image;
    std::string dumps;
    for (u32 block : {1023, 1022, 5, 6}) {
      append(&image, flash.raw(block, 0, 2));
      dumps += "nanddump -q -o -n --bb=dumpbad -s " + std::to_string(flash.offset(block)) + " -l 4096 /dev/mtd0; ";
    }
    LinuxCase{in_data ? "nand-table-in-data" : "nand-table",
              kSimulate + "badblocks=5,9 bbt=" + (in_data ? "2" : "1") + "\n(" + dumps +
                  ") | cmp - $1 && echo same\nrmmod nandsim\n",
              {"same\n"}}
        .add("image", image);
  }
}

TEST(NandForLinux, PagesAreReadAndCorrected) {
  RawNandFlash flash{simulated_by_linux()};
  ASSERT_EQ(flash.scan(), 0);
  std::vector<u8> data(3 * 2048);
  for (size_t i = 0; i < data.size(); i++) data[i] = u8(i * 7 + i / 256);
  size_t length;
  ASSERT_EQ(mtd_write(flash.mtd(), 0, data.size(), &length, data.data()), 0);
  // Linux itself writes exactly the same bytes, so the loader can read its pages, too.
  LinuxCase{"nand-pages-of-linux",
            kSimulate +
                "\nnandwrite -q -n -o /dev/mtd0 $1\nnanddump -q -l 6144 /dev/mtd0 >/tmp/data\n"
                "flash_erase -q /dev/mtd0 0 1; nandwrite -q /dev/mtd0 /tmp/data\n"
                "nanddump -q -o -n -l 6144 /dev/mtd0 | cmp - $1 && echo same\nrmmod nandsim\n",
            {"same\n"}}
      .add("image", flash.raw(0, 0, 3));
  flash.die().flip_bit(0, 1, 1000, 6);
  flash.die().flip_bit(0, 2, 2048 + 45, 2);
  LinuxCase{"nand-pages",
            kSimulate +
                "\nnandwrite -q -n -o /dev/mtd0 $1\nnanddump -l 6144 /dev/mtd0 >/tmp/data 2>/tmp/log\n"
                "grep -o 'ECC: .*' /tmp/log\ncd /tmp; md5sum data\nrmmod nandsim\n",
            {"ECC: 1 corrected bitflip(s) at offset 0x00000800\nECC: 1 corrected bitflip(s) at offset 0x00001000\n" +
             md5_listing({{"data", {data.begin(), data.end()}}})}}
      .add("image", flash.raw(0, 0, 3));
}

}  // namespace
}  // namespace tarn
