// The environment on cards: where its copies are, what is left after a power cut, and that no other data is
// overwritten.
#include <algorithm>
#include <filesystem>
#include <unistd.h>

#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"
#include "tests/images.h"

namespace tarn {
namespace {

using simboard::Emmc;
using simboard::Image;
using simboard::MemoryCard;
using simboard::SdCard;

// Runs saveenv, env erase and restarts on a simulated board and looks at the raw blocks of its
// card, to pin down where the two copies of the settings go and when a save must be refused.
// CardSession inserts a card and boots. The test shares the card with the board, so it can change
// the image, plan a failing access or start another session from it. changed_card() lets host
// tools partition or format an image, while settings() and UsedCard prepare copies byte by byte. A
// copy takes 16 blocks of 512 bytes.
constexpr uint64_t kMiB = 1 << 20;
// options() presets one of these in the boot context register. CardSession also chooses the slot
// by it: kFromSd selects the SD slot, another value the eMMC.
constexpr uint32_t kFromSd = 0x1100, kFromEmmc = 0x2200;

// A board that was started from `card`, at its prompt.
struct CardSession : Session {
  // The card is inserted by the function given to Session, so it is there before boot_to_prompt()
  // runs. `configuration` is device tree text for the config node, with a semicolon after each
  // property.
  CardSession(uint32_t context, std::shared_ptr<MemoryCard> card, const char *configuration = "")
      : Session(options(context, configuration),
                [&](Board &board) { (context == kFromSd ? board.sd_slot() : board.emmc_slot()).insert(card); }) {
    boot_to_prompt();
  }
  // Static, because it is called for the base class's constructor, before the members of this
  // object exist.
  static BoardOptions options(uint32_t context, const char *configuration) {
    return {.tree = board_tree_with(std::string("config { ") + configuration + " };"),
            .presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
  }
};

// Reads the image directly and not through the board, so what the board believes about the card
// has no influence on the result.
Bytes blocks_of(MemoryCard &card, uint64_t first, uint64_t count) {
  Bytes bytes(count * 512);
  card.image().read(first * 512, bytes);
  return bytes;
}

// Looks for a variable's name in the 16 blocks of one copy. This tells saved settings from blank
// or erased ones, but doesn't prove that their checksum is right.
bool holds_settings(MemoryCard &card, uint64_t first) {
  Bytes bytes = blocks_of(card, first, 16);
  constexpr std::string_view kVariable = "bootcmd=";
  return std::ranges::search(bytes, std::as_bytes(std::span(kVariable))).begin() != bytes.end();
}

TEST(EnvironmentOnCard, APowerCutLeavesOldOrNewSettings) {
  CardSession session{kFromSd, std::make_shared<SdCard>(Image(16 * kMiB))};
  session.run_ok("setenv version old; saveenv");
  // Saves alternate between the two copies, so each copy gets a round. The first round cuts the
  // power after 1 to 16 blocks, the second after 1, 6, 11 and 16.
  for (auto [writing, step] : {std::pair{"Writing to redundant MMC(0)... ", 1}, {"Writing to MMC(0)... ", 5}}) {
    session.run_command("setenv version new");
    auto before = session.board().save();
    int lost = 0;
    for (unsigned blocks = 1; blocks <= 16; blocks += step) {
      // Go back to the state before the save, so that the cuts of a round hit the same copy.
      session.board().restore(*before);
      session.board().power.cut_after(blocks);
      session.type("saveenv\r");
      EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
      session.cycle_power();
      session.boot_to_prompt();
      std::string version = session.run_command("echo $version");
      EXPECT_TRUE(version == "old\n" || version == "new\n") << blocks << version;
      lost += version == "old\n";
      // Both copies must still be writable after the cut.
      session.run_ok("saveenv; saveenv");
    }
    // At least three cuts must have come before the new copy was complete. In the second round,
    // that is three of four.
    EXPECT_GT(lost, 2);
    // Repeat the save without a cut, to confirm which copy this round was about.
    session.board().restore(*before);
    EXPECT_NE(session.run_ok("saveenv").find(writing), std::string::npos);
    // Two saves put the old settings into both copies, and the next save goes to the copy that
    // this round has not tested.
    session.run_ok("setenv version old; saveenv; saveenv");
  }
}

TEST(EnvironmentOnCard, AFailedSaveIsReported) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
  session.run_ok("saveenv");
  // Just the first write fails, so the save after the reported failure works again.
  card->planned_faults() = {.at = 1, .faults = {.write_protected = true}, .among = simboard::kWrites};
  EXPECT_NE(session.run_command("saveenv").find("Failed (1)"), std::string::npos);
  session.run_ok("saveenv");
}

TEST(EnvironmentOnCard, IsSavedAtTheConfiguredLocation) {
  // `first` and `second` are block numbers. The offset 0xffff0000 is negative, -65536 bytes, and
  // counts from the end of the card: 32768 - 128. In a partition, the copies are at its end: env
  // starts at block 34 + 2048 = 2082 and ends before 4130, which gives 4130 - 16 = 4114 and 4130 -
  // 32 = 4098.
  struct {
    const char *configuration, *table;
    uint64_t first, second;
  } cases[] = {
      {"", nullptr, 9216, 9728},
      {"q-tarn,mmc-env-offset = <0xffff0000>;", nullptr, 32768 - 128, 9728},
      {"", "name=boot,size=1MiB;name=env,size=1MiB,type=3de21764-95bd-54bd-a5c3-4abe786f38a8", 4114, 4098},
      {"q-tarn,mmc-env-partition = \"mine\";", "name=boot,size=1MiB;name=mine,size=1MiB", 4114, 4098},
  };
  for (auto &c : cases) {
    auto card = std::make_shared<SdCard>(Image(16 * kMiB));
    CardSession session{kFromSd, card, c.configuration};
    // The table is written after the board has started, so saving must work out the location
    // again.
    if (c.table) session.run_ok(std::string("gpt write mmc 0 \"") + c.table + "\"");
    // One save writes one copy, so two are needed to fill both.
    session.run_ok("saveenv; saveenv");
    EXPECT_TRUE(holds_settings(*card, c.first)) << c.first;
    EXPECT_TRUE(holds_settings(*card, c.second)) << c.second;
    session.run_ok("env erase");
    EXPECT_FALSE(holds_settings(*card, c.first) || holds_settings(*card, c.second));
  }
}

// For secured boards: otherwise, anyone with access to the card could choose what they start.
TEST(EnvironmentOnCard, IsIgnoredIfTheDeviceTreeForbidsLoadingIt) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  // This session ends with the statement. The next one starts from the same card and finds the
  // saved variable there, but must not use it.
  CardSession{kFromSd, card}.run_ok("setenv version mine; saveenv");
  EXPECT_EQ((CardSession{kFromSd, card, "load-environment = <0>;"}.run_command("echo $version")), "\n");
}

TEST(EnvironmentOnCard, OtherPartitionsAreNotOverwritten) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
  // The partition takes the remaining space and so contains both usual locations, blocks 9216 and
  // 9728.
  session.run_ok("gpt write mmc 0 \"name=files,size=-\"");
  Bytes before = blocks_of(*card, 0, 32768);
  EXPECT_NE(session.run_command("saveenv").find("Failed (1)"), std::string::npos);
  EXPECT_NE(session.run_command("env erase").find("Failed (1)"), std::string::npos);
  EXPECT_EQ(blocks_of(*card, 0, 32768), before);
}

