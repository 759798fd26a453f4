// Identifies raw NAND chips by their ID and by the description that they contain.
#include <cstring>

#include <gtest/gtest.h>

#include "drivers/mtd/nand/raw/identify/nand_ids.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "raw_nand_flash.h"

namespace tarn {
namespace {

using Shape = simboard::RawNandShape;

// Turns the values that a scan stored in the chip into one string, so that a single comparison
// covers page, spare area, block, dies and ECC. A mismatch then prints the whole geometry. "ECC
// 0/0" stands for a chip whose requirement is unknown.
std::string geometry(const nand_chip &chip) {
  const mtd_info &mtd = chip.mtd;
  char text[120];
  snprintf(text, sizeof text, "%u+%u bytes, %u KiB, %d x %llu MiB, ECC %d/%d", mtd.writesize, mtd.oobsize,
           uint(mtd.erasesize / KiB), chip.numchips, chip.chipsize / MiB, chip.ecc_strength_ds, chip.ecc_step_ds);
  return text;
}

// An expected ONFI version of 0 means that the chip was identified by its ID alone.
TEST(NandDetection, FindsChipsByIdAndByParameterPage) {
  struct {
    const char *part, *geometry, *name;
    int onfi;
  } constexpr kCases[] = {
      {"ONFI-1G-X8", "2048+64 bytes, 128 KiB, 1 x 128 MiB, ECC 4/512", "ONFI-1G-X8", 10},
      {"ONFI-4G-X8", "4096+224 bytes, 256 KiB, 1 x 512 MiB, ECC 8/512", "ONFI-4G-X8", 10},
      {"ONFI-2G-X16", "2048+64 bytes, 128 KiB, 1 x 256 MiB, ECC 4/512", "ONFI-2G-X16", 10},
      {"PLAIN-1G-X8", "2048+64 bytes, 128 KiB, 1 x 128 MiB, ECC 0/0", "NAND 128MiB 3,3V 8-bit", 0},
      {"TC58NVG0S3E", "2048+64 bytes, 128 KiB, 1 x 128 MiB, ECC 1/512", "TC58NVG0S3E 1G 3.3V 8-bit", 0},
  };
  for (auto &expected : kCases) {
    RawNandFlash flash{expected.part};
    ASSERT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), 0) << expected.part;
    EXPECT_EQ(geometry(flash.chip), expected.geometry);
    EXPECT_STREQ(flash.mtd()->name, expected.name);
    EXPECT_EQ(flash.chip.onfi_version, expected.onfi);
    // The third row address byte is needed from 65536 pages upwards. 128 MiB / 2048 gives exactly
    // 65536 pages, numbered up to 65535, so two bytes suffice. 512 MiB / 4096 and 256 MiB / 2048
    // both give 131072 pages and need the flag. `||` binds more tightly than `?:`, so either
    // condition selects it.
    EXPECT_EQ(flash.chip.options & NAND_OPT_ROW_ADDR_3,
              expected.geometry[0] == '4' || strstr(expected.part, "2G") ? u32(NAND_OPT_ROW_ADDR_3) : 0);
  }
}

TEST(NandDetection, GoesOnToTheNextSourceWhenADescriptionIsDamaged) {
  RawNandFlash flash{"ONFI-2G-X8"};
  auto &pages = flash.die().parameters();
  // The copies are 256 bytes apart, so byte 100 belongs to the first one. One flipped bit is
  // enough to make its checksum wrong.
  pages[100] ^= std::byte(1);
  EXPECT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), 0);
  EXPECT_EQ(flash.chip.onfi_version, 10) << "from the second copy";

  flash.restart();
  // The first copy is still damaged from above, and flipping its bit again would repair it. So
  // only bytes 356 and 612, in the second and third copies, are changed here.
  for (int copy : {1, 2}) pages[copy * 256 + 100] ^= std::byte(1);
  console_output.clear();
  EXPECT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), 0);
  EXPECT_EQ(flash.chip.onfi_version, 0);
  EXPECT_EQ(geometry(flash.chip), "2048+64 bytes, 128 KiB, 1 x 256 MiB, ECC 0/0") << "from the ID";
  EXPECT_NE(console_output.find("Could not find valid ONFI parameter page"), std::string::npos);
}

