// The table of bad blocks: created from the factory marks, stored on the flash in two copies, updated when a block
// wears out.
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt.h"

#include <algorithm>
#include <set>
#include <utility>

#include <gtest/gtest.h>

#include "lib/error_codes.h"
#include "platform.h"
#include "raw_nand_flash.h"

namespace tarn {
namespace {

constexpr int kBlocks = 1024;

class NandBbt : public testing::TestWithParam<u32> {
 protected:
  explicit NandBbt(int dies = 1) : flash{"ONFI-1G-X8", dies} {}
  void start() {
    flash.restart();
    flash.chip.bbt_options = NAND_BBT_OPT_ON_FLASH | GetParam();
    ASSERT_EQ(flash.scan(), 0);
  }
  int isbad(int block) { return mtd_block_isbad(flash.mtd(), loff_t(flash.offset(block))); }
  int markbad(int block) { return mtd_block_markbad(flash.mtd(), loff_t(flash.offset(block))); }
  // Block and version of each copy on the flash.
  std::string copies(int last = kBlocks - 1) {
    std::string text;
    for (int block = last; block > last - 4; block--) {
      std::vector<u8> page = flash.raw(block, 0);
      const u8 *mark = page.data() + (GetParam() ? 0 : 2048 + 8);
      std::string pattern(mark, mark + 4);
      if (pattern == "Bbt0") text += "main ";
      else if (pattern == "1tbB") text += "mirror ";
      else continue;
      text += std::to_string(block) + " v" + std::to_string(mark[4]) + "; ";
    }
    return text;
  }
  // Starts with only one copy that lists block 11, as if the power had failed between writing the two.
  void start_with_older_copy() {
    start();
    markbad(10);
    auto old = flash.raw(1022, 0, 64);
    markbad(11);
    flash.die().image().write(flash.die().page_offset(1022, 0), std::as_bytes(std::span(old)));
    start();
  }
  std::set<int> bad_blocks() {
    std::set<int> blocks;
    for (int block = 0; block < kBlocks; block++)
      if (isbad(block) == 1) blocks.insert(block);
    return blocks;
  }

  RawNandFlash flash;
};

TEST_P(NandBbt, IsCreatedFromBadBlockMarksAndSaved) {
  for (int block : {3, 500}) flash.die().mark_factory_bad(block);
  start();
  EXPECT_EQ(isbad(3), 1);
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1022 v1; ");
  for (int block = 1020; block < 1024; block++) EXPECT_EQ(isbad(block), 2) << block;
  EXPECT_EQ(isbad(1019), 0);

  EXPECT_EQ(markbad(100), 0);
  EXPECT_EQ(copies(), "main 1023 v2; mirror 1022 v2; ");
  // From now on the table counts, not the marks.
  flash.die().mark_factory_bad(700);
  flash.die().planned_faults() = {.at = 1, .among = simboard::kErases};
  start();
  EXPECT_EQ(bad_blocks(), (std::set{3, 100, 500}));
  EXPECT_EQ(copies(), "main 1023 v2; mirror 1022 v2; ");
  EXPECT_EQ(flash.die().planned_faults().at, 1u) << "a start without changes erases nothing";
}

TEST_P(NandBbt, NewerCopyWinsAndRenewsTheOther) {
  start();
  isbad(0);
  for (int lost : {1023, 1022}) {
    auto old = flash.raw(lost, 0, 64);
    EXPECT_EQ(markbad(lost), 0) << "the table's own blocks are not marked";
    EXPECT_EQ(markbad(lost - 500), 0);
    // As if the power had failed between writing the two copies.
    flash.die().image().write(flash.die().page_offset(lost, 0), std::as_bytes(std::span(old)));
    start();
    EXPECT_EQ(isbad(lost - 500), 1);
    EXPECT_EQ(copies(), lost == 1023 ? "main 1023 v2; mirror 1022 v2; " : "main 1023 v3; mirror 1022 v3; ");
  }
}

TEST_P(NandBbt, VersionWrapsAround) {
  start();
  markbad(10);
  nand_bbt_descr *main = flash.chip.bbt_td, *mirror = flash.chip.bbt_md;
  main->version[0] = mirror->version[0] = 0xfe;
  markbad(11);
  auto old = flash.raw(1022, 0, 64);
  markbad(12);
  EXPECT_EQ(copies(), "main 1023 v0; mirror 1022 v0; ");
  flash.die().image().write(flash.die().page_offset(1022, 0), std::as_bytes(std::span(old)));
  start();
  EXPECT_EQ(isbad(12), 1);
  EXPECT_EQ(copies(), "main 1023 v0; mirror 1022 v0; ");
}

TEST_P(NandBbt, DamagedCopyIsReplacedByTheOther) {
  start();
  markbad(10);
  // The page still begins like a table, but can't be corrected any more.
  for (u32 column : {100, 101}) flash.die().flip_bit(1023, 0, column, 0);
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10}));
  EXPECT_EQ(copies(), "main 1023 v2; mirror 1022 v2; ");
  flash.die().flip_bit(1022, 0, 50, 7);
  flash.die().flip_bit(1023, 0, 50, 7);
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10}));
  start();
  EXPECT_EQ(flash.mtd()->ecc_stats.corrected, 0u);
  isbad(0);
  EXPECT_EQ(flash.mtd()->ecc_stats.corrected, 0u) << "copies with flipped bits are rewritten";
}

