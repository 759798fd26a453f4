// The "mmc" command with an SD card and an eMMC in the board, and with everything that can be wrong with them.
#include <algorithm>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::CardFaults;
using simboard::Emmc;
using simboard::Image;
using simboard::SdCard;

// Runs "mmc" and related commands at the loader's prompt and checks the result from both sides.
// The fixture puts a card into a slot of the board, a command moves data between the card and
// memory, and the card's image and the memory are then read directly. Faults are set on the card
// object while it sits in the slot, so a test can break and repair a card between two commands.
// Cards, memory and the selected device keep their state within a test, so the order of the
// commands matters. Numbers in read, write and erase commands are hexadecimal counts of 512-byte
// blocks.
constexpr uint64_t kMiB = 1 << 20, kGiB = 1 << 30;

// The term with i >> 9 makes neighbouring blocks differ. Without it they would be equal, because
// 512 * 7 is a multiple of 256. With seed 1, block 0 starts with 1 and block 1 with 14, so
// misplaced blocks are noticed. The sequence repeats after 256 blocks.
Bytes pattern(size_t size, unsigned seed = 1) {
  Bytes bytes(size);
  for (size_t i = 0; i < size; i++) bytes[i] = std::byte(uint8_t((i >> 9) * 13 + i * 7 + seed));
  return bytes;
}

struct MmcTest : testing::Test {
  // The slot and the caller share the card, so a test can still set faults or look at the image
  // after inserting it. A different serial number makes a card of the same size a different card.
  std::shared_ptr<SdCard> insert_sd(uint64_t size = 64 * kMiB, uint32_t serial = 1) {
    auto card = std::make_shared<SdCard>(Image(size), serial);
    session.board().sd_slot().insert(card);
    return card;
  }
  std::shared_ptr<Emmc> insert_emmc(uint64_t size = 4 * kGiB) {
    auto card = std::make_shared<Emmc>(Image(size));
    session.board().emmc_slot().insert(card);
    return card;
  }
  // Reads the card's image without the loader, so an error in the loader's own reading can't hide
  // an error in its writing. Area 0 is the user area of an eMMC.
  static Bytes stored(simboard::MemoryCard &card, uint64_t block, uint64_t count, size_t area = 0) {
    Bytes bytes(count * 512);
    card.image(area).read(block * 512, bytes);
    return bytes;
  }
  bool memory_is(uint64_t address, const Bytes &bytes) {
    return std::ranges::equal(session.memory(address, bytes.size()), bytes);
  }
  // The text may stand anywhere in the output. The command's exit status is not checked, so
  // commands that are meant to fail can be used here.
  void expect_output(std::string_view command, std::string_view text) {
    std::string output = session.run_command(command);
    EXPECT_NE(output.find(text), output.npos) << command << "\n" << output;
  }

  // GoogleTest constructs the fixture anew for each test, so no card or setting is carried over
  // from one test to the next.
  Session session = Session::booted();
};