// When the built-in variables are in use, each start saves them. That must not replace variables that just can't be
// read.
TEST(EnvironmentOnCard, UnreadableSettingsAreNotOverwritten) {
  constexpr uint64_t kCopies[] = {4114, 4098}, kBlocks = 32768;
  auto original = std::make_shared<SdCard>(Image(kBlocks * 512));
  {
    CardSession session{kFromSd, original};
    session.run_ok(
        "gpt write mmc 0 'name=boot,size=1MiB;name=env,size=1MiB,type=3de21764-95bd-54bd-a5c3-4abe786f38a8'");
    // One copy now holds old and the other new, so a board that can read just one of them still
    // finds a version.
    session.run_ok("setenv version old; saveenv; setenv version new; saveenv");
  }
  // The GPT header has its backup in the last block, and the entries have theirs from 33 blocks
  // before the end. Both places are damaged, so the backup can't help. `saves` tells whether the
  // settings must be found and can be saved.
  struct {
    const char *what;
    std::vector<uint64_t> damaged;
    bool saves;
  } cases[] = {{"both copies", {kCopies[0], kCopies[1]}, false}, {"one copy", {kCopies[0]}, true},
               {"the other copy", {kCopies[1]}, true},           {"the GPT headers", {1, kBlocks - 1}, false},
               {"the GPT entries", {2, kBlocks - 33}, false},    {"the first block", {0}, false}};
  for (auto &c : cases) {
    SCOPED_TRACE(c.what);
    Image image = original->image();
    for (uint64_t block : c.damaged) image.damage(block * 512, 512);
    auto card = std::make_shared<SdCard>(image);
    CardSession session{kFromSd, card};
    const Bytes before = blocks_of(*card, 0, kBlocks);
    session.run_command("run env_check");
    // The check must not write in these cases, even if one copy was readable.
    EXPECT_EQ(blocks_of(*card, 0, kBlocks), before);
    std::string version = session.run_command("echo $version"), saved = session.run_command("saveenv");
    EXPECT_EQ(version == "old\n" || version == "new\n", c.saves) << version;
    EXPECT_EQ(saved.ends_with("OK\n"), c.saves) << saved;
    EXPECT_EQ(blocks_of(*card, 0, kBlocks) != before, c.saves);
    if (c.saves) continue;

    card->image() = original->image();  // the card can be read again
    // The running board still has no version. If it saved now, the variable on the card would be
    // lost.
    session.run_command("run env_check; saveenv");
    session.cycle_power();
    session.boot_to_prompt();
    EXPECT_EQ(session.run_command("echo $version"), "new\n");
  }
}

