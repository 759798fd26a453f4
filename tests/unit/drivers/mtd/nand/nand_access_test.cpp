// Pages and blocks of a raw NAND chip: what is read, written, corrected and rejected.
#include <algorithm>
#include <numeric>

#include <gtest/gtest.h>

#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "lib/error_codes.h"
#include "raw_nand_flash.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

// Counts up from the seed and wraps after 256 bytes. The XOR with the upper part of the index
// makes neighbouring runs differ: byte 0 is 1, byte 256 is 0, byte 512 is 3. Swapped ECC steps or
// pages are noticed that way.
Bytes pattern(size_t size, u8 seed = 1) {
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), seed);
  for (size_t i = 0; i < size; i++) bytes[i] ^= u8(i >> 8);
  return bytes;
}

// Tests set up the chip first and then call flash.scan() themselves, so they can change options or
// ECC callbacks before it. The helpers work on the logical address space, while flash.raw() shows
// the cells of a page with its spare area, 2048 + 64 = 2112 bytes.
class Nand : public testing::Test {
 protected:
  explicit Nand(const char *part = "PLAIN-1G-X8", int dies = 1) : flash{part, dies} {
    // Without the scan for a table, bad blocks are judged by the marks on the flash.
    chip.options |= NAND_OPT_SKIP_BBT_SCAN;
  }
  int write(u64 offset, const Bytes &data) {
    size_t length;
    return mtd_write(mtd, loff_t(offset), data.size(), &length, data.data());
  }
  // Returns the bare result, because -EUCLEAN comes with valid, corrected data.
  int read(u64 offset, Bytes &data) {
    size_t length;
    return mtd_read(mtd, loff_t(offset), data.size(), &length, data.data());
  }
  // Also fails on a corrected bit flip, since only 0 is accepted.
  Bytes at(u64 offset, size_t size) {
    Bytes data(size);
    EXPECT_EQ(read(offset, data), 0);
    return data;
  }
  int erase(u64 offset, u64 length, bool scrub = false) {
    // Kept in the fixture, so tests can look at state and fail_addr after a failure.
    request = {.mtd = mtd, .addr = offset, .len = length, .scrub = scrub};
    return mtd_erase(mtd, &request);
  }

  // Must be declared before chip and mtd, which are initialised from it.
  RawNandFlash flash;
  nand_chip &chip = flash.chip;
  mtd_info *mtd = flash.mtd();
  erase_info request{};
};

TEST_F(Nand, IsReadAsItWasWritten) {
  ASSERT_EQ(flash.scan(), 0);
  // Of the 64 spare bytes, 2 are kept for the bad block mark and 24 for the ECC, 3 for each of the
  // 8 steps of 256 bytes.
  EXPECT_EQ(mtd->oobavail, 38u);
  // With this threshold a single corrected bit already makes a read return -EUCLEAN.
  EXPECT_EQ(mtd->bitflip_threshold, 1u);
  // Fills pages 2 to 4 and a quarter of page 5, so pages 1 and 6 must stay erased.
  Bytes data = pattern(3 * 2048 + 512);
  EXPECT_EQ(write(2 * 2048, data), 0);
  EXPECT_EQ(at(2 * 2048, data.size()), data);
  // Begins inside an ECC step and crosses a page border.
  EXPECT_EQ(at(2 * 2048 + 700, 3000), Bytes(data.begin() + 700, data.begin() + 3700));
  EXPECT_EQ(flash.raw(0, 1), Bytes(2112, 0xff)) << "the page before";
  EXPECT_EQ(flash.raw(0, 6), Bytes(2112, 0xff)) << "the page after";
  EXPECT_EQ(write(100, data), -EINVAL) << "not aligned to the smallest unit";
  // Only one page is left there, but the data needs more than three.
  EXPECT_EQ(write(mtd->size - 2048, data), -EINVAL);
}

// The parts of a page that are written one by one must not disturb each other's ECC.
TEST_F(Nand, PageIsWrittenInParts) {
  ASSERT_EQ(flash.scan(), 0);
  ASSERT_EQ(chip.subpagesize, 512);
  Bytes data = pattern(2048);
  for (u32 part = 0; part < 4; part++)
    EXPECT_EQ(write(part * 512, Bytes(data.begin() + part * 512, data.begin() + part * 512 + 512)), 0);
  EXPECT_EQ(at(0, 2048), data);
  EXPECT_EQ(mtd->ecc_stats.corrected + mtd->ecc_stats.failed, 0u);
}