TEST_F(MmcTest, SdCardsAreReadWrittenAndErased) {
  // Cards of 2 GiB give their capacity in blocks of 1 KiB. Larger ones are addressed in blocks, not in bytes.
  for (uint64_t size : {64 * kMiB, 2 * kGiB, 4 * kGiB}) {
    auto card = insert_sd(size);
    // The seeds are 1, 32 and 64 for the three sizes, so data left in memory by an earlier round
    // can't pass for that of the present one.
    Bytes content = pattern(300 * 512, unsigned(size >> 26));
    session.write_memory(0x90000000, content);
    EXPECT_EQ(session.run_ok("mmc dev 0"), "switch to partitions #0, OK\nmmc0 is current device\n");
    EXPECT_EQ(session.run_command("mmc write 90000000 1000 12c"),
              "\nMMC write: dev # 0, block # 4096, count 300 ... 300 blocks written: OK\n");
    // An empty line stands for a repetition of the last command. Here it must do nothing.
    EXPECT_EQ(session.run_command(""), "") << "writing is never repeated";
    EXPECT_EQ(stored(*card, 4096, 300), content);
    // Also to addresses that the controller can't write to directly.
    for (const char *address : {"91000000", "91000001", "9100003c"}) {
      // The three addresses are aligned, odd, and a multiple of 4 but not of 64. The ranges
      // overlap at different offsets, so what the previous read left there doesn't match if this
      // one does nothing.
      session.run_ok(std::string("mmc read ") + address + " 1000 12c");
      EXPECT_TRUE(memory_is(std::stoul(address, nullptr, 16), content)) << address;
    }
    // The same for the source of a write. 0x2000 is block 8192, clear of the blocks written
    // before.
    session.run_ok("mmc write 9100003c 2000 12c");
    EXPECT_EQ(stored(*card, 8192, 300), content);

    session.run_ok("mmc erase 1002 3");
    Bytes left = stored(*card, 4096, 300);
    // Makes sure that the erasure changed something. The comparison below would also accept blocks
    // that were left as they were if they held one value throughout.
    EXPECT_NE(std::ranges::mismatch(left, content).in1, left.end());
    // Blocks 0x1002 to 0x1004 are blocks 2 to 4 of the content. The value of erased bytes is taken
    // from the card, so it may be any, but it must be the same in all three blocks, and the blocks
    // around them must be unchanged.
    std::fill_n(content.begin() + 2 * 512, 3 * 512, left[2 * 512]);
    EXPECT_EQ(left, content);
  }
}

TEST_F(MmcTest, NothingIsWrittenBeyondTheLastBlock) {
  auto card = insert_sd(64 * kMiB);
  // Marks the first 16 blocks, where a wrapped or misread block number would lead. The last line
  // of the test checks that none of the commands changed them.
  card->image().write(0, pattern(16 * 512));
  session.run_ok("mmc dev 0");
  // 64 MiB are 0x20000 blocks, so 0x1ffff is the last one. The first block of this range exists
  // and the second doesn't; nothing of it may be read.
  expect_output("mmc read 90000000 1ffff 2", "0 blocks read: ERROR");
  // In 32 bits, the end of this range would wrap to block 1 and seem to lie within the card.
  expect_output("mmc write 90000000 ffffffff 2", "0 blocks written: ERROR");
  for (const char *command :  // "boot" must not mean 0
       {"mmc write 90000000 boot 1", "mmc write boot 1 1", "mmc erase 0 boot", "gzwrite mmc 0 90000000 200 200 boot",
        "mmc partconf 1 1 boot 0", "mmc rst-function 1 boot", "mmc bootpart-resize 1 boot 4", "mmc dev boot"})
    expect_output(command, "'boot' is not a number");
  expect_output("mmc erase 800000 10", "0 blocks erased: ERROR");              // a 32-bit byte address would be 0
  expect_output("mmc write 90000000 100000000 1", "0 blocks written: ERROR");  // must not wrap to block 0
  expect_output("mmc read 10 0 1", "There is no memory at 0x10");
  // An SD card has no boot areas. Data for one must not overwrite the partition table.
  expect_output("mmc dev 0 1 && mmc write 90000000 0 1", "switch to partitions #1, ERROR");
  EXPECT_EQ(stored(*card, 0, 16), pattern(16 * 512));
}

TEST_F(MmcTest, TransferErrors) {
  auto card = insert_sd();
  Bytes content = pattern(100 * 512);
  card->image().write(0, content);
  session.run_ok("mmc dev 0");
  // 1 block and 0x64 = 100 blocks, so both single and multiple transfers are covered.
  for (const char *count : {"1", "64"}) {
    // One damaged transfer must be made good by a repetition that the user doesn't notice. The
    // fault is set again for each command.
    card->faults().damaged_transfers = 1;
    session.run_ok(std::string("mmc read 90000000 0 ") + count);
  }
  EXPECT_TRUE(memory_is(0x90000000, content));
  for (const char *count : {"1", "64"}) {
    card->faults().damaged_transfers = 1;
    // The source is what the reads above have put into memory, which is why it was compared first.
    session.run_ok(std::string("mmc write 90000000 1000 ") + count);
  }
  EXPECT_EQ(stored(*card, 4096, 100), content);

  card->faults().damaged_transfers = CardFaults::kAlways;
  expect_output("mmc read 90000000 0 64", "0 blocks read: ERROR");
  expect_output("mmc write 90000000 2000 64", "0 blocks written: ERROR");
  // Assigning the whole structure also ends the damaged transfers set above.
  card->faults() = {.stays_busy = true};
  expect_output("mmc write 90000000 2000 1", "0 blocks written: ERROR");
  card->faults() = {};
  session.run_ok("mmc rescan");
  session.run_ok("mmc read 90000000 0 64");
}