// Whatever single read fails while the board starts, the settings are there at the next start.
TEST(EnvironmentOnCard, ASingleReadErrorLosesNoSettings) {
  auto original = std::make_shared<SdCard>(Image(16 * kMiB));
  {
    CardSession session{kFromSd, original};
    session.run_ok(
        "gpt write mmc 0 'name=boot,size=1MiB;name=env,size=1MiB,type=3de21764-95bd-54bd-a5c3-4abe786f38a8'");
    session.run_ok("setenv version old; saveenv; setenv version mine; saveenv");
  }
  int refused = 0;
  // Each round lets a later read fail. The loop ends at the first number that isn't reached while
  // the board starts.
  for (unsigned read = 1;; read++) {
    SCOPED_TRACE(read);
    auto card = std::make_shared<SdCard>(original->image());
    card->planned_faults() = {.at = read, .faults = {.reports_errors = true}, .among = simboard::kReads};
    {
      CardSession session{kFromSd, card};
      // `at` is 0 once the fault has occurred. It is looked at before the next commands, because
      // they read the card as well.
      const bool happened = !card->planned_faults().at;
      session.run_command("run env_check");
      // A board that couldn't read the newest copy may have found just the one with old. Saving
      // that would replace mine, so it must be refused.
      refused += session.run_command("saveenv").find("could not be read") != std::string::npos;
      if (!happened) break;
    }
    card->planned_faults() = {};
    CardSession next{kFromSd, card};
    EXPECT_EQ(next.run_command("echo $version"), "mine\n");
  }
  // At least one of the failing reads must have hit the settings, or the test would have shown
  // nothing about them.
  EXPECT_GT(refused, 0);
}