TEST_F(Nand, BitFlipsAreCorrectedOrReported) {
  ASSERT_EQ(flash.scan(), 0);
  Bytes data = pattern(2048), read_back(2048);
  write(0, data);
  // Column 300 lies in the second step, bytes 256 to 511, whose code can correct one bit.
  flash.die().flip_bit(0, 0, 300, 5);
  EXPECT_EQ(read(0, read_back), -EUCLEAN);
  EXPECT_EQ(read_back, data);
  // Bytes 6 to 8 of the ECC belong to the third step, so both steps still have just one wrong bit
  // each.
  flash.die().flip_bit(0, 0, 2048 + 40 + 7, 2);  // in the stored ECC of another step
  EXPECT_EQ(read(0, read_back), -EUCLEAN);
  EXPECT_EQ(read_back, data);
  // The second wrong bit in the step of column 300, which is too many for its code.
  flash.die().flip_bit(0, 0, 301, 0);
  EXPECT_EQ(read(0, read_back), -EBADMSG);
  EXPECT_EQ(mtd->ecc_stats.failed, 1u);
  EXPECT_TRUE(std::equal(data.begin() + 512, data.end(), read_back.begin() + 512))
      << "the data of the other steps is returned";
  read_back.resize(256);
  // Bytes 1024 to 1279 are a step of their own, so neither the lost step nor the flipped ECC byte
  // matters.
  EXPECT_EQ(read(1024, read_back), 0) << "the other steps can be read alone";
}