TEST(NandDetection, SupportsJedecPagesAndAnyNumberOfBlocks) {
  Shape shape = simboard::raw_nand_shape("ONFI-1G-X8");
  shape.id = {0x2c, 0x99, 0x80, 0x95};  // not in the table of known chips
  shape.parameters = Shape::ParameterPage::kJedec;
  RawNandFlash jedec{shape};
  EXPECT_EQ(nand_scan_ident(jedec.mtd(), 1, nullptr), 0);
  EXPECT_EQ(jedec.chip.jedec_version, 10);

  shape.parameters = Shape::ParameterPage::kOnfi;
  // Neither 192 nor 1000 is a power of two, and both are rounded down: 128 pages of 2 KiB make a
  // block of 256 KiB, and 512 such blocks make 128 MiB.
  shape.pages_per_block = 192;
  shape.blocks = 1000;
  RawNandFlash onfi{shape};
  EXPECT_EQ(nand_scan_ident(onfi.mtd(), 1, nullptr), 0);
  EXPECT_EQ(geometry(onfi.chip), "2048+64 bytes, 256 KiB, 1 x 128 MiB, ECC 4/512");

  shape.parameters = Shape::ParameterPage::kNone;
  // With an ID that is not in the table and no parameter page, nothing is left to identify the
  // chip by.
  RawNandFlash silent{shape};
  EXPECT_EQ(nand_scan_ident(silent.mtd(), 1, nullptr), -ENODEV);
}

// A chip's description is untrusted: its geometry may exceed what addresses and buffers can hold.
TEST(NandDetection, RefusesImpossibleGeometry) {
  // With `refused_at_once`, identification itself must fail. The other rows pass it and must be
  // refused by the second half of the scan. The last row describes blocks of 2^20 x 2048 bytes,
  // which is 2 GiB each.
  const struct {
    u32 page, spare, pages_per_block, blocks;
    bool refused_at_once = false;
  } kCases[] = {
      {0, 64, 64, 1024, true},   {3000, 64, 64, 1024, true}, {2048, 80, 64, 1024},
      {2048, 100, 64, 1024},     {2048, 64, 1, 8192},  // the table of bad blocks is larger than a block
      {2048, 64, 1 << 10, 2},                          // too few blocks for the table
      {2048, 64, 64, 1u << 31},                        // more pages than an address can name
      {2048, 64, 1 << 20, 1024},
  };
  for (auto &[page, spare, pages_per_block, blocks, refused_at_once] : kCases) {
    SCOPED_TRACE(testing::Message() << blocks << " blocks of " << pages_per_block << " x " << page << "+" << spare);
    Shape shape = simboard::raw_nand_shape("ONFI-1G-X8");
    auto described = shape;
    described.page = page;
    described.spare = spare;
    described.pages_per_block = pages_per_block;
    described.blocks = blocks;
    // The die is built with the sound shape and only its parameter pages are replaced, so the
    // description disagrees with the chip behind it.
    RawNandFlash flash{shape};
    flash.die().parameters() = simboard::parameter_pages(described);
    EXPECT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), refused_at_once ? -EINVAL : 0);
    if (refused_at_once) continue;
    // The ECC mode is chosen between the two halves of the scan, after the geometry is known and
    // before the second half uses it.
    flash.chip.ecc.mode = NAND_ECC_SOFT;
    EXPECT_EQ(nand_scan_tail(flash.mtd()), -EINVAL);
  }
}

TEST(NandDetection, CountsIdenticalDiesOnly) {
  RawNandFlash two{"ONFI-1G-X8", 2};
  EXPECT_EQ(nand_scan_ident(two.mtd(), 2, nullptr), 0);
  EXPECT_EQ(two.chip.numchips, 2);
  EXPECT_EQ(two.mtd()->size, 256 * MiB);
}

TEST(NandDetection, PresetBusWidthMustMatchTheChip) {
  RawNandFlash flash{"ONFI-1G-X8"};
  // The option is set before the scan, as by a board with 16 data lines. The chip has eight, and
  // the mismatch is refused rather than corrected.
  flash.chip.options = NAND_OPT_BUS16;
  EXPECT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), -EINVAL);
}