// The copies of the settings are numbered. A new copy must continue the numbers of the card that it is saved to.
TEST(EnvironmentOnCard, SavingToAnotherCardReplacesItsSettings) {
  auto other = std::make_shared<SdCard>(Image(16 * kMiB), 2);
  // Four saves bring the numbers on this card ahead of those on the blank card that the next
  // session starts from.
  CardSession{kFromSd, other}.run_ok("setenv version old; saveenv; saveenv; saveenv; saveenv");
  CardSession session{kFromSd, std::make_shared<SdCard>(Image(16 * kMiB))};
  session.board().sd_slot().insert(other);
  // If the copy were numbered after the first card, it would look older than those already here,
  // and the next start would choose old.
  session.run_ok("mmc rescan; setenv version new; saveenv");
  EXPECT_EQ((CardSession{kFromSd, other}.run_command("echo $version")), "new\n");
}

// An image written to the card has its own partition table, which applies from then on.
TEST(EnvironmentOnCard, ANewlyWrittenImageIsNotOverwritten) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
  // 0x8000 blocks are the whole card. They are kept at 0x90000000, including the table with files.
  session.run_ok("gpt write mmc 0 \"name=files,size=-\"; mmc read 90000000 0 8000");
  session.run_ok("gpt write mmc 0 \"name=env,size=1MiB,type=3de21764-95bd-54bd-a5c3-4abe786f38a8\"; saveenv");
  // This brings back the table without env. What the board knew about the partitions no longer
  // applies, so the commands below must find no place to write to.
  session.run_ok("mmc write 90000000 0 8000");
  EXPECT_NE(session.run_command("mmc part").find("files"), std::string::npos);
  const Bytes image = blocks_of(*card, 0, 32768);
  session.run_command("saveenv; env erase");
  EXPECT_EQ(blocks_of(*card, 0, 32768), image);
}

TEST(EnvironmentOnCard, UnpartitionedFileSystemsAreNotOverwritten) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  Bytes sector(512);
  auto put = [&](size_t offset, std::string_view text) { memcpy(&sector[offset], text.data(), text.size()); };
  // A FAT boot sector without a partition table has its type name at byte 54 and the signature at
  // byte 510.
  put(54, "FAT16   ");
  put(510, "\x55\xaa");
  card->image().write(0, sector);
  CardSession session{kFromSd, card};
  auto refuses = [&] {
    Bytes before = blocks_of(*card, 0, 32768);
    for (const char *command : {"saveenv", "env erase"})
      EXPECT_NE(session.run_command(command).find("may contain other data\nFailed (1)"), std::string::npos);
    EXPECT_EQ(blocks_of(*card, 0, 32768), before);
  };
  refuses();
  // The card no longer has a known format, but the environment's usual location isn't blank.
  card->image().write(0, Bytes(512));
  // Byte 5000 is in the tenth block of the second copy's location, so a check of its first block
  // wouldn't notice it.
  card->image().write(9728 * 512 + 5000, Bytes(1, std::byte{1}));
  refuses();
}

// The card was first used without partitions, and partitioned later. Then, a file was written over a copy of the
// settings.
TEST(EnvironmentOnCard, FilesThatReplacedOldSettingsAreNotOverwritten) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
  session.run_ok("saveenv; saveenv");
  // The new partition encloses both copies, which still hold settings.
  session.run_ok("gpt write mmc 0 \"name=files,size=-\"");
  session.run_ok("saveenv; saveenv");  // only old settings are overwritten
  // One foreign block must be enough to refuse the save, although the other copy is intact.
  // Restoring the state afterwards repairs the card for the second round.
  for (uint64_t place : {9216, 9728}) {
    auto state = session.board().save();
    card->image().write(place * 512, Bytes(512, std::byte{'x'}));
    Bytes before = blocks_of(*card, 0, 32768);
    EXPECT_NE(session.run_command("saveenv").find("Failed (1)"), std::string::npos);
    EXPECT_EQ(blocks_of(*card, 0, 32768), before);
    session.board().restore(*state);
  }
}