TEST_F(Nand, SpareAreaIsAccessedByOffsetAndByLayout) {
  ASSERT_EQ(flash.scan(), 0);
  // 76 bytes are the 38 free ones of two pages.
  Bytes spare = pattern(76), data = pattern(2 * 2048);
  mtd_oob_ops ops = {
      .mode = MTD_OPS_AUTO_OOB, .len = data.size(), .ooblen = 76, .datbuf = data.data(), .oobbuf = spare.data()};
  EXPECT_EQ(mtd_write_oob(mtd, 0, &ops), 0);
  Bytes cells = flash.raw(0, 1);
  // The second half belongs to page 1, where the free bytes start behind the two reserved ones.
  EXPECT_TRUE(std::equal(spare.begin() + 38, spare.end(), cells.begin() + 2048 + 2));
  EXPECT_EQ(cells[2048] & cells[2049], 0xff) << "reserved for the mark of bad blocks";

  Bytes read_back(76);
  ops = {.mode = MTD_OPS_AUTO_OOB, .ooblen = 76, .oobbuf = read_back.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  EXPECT_EQ(read_back, spare);
  // Offsets count free bytes in this mode: 30 + 8 ends exactly at 38, and the offset 38 below is
  // already out of range.
  ops = {.mode = MTD_OPS_AUTO_OOB, .ooblen = 8, .ooboffs = 30, .oobbuf = read_back.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  EXPECT_TRUE(std::equal(spare.begin() + 30, spare.begin() + 38, read_back.begin()));
  ops.ooboffs = 38;
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), -EINVAL);
  // If a page has fewer bytes after the offset, the rest comes from the next page's spare area.
  ops = {.mode = MTD_OPS_PLACE_OOB, .ooblen = 20, .ooboffs = 54, .oobbuf = read_back.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  Bytes first = flash.raw(0, 0);
  EXPECT_TRUE(std::equal(first.end() - 10, first.end(), read_back.begin()));
  // The offset applies to each page anew: 64 - 54 = 10 bytes come from the end of either spare
  // area.
  EXPECT_TRUE(std::equal(cells.end() - 10, cells.end(), read_back.begin() + 10));
}

TEST_F(Nand, WriteProtectionIsAnError) {
  ASSERT_EQ(flash.scan(), 0);
  write(0, pattern(2048));
  flash.die().set_write_protect(true);
  EXPECT_EQ(write(2048, pattern(2048)), -EIO);
  u8 byte = 0;
  mtd_oob_ops ops = {.ooblen = 1, .oobbuf = &byte};
  // Writing spare bytes alone reports protection with a different code than writing data does.
  EXPECT_EQ(mtd_write_oob(mtd, 0, &ops), -EROFS);
  EXPECT_EQ(erase(0, mtd->erasesize), -EIO);
  EXPECT_EQ(request.state, MTD_ERASE_FAILED);
  EXPECT_EQ(at(0, 2048), pattern(2048));
}

TEST_F(Nand, ErrorsReportTheAddressOfAWornBlock) {
  ASSERT_EQ(flash.scan(), 0);
  for (u32 block : {4, 5, 6}) write(flash.offset(block), pattern(2048));
  // Worn only now, because the block first had to take the data.
  flash.die().wear_out(5);
  EXPECT_EQ(erase(flash.offset(4), 3 * mtd->erasesize), -EIO);
  EXPECT_EQ(request.fail_addr, flash.offset(5));
  EXPECT_EQ(flash.raw(4, 0), Bytes(2112, 0xff));
  EXPECT_EQ(at(flash.offset(6), 2048), pattern(2048)) << "nothing is erased after the failure";
  // Page 63 is the last of the worn block, and the second page lies in block 6. The error of the
  // first must not be lost when the second succeeds.
  EXPECT_EQ(write(flash.offset(5, 63), pattern(2 * 2048)), -EIO) << "even if the next page can be written";
}

TEST_F(Nand, BadBlocksAreMarkedInTheirFirstTwoPages) {
  ASSERT_EQ(flash.scan(), 0);
  write(flash.offset(7), pattern(2048));
  flash.die().wear_out(8);
  // Any address inside the block will do; the marks still go to its first two pages, and page 33
  // stays untouched.
  EXPECT_EQ(mtd_block_markbad(mtd, loff_t(flash.offset(7, 33))), 0);
  EXPECT_EQ(mtd_block_markbad(mtd, loff_t(flash.offset(8))), 0) << "worn blocks can be marked, too";
  for (u32 block : {7, 8})
    for (u32 page : {0, 1}) EXPECT_EQ(flash.raw(block, page)[2048], 0);
  EXPECT_EQ(flash.raw(7, 33), Bytes(2112, 0xff));
  // After a restart the marks can only come from the flash.
  flash.restart();
  ASSERT_EQ(flash.scan(), 0);
  for (u32 block = 6; block < 10; block++)
    EXPECT_EQ(mtd_block_isbad(mtd, loff_t(flash.offset(block))), block == 7 || block == 8);
  EXPECT_EQ(mtd_block_markbad(mtd, loff_t(flash.offset(7))), 0) << "already marked";

  // Data in block 0 would reveal an address past the end that wraps around to the start.
  write(0, pattern(2048));
  EXPECT_EQ(mtd_block_markbad(mtd, loff_t(mtd->size)), -EINVAL);
  EXPECT_EQ(mtd->_block_markbad(mtd, loff_t(mtd->size)), -EINVAL) << "called directly, as partitions do";
  EXPECT_EQ(at(0, 2048), pattern(2048));

  EXPECT_EQ(erase(flash.offset(7), mtd->erasesize), -EIO);
  EXPECT_EQ(flash.raw(7, 0)[2048], 0);
  // Scrubbing ignores the mark and erases it together with the block.
  EXPECT_EQ(erase(flash.offset(7), mtd->erasesize, true), 0);
  EXPECT_EQ(flash.raw(7, 0)[2048], 0xff);
}

struct TwoDies : Nand {
  TwoDies() : Nand{"ONFI-1G-X8", 2} {}
};

TEST_F(TwoDies, AreOneMemory) {
  ASSERT_EQ(flash.scan(), 0);
  // The first die has blocks 0 to 1023, so this is the first address of the second.
  u64 border = flash.offset(1024);
  Bytes data = pattern(4 * 2048);
  EXPECT_EQ(write(border - 2 * 2048, data), 0);
  EXPECT_EQ(at(border - 2 * 2048, data.size()), data);
  EXPECT_NE(flash.raw(1024, 0), Bytes(2112, 0xff));
  EXPECT_EQ(erase(border - mtd->erasesize, 2 * mtd->erasesize), 0);
  EXPECT_EQ(flash.raw(1024, 0), Bytes(2112, 0xff));
}

// If a page can't be corrected, it is read again with other thresholds, on chips that support this.
TEST_F(TwoDies, PagesAreReadAgainAtOtherLevels) {
  // Static, because a lambda without captures has to reach it; cleared, because it outlives the
  // test.
  static std::vector<int> levels;
  levels.clear();
  ASSERT_EQ(flash.scan(), 0);
  write(0, pattern(2048));
  // Two wrong bits in the same step can't be corrected.
  flash.die().flip_bit(0, 0, 10, 1);
  flash.die().flip_bit(0, 0, 11, 1);
  chip.read_retries = 4;
  chip.setup_read_retry = [](mtd_info *mtd, int level) {
    levels.push_back(level);
    // Level 2 turns one bit back, which leaves a single, correctable error.
    if (level == 2) static_cast<RawNandFlash *>(mtd_to_nand(mtd)->priv)->die().flip_bit(0, 0, 11, 1);
    return 0;
  };
  Bytes data(2048), spare(64);
  mtd_oob_ops ops = {.len = 2048, .ooblen = 64, .datbuf = data.data(), .oobbuf = spare.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), -EUCLEAN);
  EXPECT_EQ(data, pattern(2048));
  // The failed attempts at lower levels must not be counted once a later one succeeds.
  EXPECT_EQ(mtd->ecc_stats.failed, 0u);
  // The first read happens without a call. Levels 1 and 2 follow, and then the chip is set back to
  // 0 for later reads.
  EXPECT_EQ(levels, (std::vector{1, 2, 0}));
}