// Makes the next `number` reads fail, as if the chip didn't answer for a moment. If `block` isn't -1, only reads of
// this block fail.
void fail_reads(mtd_info *mtd, int number, int block = -1) {
  static int (*read)(mtd_info *, loff_t, mtd_oob_ops *), errors, failing;
  auto read_or_fail = +[](mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
    bool fails = errors && (failing < 0 || u64(from) / mtd->erasesize == u64(failing));
    return fails && errors-- ? -EIO : read(mtd, from, ops);
  };
  if (mtd->_read_oob != read_or_fail) read = std::exchange(mtd->_read_oob, read_or_fail);
  errors = number;
  failing = block;
}

TEST_P(NandBbt, BlockMarksAreUsedWhileTheTableIsUnreadable) {
  constexpr int kAllPlaces = 8;  // reads in a search for the table: four blocks for each of the two copies
  start();
  markbad(10);
  flash.die().mark_factory_bad(700);  // not in the table, so it counts as good
  const std::string before = copies();
  for (int errors : {kAllPlaces, kAllPlaces + 1}) {  // one more: the scan of the blocks' marks fails, too
    start();
    fail_reads(flash.mtd(), errors);
    EXPECT_EQ(isbad(10), 1) << "known from its own mark";
    EXPECT_EQ(isbad(1023), 2);
    fail_reads(flash.mtd(), errors);
    // On chips whose table can never be read, the blocks' marks are all there is, and UBI must be able to continue.
    EXPECT_EQ(markbad(errors), errors == kAllPlaces ? 0 : -EIO);
    EXPECT_EQ(copies(), before);
  }
  EXPECT_NE(console_output.find("so the bad block at 0x100000 is not added to it"), std::string::npos);
  for (int block : {kAllPlaces, kAllPlaces + 1}) EXPECT_EQ(markbad(block), 0);
  for (int starts = 0; starts < 2; starts++) {
    EXPECT_EQ(bad_blocks(), (std::set{kAllPlaces, kAllPlaces + 1, 10}));
    start();
  }
}

// A chip that hangs returns 0xff, like erased pages, until it is reset. Marking a block resets it.
TEST_P(NandBbt, AHangLosesNoBadBlockEntry) {
  for (int block : {3, 500}) flash.die().mark_factory_bad(block);
  start();
  isbad(0);
  const auto saved = flash.die().save();
  for (unsigned at = 1; at < 20; at++) {
    flash.die().restore(saved);
    start();
    flash.die().planned_faults() = {.at = at, .faults = {.stays_busy = true}, .among = simboard::kReads};
    isbad(0);
    const bool marked = !markbad(100);
    flash.die().planned_faults() = {};
    start();
    std::set bad = bad_blocks();
    EXPECT_TRUE(bad == (std::set{3, 100, 500}) || (!marked && bad == (std::set{3, 500})))
        << at << " " << marked << " " << testing::PrintToString(bad);
  }
}

TEST_P(NandBbt, ACopyThatCantBeReadIsNotReplacedByAnOlderOne) {
  start_with_older_copy();
  fail_reads(flash.mtd(), 1, 1023);
  EXPECT_EQ(isbad(10), 1);
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10, 11}));
}

TEST_P(NandBbt, MarkingWithAnOlderCopyKeepsNewerEntries) {
  start_with_older_copy();
  fail_reads(flash.mtd(), 1, 1023);
  EXPECT_EQ(isbad(11), 0);
  EXPECT_EQ(markbad(12), 0);
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10, 11, 12}));
  // The same if every read of block 1023 fails until the next start.
  start();
  fail_reads(flash.mtd(), 1'000'000, 1023);
  EXPECT_EQ(markbad(13), 0);
  fail_reads(flash.mtd(), 0);
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10, 11, 12, 13}));
}