// Returns a copy of a card after host commands have changed it. They find it as the file "card".
std::shared_ptr<SdCard> changed_card(const Image &image, const std::string &commands) {
  // The process number keeps apart tests that run at the same time.
  const std::filesystem::path folder = testing::TempDir() + "changed-card-" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  image.save_as(folder / "card");
  // The partitioning tools may be in /usr/sbin, which isn't in the path of all users.
  output_of("cd " + folder.string() + " && PATH=$PATH:/usr/sbin && { " + commands + "; } >/dev/null 2>&1");
  // What the board writes stays in memory and doesn't go to the file, which is removed with its
  // folder.
  auto card = std::make_shared<SdCard>(Image(folder / "card", Image::Changes::kKeptInMemory));
  std::filesystem::remove_all(folder);
  return card;
}

// The first start saves the variables. Even if their usual location is blank, it may belong to a partition or file
// system.
TEST(EnvironmentOnCard, TheFirstStartOnlyUsesFreeSpace) {
  // A partition from block 2048 covers the usual locations at 9216 and 9728, one from block 20480
  // starts behind them. `image` shrinks the card after partitioning, which cuts off the backup
  // table and the end of the partition. The suffixes clear block 0, the GPT header in block 1 or
  // its backup in block 32767.
  const std::string image = "truncate -s 32M card; sgdisk -n 1:2048:0 card; truncate -s 16M card",
                    covering = "sgdisk -n 1:2048:0 card", behind = "sgdisk -n 1:20480:0 card",
                    without_mbr = "; dd if=/dev/zero of=card count=1 conv=notrunc",
                    without_first = "; dd if=/dev/zero of=card seek=1 count=1 conv=notrunc",
                    without_last = "; dd if=/dev/zero of=card seek=32767 count=1 conv=notrunc";
  // `saves` is true where the location must be found free. Signs far away from it count, too: the
  // RAID mark is at 16376 KiB, 8 KiB before the end of the card.
  struct {
    const char *what;
    std::string commands;
    bool saves;
  } cases[] = {
      {"free space", behind, true},
      {"free space, first copy lost", behind + without_first, true},
      {"first block lost", covering + without_mbr, false},
      {"first copy lost", covering + without_first, false},
      {"both copies lost", covering + without_first + without_last, false},
      {"image larger than the card", image, false},
      {"empty DOS table", "echo label: dos | sfdisk card", true},
      {"DOS table", "echo start=20480 | sfdisk -X dos card", true},
      {"DOS table beyond the card", "truncate -s 32M card; echo start=2048 | sfdisk -X dos card; truncate -s 16M card",
       false},
      {"swap", "mkswap card", false},
      {"RAID", "printf '\\374\\116\\053\\251' | dd of=card bs=1k seek=16376 conv=notrunc", false},
      {"file system that looks like an empty table",
       "printf '\\353\\166\\220EXFAT   ' | dd of=card conv=notrunc; printf '\\125\\252' | dd of=card bs=1 seek=510 "
       "conv=notrunc",
       false},
      {"ISO image",
       "mkdir f; truncate -s 2K f/b; truncate -s 12M f/f; xorriso -as mkisofs -b b -no-emul-boot -o iso f; dd if=iso "
       "of=card "
       "conv=notrunc",
       false},
      {"ISO image with a table that covers only a part of it",
       "mkdir f; truncate -s 2K f/b; truncate -s 12M f/f; xorriso -as mkisofs -b b -no-emul-boot -o iso f; dd if=iso "
       "of=card conv=notrunc; echo start=28672 | sfdisk -w never -X dos card",
       false},
  };
  // changed_card() works on a file made from this image, which stays blank for the next case.
  const Image blank(16 * kMiB);
  for (auto &c : cases) {
    SCOPED_TRACE(c.what);
    auto card = changed_card(blank, c.commands);
    const Bytes before = blocks_of(*card, 0, 32768);
    CardSession session{kFromSd, card};
    std::string output = session.run_command("run env_check");
    // Nothing may be written in the refused cases, not just no settings at the first location.
    EXPECT_EQ(blocks_of(*card, 0, 32768) != before, c.saves) << output;
    EXPECT_EQ(holds_settings(*card, 9216), c.saves) << output;
  }
}