// Some makers encode the geometry and the required ECC in further bytes of the ID.
TEST(NandDetection, DecodesLongIds) {
  // A chip repeats its ID when more bytes are read, so the length is where the pattern starts
  // again: bytes 6 and 7 equal bytes 0 and 1, which gives 6. In the last row, the trailing zeros
  // are dropped and 5 bytes remain. The two rows with 0x98 differ only in byte 5, which changes
  // both the spare area and the ECC requirement.
  struct {
    u8 id[8];
    int id_length;
    u32 page, spare, block;  // page and spare in bytes, block in KiB
    int strength, step;
  } constexpr kCases[] = {
      {{0xad, 0xd7, 0x94, 0x5a, 0x74, 0x42, 0xad, 0xd7}, 6, 8192, 640, 256, 0, 0},
      {{0xec, 0xd7, 0x94, 0x76, 0x54, 0x43, 0xec, 0xd7}, 6, 8192, 512, 1024, 24, 1024},
      {{0xec, 0xd7, 0x94, 0xb6, 0x54, 0x43, 0xec, 0xd7}, 6, 8192, 128, 16384, 24, 1024},
      {{0x98, 0xdc, 0x90, 0x26, 0x76, 0x16, 0x98, 0xdc}, 6, 4096, 256, 256, 8, 512},
      {{0x98, 0xdc, 0x90, 0x26, 0x76, 0x17, 0x98, 0xdc}, 6, 4096, 128, 256, 0, 0},
      {{0x2c, 0xda, 0x90, 0x95, 0x06, 0, 0, 0}, 5, 2048, 64, 128, 0, 0},
  };
  for (auto &expected : kCases) {
    Shape shape = simboard::raw_nand_shape("PLAIN-1G-X8");
    std::copy_n(expected.id, 8, shape.id.begin());
    RawNandFlash flash{shape};
    ASSERT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), 0);
    const nand_chip &chip = flash.chip;
    SCOPED_TRACE(geometry(chip));
    EXPECT_EQ(chip.id.len, expected.id_length);
    EXPECT_EQ(chip.mtd.writesize, expected.page);
    EXPECT_EQ(chip.mtd.oobsize, expected.spare);
    EXPECT_EQ(chip.mtd.erasesize, expected.block * KiB);
    EXPECT_EQ(chip.ecc_strength_ds, expected.strength);
    EXPECT_EQ(chip.ecc_step_ds, expected.step);
  }
}

TEST(NandDetection, KnownChipsHaveUniqueIds) {
  int rows = 0, by_device[256] = {};
  // `&&` skips rows with a full ID, which may share a device byte. For the others, the postfix
  // increment returns how many earlier rows had the same byte: 0 for the first, and 1 for a
  // second, which fails.
  for (const nand_flash_dev *type = nand_flash_ids; type->name; type++, rows++)
    EXPECT_FALSE(!type->id_len && by_device[type->id[1]]++) << type->name;
  EXPECT_EQ(rows, 87);
}

TEST(NandTimings, ComeFromTheModeAndTheChip) {
  nand_chip chip{};
  nand_data_interface timings;
  EXPECT_EQ(onfi_init_data_interface(&chip, &timings, NAND_SDR_IFACE, 6), -EINVAL);
  EXPECT_EQ(onfi_init_data_interface(&chip, &timings, NAND_SDR_IFACE, -1), -EINVAL);
  EXPECT_EQ(onfi_init_data_interface(&chip, &timings, NAND_SDR_IFACE, 3), 0);
  // Times are in picoseconds: 30'000 is 30 ns. A page read gets a default of 200 µs, as this chip
  // has no parameter page yet.
  EXPECT_EQ(timings.sdr.tRC_min, 30'000u);
  EXPECT_EQ(timings.sdr.tR_max, 200'000'000u);
  chip.onfi_version = 10;
  chip.onfi_params.t_bers = 3000;
  (void)onfi_init_data_interface(&chip, &timings, NAND_SDR_IFACE, 0);
  // The chip states 3000 µs, which is 3'000'000'000 ps. That is more than a signed 32-bit integer
  // can hold.
  EXPECT_EQ(timings.sdr.tBERS_max, 3'000'000'000u);
}

// The loader chooses the fastest mode that controller and chip support, and sets it in the chip.
TEST(NandTimings, ControllerAndChipAgree) {
  // The callback is a lambda without captures, so it can reach the list only if that is static. It
  // is cleared because it outlives a run of the test.
  static std::vector<std::pair<int, u32>> calls;
  calls.clear();
  RawNandFlash flash{"ONFI-1G-X8"};
  flash.chip.setup_data_interface = [](nand_chip *, int die, const nand_data_interface *conf) {
    calls.push_back({die, conf->sdr.tRC_min / 1000});
    return conf->sdr.tRC_min < 30'000 ? -EOPNOTSUPP : 0;
  };
  ASSERT_EQ(nand_scan_ident(flash.mtd(), 1, nullptr), 0);
  EXPECT_EQ(flash.chip.onfi_timing_mode_default, 3);
  using Calls = std::vector<std::pair<int, u32>>;
  // Die 0 starts in the slowest mode, with 100 ns. Then modes 5, 4 and 3 are offered with die
  // number -1, which only asks the controller. The first that is not refused, 30 ns, is applied to
  // die 0.
  EXPECT_EQ(calls, (Calls{{0, 100}, {-1, 20}, {-1, 25}, {-1, 30}, {0, 30}}));
  u8 mode[4];
  flash.chip.select_chip(flash.mtd(), 0);
  EXPECT_EQ(flash.chip.onfi_get_features(&flash.chip, 1, mode), 0);
  EXPECT_EQ(mode[0], 3);
}

}  // namespace
}  // namespace tarn