// The card is still busy when it reports the error.
TEST_F(MmcTest, TheCommandAfterAFailedWriteSucceeds) {
  // The order matters: the index is also the device number, with the SD card as mmc 0 and the eMMC
  // as mmc 1.
  const std::shared_ptr<simboard::MemoryCard> cards[] = {insert_sd(), insert_emmc()};
  for (int number : {0, 1}) {
    session.run_ok("mmc dev " + std::to_string(number));
    for (const CardFaults &faults : {CardFaults{.write_protected = true}, CardFaults{.reports_errors = true}}) {
      for (const char *next : {"mmc read 91000000 0 1", "mmc write 91000000 0 8", "mmc erase 0 400"}) {
        // "at" counts down, so 1 means the next command that is counted. The semicolon lets the
        // second command run although the first fails.
        cards[number]->planned_faults() = {.at = 1, .faults = faults};
        std::string output = session.run_command(std::string("mmc write 90000000 0 1; ") + next);
        EXPECT_NE(output.find("0 blocks written: ERROR"), output.npos) << output;
        EXPECT_TRUE(output.ends_with(": OK\n")) << number << output;
      }
    }
  }
}

TEST_F(MmcTest, RemovingACardDuringAWriteCausesNoLongWait) {
  auto card = insert_sd();
  session.run_ok("mmc dev 0");
  card->planned_faults() = {.at = 1, .faults = {.withdrawn = true}};
  // Time is measured on the board's clock, so the limit doesn't depend on the speed of the
  // computer that runs the test.
  const Nanoseconds start = session.board().clock.now();
  expect_output("mmc write 90000000 1000 4000", "0 blocks written: ERROR");
  EXPECT_LT(session.board().clock.now() - start, 15 * kSecond);
}

TEST_F(MmcTest, ReadingAnUnreadableSectorFailsWithinSeconds) {
  auto card = insert_sd();
  // Block 100 is 0x64 in the commands below, the first block that they read.
  card->image().damage(100 * 512, 512);
  session.run_ok("mmc dev 0");
  for (bool sends_it : {false, true}) {
    card->faults().sends_bad_blocks = sends_it;
    for (const char *count : {"1", "4000"}) {
      const auto start = session.board().clock.now();
      expect_output(std::string("mmc read 90000000 64 ") + count, "0 blocks read: ERROR");
      EXPECT_LT(session.board().clock.now() - start, 5 * kSecond) << count;
    }
    // Reads blocks 0 to 99, which end just before the damaged one. The failure must not have made
    // the card unusable.
    session.run_ok("mmc read 90000000 0 64");
  }
}

TEST_F(MmcTest, CardsWithPeculiaritiesWork) {
  auto card = insert_sd(4 * kGiB);
  card->faults() = {.damaged_transfers = 1, .lacks_functions = true, .ends_out_of_range = true};
  session.run_ok("mmc dev 0");
  session.write_memory(0x90000000, pattern(8 * 512));
  // 4 GiB are 0x800000 blocks, so these 8 blocks end exactly with the last one.
  session.run_ok("mmc write 90000000 7ffff8 8 && mmc read 91000000 7ffff8 8");
  EXPECT_TRUE(memory_is(0x91000000, pattern(8 * 512)));
  card->planned_faults() = {.at = 1, .faults = {.delay = 2 * kSecond}};
  session.run_ok("mmc write 90000000 0 1");

  insert_sd()->faults().erases_sectors = true;
  session.run_ok("mmc rescan");
  // The message shows the range widened to whole units of 0x80 blocks: block 0x81 lies in 0x80 to
  // 0xff.
  expect_output("mmc erase 81 1", "The erase range would be change to 0x80~0xff");

  // 1792 MiB are 1.75 GiB, which is shown rounded as 1.8.
  session.board().emmc_slot().insert(std::make_shared<Emmc>(Image(1792 * kMiB), 1, true));
  session.run_ok("mmc dev 1");
  expect_output("mmc info", "Capacity: 1.8 GiB\n");
}