TEST_P(NandBbt, WornBlocksOfTheTableAreReplaced) {
  flash.die().mark_factory_bad(1022);
  start();
  isbad(0);
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1021 v1; ");
  flash.die().wear_out(1023);
  EXPECT_EQ(markbad(10), 0);
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1021 v2; main 1020 v2; ");
  start();
  EXPECT_EQ(bad_blocks(), (std::set{10, 1022, 1023}));
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1021 v2; main 1020 v2; ") << "the old copy is not taken for the table";
  flash.die().wear_out(1021);
  EXPECT_EQ(markbad(11), -ENOSPC);
  start();
  EXPECT_EQ(isbad(11), 1) << "one copy is enough";
}

TEST_P(NandBbt, ProtectedChipIsNotTakenForWorn) {
  flash.die().mark_factory_bad(3);
  flash.die().set_write_protect(true);
  start();
  EXPECT_EQ(isbad(3), 1) << "known from its own mark";
  EXPECT_EQ(isbad(1023), 0);
  EXPECT_EQ(copies(), "");
}

// Whenever the power fails, the next start knows all blocks that were bad before.
TEST_P(NandBbt, SurvivesPowerCuts) {
  start();
  markbad(10);
  auto saved = flash.die().save();
  for (u64 writes = 0;; writes++) {
    simboard::PowerSupply power;
    flash.die().restore(saved);
    start();
    isbad(0);
    flash.die().connect(power);
    power.cut_after(writes);
    markbad(20);
    bool completed = !power.is_cut();
    power.power_on();
    start();
    // This chip's weak ECC may take a page whose code wasn't written yet for one with a single wrong bit. Then one good
    // block may be listed, too.
    EXPECT_EQ(isbad(10), 1) << writes;
    EXPECT_LE(bad_blocks().size(), 3u);
    if (completed) break;
  }
}

INSTANTIATE_TEST_SUITE_P(, NandBbt, testing::Values(0u, u32(NAND_BBT_OPT_NO_OOB)));

class TwoDieBbt : public NandBbt {
 protected:
  TwoDieBbt() : NandBbt{2} {}
};

TEST_P(TwoDieBbt, HasATableOnEachDie) {
  flash.die(1).mark_factory_bad(5);
  start();
  EXPECT_EQ(isbad(1024 + 5), 1);
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1022 v1; ");
  EXPECT_EQ(copies(2047), "main 2047 v1; mirror 2046 v1; ");
  markbad(1500);
  EXPECT_EQ(copies(), "main 1023 v1; mirror 1022 v1; ");
  EXPECT_EQ(copies(2047), "main 2047 v2; mirror 2046 v2; ");
  start();
  EXPECT_EQ(isbad(1500), 1);
  EXPECT_EQ(isbad(5), 0);
}

// Drivers may keep the table elsewhere, and with more bits for each block.
TEST_P(NandBbt, KeepsOtherDataInItsBlock) {
  constexpr u32 kBits[] = {1, 2, 4, 8};
  for (u32 bits : kBits) {
    start();
    flash.chip.bbt_options = NAND_BBT_OPT_ON_FLASH;
    size_t length;
    std::vector<u8> data(2048, 0x5a), read_back(2048);
    ASSERT_EQ(mtd_write(flash.mtd(), loff_t(flash.offset(2, 1)), 2048, &length, data.data()), 0);
    nand_bbt_descr table = {.options = bits | NAND_BBT_OPT_ABS_PAGE | NAND_BBT_OPT_VERSION | NAND_BBT_OPT_CREATE |
                                       NAND_BBT_OPT_WRITE | NAND_BBT_OPT_SAVE_CONTENT,
                            .pages = {2 * 64 + 2},
                            .offs = 8,
                            .veroffs = 12,
                            .len = 4,
                            .pattern = reinterpret_cast<const u8 *>("Test")};
    flash.chip.bbt_td = &table;
    isbad(0);
    markbad(70);
    EXPECT_EQ(mtd_read(flash.mtd(), loff_t(flash.offset(2, 1)), 2048, &length, read_back.data()), 0);
    EXPECT_EQ(read_back, data);
    flash.chip.options &= ~NAND_OPT_BBT_SCANNED;
    free(std::exchange(flash.chip.bbt, nullptr));
    EXPECT_EQ(isbad(70), 1) << bits;
    EXPECT_EQ(isbad(71), 0);
    EXPECT_EQ(isbad(2), 2);
    flash.chip.mtd.ecc_stats = {};
    erase_info erase = {.mtd = flash.mtd(), .addr = flash.offset(2), .len = flash.mtd()->erasesize, .scrub = 1};
    EXPECT_EQ(mtd_erase(flash.mtd(), &erase), 0);
  }
}

INSTANTIATE_TEST_SUITE_P(, TwoDieBbt, testing::Values(0u, u32(NAND_BBT_OPT_NO_OOB)));

}  // namespace
}  // namespace tarn