// Older loaders saved settings at the usual location without any check.
TEST(EnvironmentOnCard, ExistingSettingsCanStillBeSaved) {
  auto saved_once = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession{kFromSd, saved_once}.run_ok("setenv version old; saveenv");
  // On a blank card, the test above expects both layouts to be refused. Here, the settings that
  // are already in place permit the save.
  for (const char *commands : {"truncate -s 32M card; sgdisk -n 1:2048:0 card; truncate -s 16M card", "mkswap card"}) {
    SCOPED_TRACE(commands);
    auto card = changed_card(saved_once->image(), commands);
    CardSession session{kFromSd, card};
    EXPECT_EQ(session.run_command("echo $version"), "old\n");
    // Three saves in turn write both copies, including the one that was still blank.
    session.run_ok("setenv version new; saveenv; saveenv; saveenv");
    EXPECT_TRUE(holds_settings(*card, 9216) && holds_settings(*card, 9728));
    session.run_ok("env erase");
    session.restart();
    session.boot_to_prompt();
    EXPECT_EQ(session.run_command("echo $version"), "\n");
    // The erased location must still be recognised as the environment's, or this save would be
    // refused.
    session.run_ok("saveenv");
  }
}

// The location of the other copy is blank, but the file system may use it for a file.
TEST(EnvironmentOnCard, AFileSystemWithOneOldCopyIsNotOverwritten) {
  auto saved_once = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession{kFromSd, saved_once}.run_ok("saveenv");
  // nodiscard keeps mke2fs from clearing the image first, so the saved copy survives inside the
  // file system.
  auto card = changed_card(saved_once->image(), "mke2fs -q -F -E nodiscard card");
  CardSession session{kFromSd, card};
  const Bytes before = blocks_of(*card, 0, 32768);
  // `at` is 0 at first and after each fault that occurred. When the number exceeds the reads of
  // saveenv, it stays above 0, and the loop ends after a round without a fault. A failed read must
  // not be taken for a blank block or for a missing file system.
  for (unsigned failing_read = 1; !card->planned_faults().at; failing_read++) {
    card->planned_faults() = {.at = failing_read, .faults = {.reports_errors = true}, .among = simboard::kReads};
    EXPECT_NE(session.run_command("saveenv").find("Failed (1)"), std::string::npos);
    EXPECT_EQ(blocks_of(*card, 0, 32768), before) << failing_read;
  }
}

constexpr size_t kCopySize = 8192, kBlockSize = 512;

// The layout is a four-byte checksum, the counter, then the variables and zeros. The first five
// bytes are filled with the counter, and the checksum then replaces four of them. It covers the
// bytes from 5 on, so the counter isn't included. More than 8187 bytes of variables would be cut
// off.
std::string settings(const std::string &variables, char counter = 1) {
  std::string block = std::string(5, counter) + variables;
  block.resize(kCopySize);
  put_little_endian(block, 0, crc_of(block, 5));
  return block;
}

// Returns settings whose checksum and counter look like text, too.
std::string settings_like_text(const std::string &variable) {
  // Appends numbers until the checksum has no byte below the blank. About (224 / 256)^4 = 59 % of
  // the values qualify, so a few attempts are enough.
  for (int i = 0;; i++) {
    std::string block = settings(variable + std::to_string(i), 'a');
    // char may be signed. Without the conversion, bytes from 0x80 up would count as negative and
    // be rejected.
    if (std::ranges::all_of(block.substr(0, 4), [](char c) { return uint8_t(c) >= ' '; })) return block;
  }
}