TEST_F(MmcTest, PoorWiresGetASlowerMode) {
  for (bool lacks_status : {false, true}) {
    // The faults are set before the rescan, so they are already present when the loader chooses a
    // mode. The read must succeed in that mode.
    insert_sd()->faults() = {.damages_above = 25'000'000, .lacks_status = lacks_status};
    session.run_ok("mmc rescan && mmc read 90000000 0 8");
    expect_output("mmc info", "Mode: MMC legacy\n");
  }
}

TEST_F(MmcTest, ASupplyThatCantBeSwitchedOnIsNamed) {
  insert_sd();
  session.board().scmi->state.supplies.clear();
  expect_output("mmc dev 0", "Error enabling VMMC supply");
}

TEST_F(MmcTest, CardsCanBeRemovedAndExchanged) {
  expect_output("mmc info", "MMC: no card present\n");
  insert_sd()->image().write(0, pattern(512, 1));
  session.run_ok("mmc read 90000000 0 1");
  EXPECT_TRUE(memory_is(0x90000000, pattern(512, 1)));

  session.board().sd_slot().insert(nullptr);
  // This command runs while the slot is empty, so the loader can notice the removal. The next card
  // then needs no "mmc rescan".
  expect_output("mmc read 90000000 0 1", "MMC: no card present\n");
  // Another seed than before, because the first card's data is still in memory at the address that
  // is read next.
  insert_sd()->image().write(0, pattern(512, 3));
  session.run_ok("mmc read 90000000 0 1");
  EXPECT_TRUE(memory_is(0x90000000, pattern(512, 3)));

  // Exchanged too quickly to be noticed: the new card must not be taken for the old one.
  auto other = insert_sd(4 * kGiB, 2);
  other->image().write(0, pattern(512, 2));
  // The write has to fail rather than reach a card that the loader hasn't set up. Only the rescan
  // below makes the new card usable.
  expect_output("mmc write 90000000 0 1", "0 blocks written: ERROR");
  EXPECT_EQ(stored(*other, 0, 1), pattern(512, 2));
  session.run_ok("mmc rescan");
  session.run_ok("mmc read 90000000 0 1");
  EXPECT_TRUE(memory_is(0x90000000, pattern(512, 2)));
  expect_output("mmc info", "Capacity: 4 GiB");
}

TEST_F(MmcTest, PartitionsAreThoseOfThePresentCard) {
  auto two = insert_sd();
  session.run_ok("mmc dev 0; gpt write mmc 0 'name=first,size=1M;name=second,size=-'");
  insert_sd(64 * kMiB, 2);
  session.run_ok("mmc rescan; gpt write mmc 0 'name=only,size=-'");
  session.board().sd_slot().insert(nullptr);
  expect_output("mmc info", "MMC: no card present\n");
  session.board().sd_slot().insert(two);
  // Partition 2 exists on the first card only. If the table of the second card were still in use,
  // the list below would fail.
  session.run_ok("setenv dfu_alt_info 'data part 0 2'");
  expect_output("dfu 0 mmc 0 list", "name: data");
}

TEST_F(MmcTest, WritesToProtectedCardsAreErrors) {
  auto card = insert_sd();
  session.run_ok("mmc dev 0");
  for (const CardFaults &faults : {CardFaults{.refuses_at_once = true}, CardFaults{.write_protected = true}}) {
    card->faults() = faults;
    for (const char *count : {"1", "8"})
      expect_output(std::string("mmc write 90000000 0 ") + count, "0 blocks written: ERROR");
  }
  // The card still has the write protection from the last round of the loop.
  expect_output("mmc erase 0 8", "0 blocks erased: ERROR");
}

// An eMMC's erase groups are larger than this range.
TEST_F(MmcTest, AnEmmcErasesOnlyTheGivenBlocks) {
  auto card = insert_emmc();
  Bytes content = pattern(4 * 512);
  card->image().write(0, content);
  session.run_ok("mmc dev 1; mmc erase 1 2");
  // Bytes 512 to 1535 become 0, and blocks 0 and 3 keep their content.
  std::fill_n(content.begin() + 512, 2 * 512, std::byte{0});
  EXPECT_EQ(stored(*card, 0, 4), content);
}