struct WideNand : Nand {
  WideNand() : Nand{"ONFI-2G-X16"} {}
};

TEST_F(WideNand, TransfersSixteenBitWords) {
  ASSERT_EQ(flash.scan(), 0);
  Bytes data = pattern(2 * 2048);
  EXPECT_EQ(write(0, data), 0);
  EXPECT_EQ(at(0, data.size()), data);
  // An odd start on a bus that transfers whole words: the driver has to read from an even column
  // and drop a byte.
  EXPECT_EQ(at(777, 1500), Bytes(data.begin() + 777, data.begin() + 777 + 1500));
  Bytes cells = flash.raw(0, 1);
  EXPECT_TRUE(std::equal(data.begin() + 2048, data.end(), cells.begin()));
  EXPECT_EQ(mtd_block_markbad(mtd, loff_t(flash.offset(3))), 0);
  // The mark is a whole word here, so both bytes are cleared.
  EXPECT_EQ(flash.raw(3, 0)[2048] | flash.raw(3, 0)[2049], 0);
  EXPECT_EQ(mtd_block_isbad(mtd, loff_t(flash.offset(3))), 1);
  EXPECT_EQ(mtd_block_isbad(mtd, loff_t(flash.offset(4))), 0);
}

// The bus cycles of the old chips with pages of 512 bytes.
TEST(SmallPages, AreAccessedWithPointerCommands) {
  static std::string cycles;
  nand_chip chip{};
  chip.mtd.priv = &chip;
  chip.mtd.writesize = 512;
  chip.cmd_ctrl = [](mtd_info *, int value, uint lines) {
    char text[16];
    snprintf(text, sizeof text, "%s%02x ", lines & NAND_CLE ? "C" : "A", uint(value));
    // Calls with NAND_CMD_NONE put no byte on the bus.
    if (value != NAND_CMD_NONE) cycles += text;
  };
  chip.dev_ready = [](mtd_info *) { return 1; };
  // Row addresses go out low byte first, with a third byte if the chip needs it. Before SEQIN, a
  // pointer command selects the area: column 300 becomes 01 with 300 - 256 = 0x2c, and 517 becomes
  // 50 with 517 - 512 = 5. A 16-bit bus halves the column, 100 to 0x32, but not the address of
  // READID. A column or page of -1 sends no cycles.
  struct {
    uint command;
    int column, page;
    u32 options;
    const char *cycles;
  } constexpr kCases[] = {
      {NAND_CMD_READ0, 0, 0x1234, 0, "C00 A00 A34 A12 "},
      {NAND_CMD_READOOB, 5, 0x1234, NAND_OPT_ROW_ADDR_3, "C50 A05 A34 A12 A00 "},
      {NAND_CMD_SEQIN, 0, 7, 0, "C00 C80 A00 A07 A00 "},
      {NAND_CMD_SEQIN, 300, 7, 0, "C01 C80 A2c A07 A00 "},
      {NAND_CMD_SEQIN, 517, 7, 0, "C50 C80 A05 A07 A00 "},
      {NAND_CMD_SEQIN, 100, 7, NAND_OPT_BUS16, "C00 C80 A32 A07 A00 "},
      {NAND_CMD_READID, 0x20, -1, NAND_OPT_BUS16, "C90 A20 "},
      {NAND_CMD_ERASE1, -1, 0x40, 0, "C60 A40 A00 "},
  };
  for (auto &expected : kCases) {
    cycles.clear();
    chip.options = expected.options;
    nand_command(&chip.mtd, expected.command, expected.column, expected.page);
    EXPECT_EQ(cycles, expected.cycles);
  }
}