// A board at its prompt. Its card has settings inside its only partition, where older loaders have saved them.
struct UsedCard {
  // The card is declared before the session because members are initialised in that order and the
  // session needs it. The partition is added after the saves, so that it encloses both copies.
  UsedCard() { session.run_ok("saveenv; saveenv; gpt write mmc 0 \"name=files,size=-\""); }
  // Writes the given first copy and an intact second one, then tells whether saveenv accepts them,
  // so the result depends on the first. `first_copy` needs kCopySize bytes, or the end of the
  // previous one would remain. The same session serves many calls, so saveenv must look at the
  // card again each time.
  bool saves_over(const std::string &first_copy) {
    card->image().write(9216 * kBlockSize, std::as_bytes(std::span(first_copy)));
    card->image().write(9728 * kBlockSize, std::as_bytes(std::span(second_copy)));
    // 1024 blocks from 9216 reach up to 10240 and include both copies.
    const Bytes before = blocks_of(*card, 9216, 1024);
    const bool saved = session.run_command("saveenv").ends_with("OK\n");
    EXPECT_EQ(blocks_of(*card, 9216, 1024) != before, saved);
    return saved;
  }
  const std::string second_copy = settings("name=other");
  std::shared_ptr<SdCard> card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
};

TEST(EnvironmentOnCard, PartlySavedSettingsAreRecognised) {
  std::string many, mark(5, '\0');
  // Variables end with a zero byte. More than 5000 bytes reach into the tenth block, so names and
  // values continue across block borders.
  for (int i = 0; many.size() < 5000; i++) many += "name" + std::to_string(i) + "=its value" + '\0';
  mark += "erased=yes";  // by "env erase"
  mark.resize(kCopySize);
  // The long script has no zero byte or equals sign for several blocks, and the mark has zeros in
  // place of checksum and counter.
  const std::string forms[] = {settings(many), settings("version=1"), settings("script=" + std::string(3000, 's')),
                               settings_like_text("version="), mark};
  UsedCard used;
  for (const std::string &older : forms) {
    for (const std::string &newer : forms) {
      // This is what a power cut leaves if blocks are written in order: with `written` = 512, one
      // block of the newer form and fifteen of the older. Where the forms differ, the checksum
      // can't be relied on to match, so the text itself has to be recognised.
      for (size_t written = 0; written < kCopySize; written += kBlockSize) {
        const std::string copy = newer.substr(0, written) + older.substr(written);
        ASSERT_TRUE(used.saves_over(copy)) << written << newer.substr(5, 20) << older.substr(5, 20);
      }
    }
  }
}

TEST(EnvironmentOnCard, ErasingCanBeRepeatedAfterAPowerCut) {
  UsedCard used;
  const auto before = used.session.board().save();
  // Erasing covers two copies of 16 blocks: cuts after 1 and 15 blocks fall into the first, those
  // after 17 and 31 into the second.
  for (unsigned blocks : {1, 15, 17, 31}) {
    used.session.board().restore(*before);
    used.session.board().power.cut_after(blocks);
    used.session.type("env erase\r");
    ASSERT_EQ(used.session.run_to_end(), Session::End::kPowerOff);
    used.session.cycle_power();
    used.session.boot_to_prompt();
    EXPECT_TRUE(used.session.run_command("env erase").ends_with("\nOK\n")) << blocks;
    EXPECT_TRUE(used.session.run_command("saveenv").ends_with("OK\n")) << blocks;
  }
}