TEST_F(MmcTest, HardwarePartitionsOfAnEmmc) {
  auto card = insert_emmc();
  session.run_ok("mmc dev 1");
  session.run_ok("gpt write mmc 1 'name=data,size=-'");
  session.run_ok("mmc dev 1 1");
  // With unreadable blocks, the scan for partitions must report the error instead of showing a
  // table found earlier in the user area.
  card->faults().damaged_transfers = CardFaults::kAlways;
  expect_output("mmc part", "** Can't read mmc 1 **");
  card->faults() = {};
  expect_output("mmc part", "## Unknown partition table type 0");  // must not show the user area's partitions
  // Block 0 of the user area now starts with 9, while the data written below starts with 1. The
  // block numbers are the same in both areas, so a write to the wrong one shows here.
  card->image().write(0, pattern(512, 9));
  EXPECT_EQ(session.run_ok("mmc dev 1 1"), "switch to partitions #1, OK\nmmc1(part 1) is current device\n");
  session.write_memory(0x90000000, pattern(1024));
  session.run_ok("mmc write 90000000 0 2");
  EXPECT_EQ(stored(*card, 0, 2, Emmc::kBoot1), pattern(1024));
  EXPECT_EQ(stored(*card, 0, 1), pattern(512, 9));
  // Other commands access the user area. After them, "mmc write" must write to the selected boot area again.
  session.run_command("part list mmc 1; ls mmc 1:1");
  session.run_ok("mmc write 90000000 0 2");
  EXPECT_EQ(stored(*card, 0, 1), pattern(512, 9));
  // Also if the card has switched to the user area, but answered too late.
  card->faults() = {.delay = 20 * kSecond};
  session.run_command("part list mmc 1");
  card->faults() = {};
  // The pause is longer than the card's delay of 20 seconds, so the late answer is over when the
  // write starts.
  session.run_ok("sleep 30; mmc write 90000000 0 2");
  EXPECT_EQ(stored(*card, 0, 1), pattern(512, 9));
  // Also if the card didn't switch back at the first attempt.
  session.run_command("part list mmc 1");
  card->faults() = {.silent = true};
  // The card doesn't answer, so this attempt to return to the boot area fails. The loader must not
  // believe afterwards that it succeeded.
  session.run_command("mmc write 90000000 0 2");
  card->faults() = {};
  session.run_ok("mmc write 90000000 0 2");
  EXPECT_EQ(stored(*card, 0, 1), pattern(512, 9));
  card->faults() = {.silent = true};
  EXPECT_EQ(session.run_command("mmc partconf 1 1 2 0; echo $?"), "1\n");
  card->faults() = {};
  // Block 0x2000 starts at 4 MiB. The user area of 4 GiB has such a block, so the limit must be
  // taken from the selected area.
  expect_output("mmc read 90000000 2000 1", "0 blocks read: ERROR");  // past the end of the boot area

  // The last number also selects an area at once, for the next commands.
  session.run_ok("mmc partconf 1 1 1 0");
  // The final 0 of "partconf" selected the user area, so block 0 is the one that starts with 9,
  // without another "mmc dev".
  session.run_ok("mmc read 91000000 0 1");
  EXPECT_TRUE(memory_is(0x91000000, pattern(512, 9)));
  // With a name as its argument, the command stores the number of the boot area in that variable.
  session.run_ok("mmc partconf 1 which");
  EXPECT_EQ(session.run_command("echo $which"), "1\n");
  session.run_ok("mmc dev 1 2; mmc rescan; mmc partconf 1 which");
  EXPECT_EQ(session.run_command("echo $which"), "1\n") << "selecting an area must not change the boot area";

  session.run_ok("mmc dev 1 2");
  session.run_ok("mmc wp");
  expect_output("mmc write 90000000 0 2", "0 blocks written: ERROR");
  expect_output("mmc write 90000000 0 1", "0 blocks written: ERROR");
  expect_output("mmc info", "Boot area 1 is power on protected");
  expect_output("mmc dev 1 8", "#part_num shouldn't be larger than 7");
}