// ECC engines in the controller, simulated with the functions of the software ECC. All data passes through them.
struct EccMode {
  nand_ecc_modes_t mode;
  int prepad, postpad;
};

class NandEngine : public Nand, public testing::WithParamInterface<EccMode> {
 protected:
  NandEngine() {
    nand_ecc_ctrl &ecc = chip.ecc;
    ecc = {.mode = GetParam().mode, .size = 256, .bytes = 3, .strength = 1};
    ecc.prepad = GetParam().prepad;
    ecc.postpad = GetParam().postpad;
    // Lets erased pages pass although some bits have flipped; the test of correction relies on it.
    ecc.options = NAND_ECC_OPT_ERASED_CHECK;
    ecc.hwctl = [](mtd_info *, int) {};
    // Fails on demand, as an engine that never finishes would.
    ecc.calculate = [](mtd_info *mtd, const u8 *data, u8 *code) {
      return engine_fails ? -ETIMEDOUT : nand_calculate_ecc(mtd, data, code);
    };
    // Computes the code from the data itself and ignores the one passed in, so it doesn't depend
    // on the caller having calculated any.
    ecc.correct = [](mtd_info *mtd, u8 *data, u8 *stored, u8 *) {
      u8 code[3];
      (void)nand_calculate_ecc(mtd, data, code);
      return nand_correct_data(mtd, data, stored, code);
    };
    // The flag is static, so a test that set it would otherwise affect the next.
    engine_fails = false;
  }
  static inline bool engine_fails;
};