TEST(EnvironmentOnCard, FilesAreNotMistakenForSettings) {
  // Filled up to 1024 bytes below, this text ends exactly at a block border.
  const std::string of_exact_size = "# Environment block\nsaved_entry=0\n";
  // These have equals signs like settings, but start at byte 0, without checksum and counter. One
  // is followed by another file at byte 4096. The length 53 is given for the last because it
  // contains zero bytes, at which a plain string would end.
  const std::string files[] = {
      "option=value\n",
      "option=value",
      "\xef\xbb\xbf[main]\r\noption=value\r\n",
      "h\xc3\xb6he=3\n",
      "UUID=0a3407de-014b-458b-b5c1-848e92a327a3 / ext4 errors=remount-ro 0 1\n",
      of_exact_size + std::string(1024 - of_exact_size.size(), '#'),
      padded("option=value\n", 4096) + "next=file\n",
      std::string("Usage: run [--level=N]\0No such file\0Not enough memory", 53),  // strings in a program
  };
  UsedCard used;
  // Padding to the size of a copy also replaces what the previous file has left.
  for (const std::string &file : files) EXPECT_FALSE(used.saves_over(padded(file, kCopySize))) << file.c_str();
}

TEST(EnvironmentOnCard, SmallPartitionsAreRefused) {
  auto card = std::make_shared<SdCard>(Image(16 * kMiB));
  CardSession session{kFromSd, card};
  // 12 KiB are 24 blocks, but two copies need 32. The first one fits, so the message is about the
  // second, copy=1.
  session.run_ok("gpt write mmc 0 \"name=env,size=12KiB,type=3de21764-95bd-54bd-a5c3-4abe786f38a8\"");
  EXPECT_NE(session.run_command("saveenv").find("Invalid ENV offset in MMC, copy=1\n"), std::string::npos);
}

TEST(EnvironmentOnCard, ErasingKeepsOtherDataInTheEraseGroup) {
  auto card = std::make_shared<Emmc>(Image(16 * kMiB));
  // The test data covers three stretches of 1024 blocks from block 8192. Both copies are in the
  // middle one, at 9216 and 9728.
  constexpr uint64_t kFirst = 9216, kGroups = 3 * 1024;
  Bytes around(kGroups * 512);
  // The value also depends on the block: block 1 begins with 1 and block 2 with 2. Data put back
  // into a neighbouring block would be noticed.
  for (size_t i = 0; i < around.size(); i++) around[i] = std::byte(uint8_t(i / 512 + i));
  card->image().write(8192 * 512, around);
  CardSession session{kFromEmmc, card, "q-tarn,mmc-env-offset = <0x480000>;"};
  // Selects a boot area of the eMMC, although the environment is in the user area. Erasing has to
  // switch there and back.
  session.run_ok("mmc dev 1 1");
  EXPECT_EQ(session.run_ok("env erase"),
            "Erasing Environment on MMC... \n16 blocks erased at 0x2400: OK\n16 blocks erased at 0x2600: OK\nOK\n");
  Bytes after = blocks_of(*card, 8192, kGroups);
  for (uint64_t copy : {kFirst, kFirst + 512}) {
    auto place = size_t(copy - 8192) * 512;
    EXPECT_FALSE(std::equal(&after[place], &after[place] + 8192, &around[place]));
    // Take over the erased copies, so that the comparison below is about the blocks around them.
    std::copy_n(&after[place], 8192, &around[place]);
  }
  EXPECT_EQ(after, around);
  EXPECT_NE(session.run_command("mmc info").find("Capacity: 4 MiB\n"), std::string::npos)
      << "the boot area must stay selected";

  card->planned_faults() = {.at = 1, .faults = {.write_protected = true}, .among = simboard::kWrites};
  EXPECT_NE(session.run_command("env erase").find("Failed (1)"), std::string::npos);
  // This block, 9316, lies between the copies. Erasing must neither fail because of it nor change
  // it.
  card->image().damage((kFirst + 100) * 512, 512);  // not part of the environment
  session.run_ok("env erase");
  EXPECT_EQ(blocks_of(*card, 8192, kGroups), after);
}

}  // namespace
}  // namespace tarn