TEST_F(MmcTest, AnEmmcCanBePartitionedOnlyOnce) {
  auto card = insert_emmc();
  session.run_ok("mmc dev 1");
  expect_output("mmc hwpartition gp1 16384", "Usage:");
  expect_output("mmc hwpartition gp1 100 check", "GP1 partition not HC WP group size aligned");
  // In the first case the size is not aligned, in the second the start.
  for (const char *area : {"0 100", "100 16384"})
    expect_output(std::string("mmc hwpartition user enh ") + area + " check",
                  "User data enhanced area not HC WP group size aligned");
  // If the last setting of a layout can't be written, "complete" must not make the incomplete layout permanent.
  constexpr size_t kCompleted = 155, kNever = 1000;
  // A counter too large to run out, so no fault occurs and it only counts the switch commands. If
  // the layout takes N of them, 1000 - N remain, and "last" becomes N. The fault planned next then
  // hits the Nth switch of "complete", which is the last setting and not yet the completion.
  card->planned_faults() = {.at = kNever, .among = simboard::kSwitches};
  session.run_ok("mmc hwpartition gp1 16384 set");
  const uint64_t last = kNever - card->planned_faults().at;
  card->planned_faults() = {.at = last, .faults = {.reports_errors = true}, .among = simboard::kSwitches};
  expect_output("mmc hwpartition gp1 16384 complete", "Failed!");
  // The completion flag must still be 0, or the card would keep the unfinished layout for good.
  EXPECT_EQ(card->setting(kCompleted), 0);
  EXPECT_EQ(session.run_ok("mmc hwpartition user enh 0 16384").find("successful"), std::string::npos);
  session.run_ok("mmc hwpartition gp1 16384 check; mmc hwpartition gp1 16384 set");  // neither is permanent
  // These sizes are decimal: 16384 blocks are 8 MiB and 32768 are 16 MiB, as the report below
  // confirms.
  expect_output("mmc hwpartition user enh 0 16384 wrrel on gp1 32768 enh complete", "Partitioning successful");
  expect_output("mmc hwpartition gp1 16384 check", "Card already partitioned");
  session.run_ok("mmc bootpart-resize 1 8 16");
  session.board().emmc_slot().insert(card);  // this cuts its power
  // Number 4 is GP1, so the plain capacity in the report is that of GP1. Its line ends right after
  // "MiB", so the GP1 and RPMB lines, which go on with "ENH", can't match it.
  session.run_ok("mmc dev 1 4");
  std::string report = session.run_ok("mmc info");
  for (const char *line : {"GP1 Capacity: 16 MiB ENH WRREL\n", "User Enhanced Size: 8 MiB\n",
                           "Boot Capacity: 8 MiB ENH\n", "RPMB Capacity: 16 MiB ENH\n", "Capacity: 16 MiB\n"})
    EXPECT_NE(report.find(line), report.npos) << line << report;
}

TEST_F(MmcTest, TheFastestModeOfAnEmmcIsUsed) {
  constexpr size_t kRevision = 192, kDeviceType = 196;
  auto card = insert_emmc();
  // Each type adds a bit to the one before, so the card offers one more mode each time, and the
  // loader has to pick the new one.
  for (auto [type, mode] : {std::pair{0, "Mode: MMC legacy\n"},
                            {1, "Mode: MMC High Speed (26MHz)\n"},
                            {3, "Mode: MMC High Speed (52MHz)\n"},
                            {7, "Mode: MMC DDR52 (52MHz)\n"}}) {
    card->set_factory_setting(kDeviceType, uint8_t(type));
    // The card stays in its slot, so the changed setting takes effect only if this command sets
    // the card up again.
    session.run_ok("mmc dev 1");
    expect_output("mmc info", mode);
    session.run_ok("mmc read 90000000 0 10");
  }
  card->set_factory_setting(kRevision, 9);  // newer than the loader
  session.run_ok("mmc dev 1");
  expect_output("mmc info", "MMC version 5.1\n");
}

}  // namespace
}  // namespace tarn