TEST_P(NandEngine, CorrectsDataWhileItIsRead) {
  ASSERT_EQ(flash.scan(), 0);
  Bytes data = pattern(2048), read_back(2048), spare(64, 0xff);
  mtd_oob_ops ops = {.len = 2048, .ooblen = 64, .datbuf = data.data(), .oobbuf = spare.data()};
  ASSERT_EQ(mtd_write_oob(mtd, 0, &ops), 0);
  EXPECT_EQ(at(0, 2048), data);
  // Column 5 is data byte 5 in every layout, as the first step starts the page.
  flash.die().flip_bit(0, 0, 5, 5);
  EXPECT_EQ(read(0, read_back), -EUCLEAN);
  EXPECT_EQ(read_back, data);

  Bytes raw(2048), raw_spare(64);
  ops = {.mode = MTD_OPS_RAW, .len = 2048, .ooblen = 64, .datbuf = raw.data(), .oobbuf = raw_spare.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  // Raw reads must show the flipped bit, so it is turned back before comparing.
  raw[5] ^= 1 << 5;
  EXPECT_EQ(raw, data) << "without ECC, but in the right order";
  Bytes spare_only(64);
  ops = {.ooblen = 64, .oobbuf = spare_only.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  // Reading the spare area alone must collect the same bytes as a raw read, even where they lie
  // between the data.
  EXPECT_EQ(spare_only, raw_spare);

  flash.die().flip_bit(0, 1, 100, 1);  // of an erased page
  EXPECT_EQ(read(2048, read_back), -EUCLEAN);
  EXPECT_EQ(read_back, Bytes(2048, 0xff));
}

// Data without its ECC could never be read again.
TEST_P(NandEngine, NothingIsProgrammedWhenItFails) {
  ASSERT_EQ(flash.scan(), 0);
  // Set after the scan, so only the write meets the failing engine.
  engine_fails = true;
  EXPECT_EQ(write(0, pattern(2048)), -ETIMEDOUT);
  EXPECT_EQ(flash.raw(0, 0), Bytes(2112, 0xff));
}

// After a partial read, the whole page is kept in a buffer for the next part, unless the page changes.
TEST_P(NandEngine, ChangedPagesAreReadAnew) {
  ASSERT_EQ(flash.scan(), 0);
  const Bytes data = pattern(2048), part(data.begin(), data.begin() + 512), empty(512, 0xff);
  // Reading part of the erased page fills the buffer, which the following write has to make
  // invalid.
  EXPECT_EQ(at(0, 512), empty);
  write(0, data);
  EXPECT_EQ(at(0, 512), part);
  write(4096, Bytes(512, 0x55));
  EXPECT_EQ(at(0, 512), part) << "the other page was written through the same buffer";
  // Scrubbed because in the syndrome layout data lies where the bad block mark would be: with 3
  // ECC bytes, the last step covers columns 1813 to 2068.
  EXPECT_EQ(erase(0, mtd->erasesize, true), 0);
  EXPECT_EQ(at(0, 512), empty);
}

TEST_P(NandEngine, TheSpareAreaCanBeWrittenAlone) {
  ASSERT_EQ(flash.scan(), 0);
  Bytes spare(64, 0xff), read_back(64);
  spare[63] = 0x5a;
  mtd_oob_ops ops = {.ooblen = 64, .oobbuf = spare.data()};
  EXPECT_EQ(mtd_write_oob(mtd, 0, &ops), 0);
  ops = {.ooblen = 64, .oobbuf = read_back.data()};
  EXPECT_EQ(mtd_read_oob(mtd, 0, &ops), 0);
  EXPECT_EQ(read_back, spare);
  // The last spare byte is the last byte of the page in every layout.
  EXPECT_EQ(flash.raw(0, 0)[2111], 0x5a);
}

// The last mode surrounds the 3 ECC bytes with 1 and 2 others, so 8 steps use 48 of the 64 spare
// bytes.
INSTANTIATE_TEST_SUITE_P(, NandEngine,
                         testing::Values(EccMode{NAND_ECC_HW}, EccMode{NAND_ECC_HW_OOB_FIRST},
                                         EccMode{NAND_ECC_HW_SYNDROME}, EccMode{NAND_ECC_HW_SYNDROME, 1, 2}));

TEST(NandEcc, ErasedFlashMayLoseAFewBits) {
  Bytes data(512, 0xff), code(7, 0xff);
  // Two zero bits here, and one in each of the next two lines, make four.
  data[17] = 0xfc;
  data[511] = 0xfe;
  code[3] = 0x7f;
  // Over the limit of 3, the buffers must stay as they are, or the next call wouldn't count four
  // bits again.
  EXPECT_EQ(nand_check_erased_ecc_chunk(data.data(), 512, code.data(), 7, nullptr, 0, 3), -EBADMSG);
  EXPECT_EQ(nand_check_erased_ecc_chunk(data.data(), 512, code.data(), 7, nullptr, 0, 4), 4);
  EXPECT_EQ(data, Bytes(512, 0xff));
  EXPECT_EQ(code, Bytes(7, 0xff));
}

TEST(NandEcc, EngineHasToSuitTheChip) {
  static constexpr int kStrengths[] = {1, 4, 8};
  static constexpr nand_ecc_step_info kSteps[] = {{512, kStrengths}};
  // The function gives the ECC bytes per step for a strength.
  constexpr nand_ecc_caps kCaps = {kSteps, [](int, int strength) { return strength == 8 ? 14 : 8; }};
  nand_chip chip{};
  chip.mtd.writesize = 2048;
  auto check = [&](int step, int strength, int room) {
    chip.ecc.size = step;
    chip.ecc.strength = strength;
    return nand_check_ecc_caps(&chip, &kCaps, room);
  };
  EXPECT_EQ(check(512, 8, 62), 0);
  EXPECT_EQ(chip.ecc.bytes, 14);
  // Four steps of 14 bytes need 56, one more than there is room for.
  EXPECT_EQ(check(512, 8, 55), -ENOSPC);
  EXPECT_EQ(check(512, 2, 62), -ENOTSUPP);
  EXPECT_EQ(check(0, 8, 62), -ENODATA);
}

}  // namespace
}  // namespace tarn
