// A HyperFlash on the running board: the commands for memory-mapped flash, and the settings that it keeps.
#include <cstring>

#include "../session.h"

namespace tarn {
namespace {

using simboard::HyperFlash;

// The source buffer in RAM. The command strings spell the same address as 90000000, so both must
// change together.
constexpr uint64_t kMemory = 0x90000000;

struct HyperFlashTest : testing::Test {
  // Reads the chip's image directly instead of through the loader, so a fault in the loader's read
  // path can't hide a wrong write.
  std::string text(uint64_t offset, size_t size) {
    std::string bytes(size, 0);
    chip().image().read(offset, std::as_writable_bytes(std::span(bytes)));
    return bytes;
  }
  HyperFlash &chip() { return *session.board().octal1.hyperflash(); }

  Session session = Session::booted({.hyperflash = true});
};

TEST_F(HyperFlashTest, WritesAnyRangeButErasesOnlyWholeSectors) {
  // The text has 32 characters, which is the hexadecimal length 20 in the copy commands below.
  session.write_memory(kMemory, "what is written and nothing else");
  const std::string ones(4, '\xff');
  // Writes inside a sector of 4 KiB, inside one of 128 KiB, and across the boundary between two large ones.
  for (uint64_t offset : {0x5123, 0x3ff00, 0x7fff1}) {
    char command[80];
    snprintf(command, sizeof command, "cp.b 90000000 %llx 20", 0x60000000ull + offset);
    session.run_ok(command);
    // 40 bytes are the 32 written ones with four on either side. The neighbours must still be
    // erased, although the odd offsets make the first and last words partial.
    EXPECT_EQ(text(offset - 4, 40), ones + "what is written and nothing else" + ones);
  }
  // Commands accept any address, although the interface accepts only aligned words.
  EXPECT_NE(session.run_command("md.l 60005125 1").find("60005125: 69207461"), std::string::npos);
  // Programming can only clear bits. The first case would turn the "w" (0x77) at 60005123 into "h"
  // (0x68), which needs bit 3 to be set, so the copy is refused.
  for (const char *words : {"90000001 60005123 1", "90000002 60005124 10"})  // a single word, then the write buffer
    EXPECT_EQ(session.run_command(std::string{"cp.b "} + words), "Copy to Flash... Flash not Erased\n");
  // The 64 MiB end at 0x64000000, and 0x63fffff0 + 0x11 is one byte beyond that.
  EXPECT_EQ(session.run_command("cp.b 90000000 63fffff0 11"), "Copy to Flash... Outside available Flash\n");
  EXPECT_EQ(session.run_command("random 60000000 10"), "There is no free memory at 0x60000000\n")
      << "ordinary stores would be commands for the chip";

  EXPECT_EQ(session.run_command("erase 60005001 60005fff"), "Error: start address not on sector boundary\n");
  EXPECT_EQ(session.run_command("erase 60005000 60005ffe"), "Error: end address not on sector boundary\n");
  // A range that runs backwards, and one that goes past the last sector.
  for (const char *sectors : {"3-2", "0-9999"})
    EXPECT_EQ(session.run_command(std::string{"erase 1:"} + sectors), "Bad sector specification\n");
  EXPECT_EQ(session.run_command("erase bank 2"), "Only FLASH Banks # 1 ... # 1 supported\n");
  // A length of one byte is rounded up to the whole sector of 4 KiB. The next two checks show that
  // the text in this sector is gone and the one at 0x3ff00 is not.
  EXPECT_EQ(session.run_ok("erase 60005000 +1"), "\n. done\nErased 1 sectors\n");
  EXPECT_EQ(text(0x5123, 4), ones);
  EXPECT_EQ(text(0x3ff00, 4), "what");

  // This is sector 33. Sector 32 starts at 0x20000, sector 33 at 0x40000 and sector 34 at 0x80000.
  EXPECT_EQ(session.run_ok("protect on 60040000 +1"), "Protected 1 sectors\n");
  EXPECT_EQ(session.run_ok("erase 1:32-34"),
            "Erase Flash Sectors 32-34 in Bank # 1 - Warning: 1 protected sectors will not be erased!\n.. done\n");
  // The text crosses from sector 33 into 34. Its first 15 bytes, up to 0x7ffff, are in the
  // protected sector and survive, and the other 17 are erased.
  EXPECT_EQ(text(0x7fff1, 32), "what is written" + std::string(17, '\xff'));
  EXPECT_EQ(session.run_command("cp.b 90000000 60040000 1"),
            "Copy to Flash... Can't write to protected Flash sectors\n");

  // Partitions are counted from 0, so nor0,1 is "b", the 256 KiB at 0x40000. That is exactly the
  // protected sector.
  session.run_ok("setenv mtdids nor0=nor0; setenv mtdparts 'mtdparts=nor0:256k(a),256k(b)'");
  EXPECT_EQ(session.run_ok("protect off nor0,1"),
            "UnProtect Flash Partition nor0,1, bank 0, 0x60040000 - 0x6007ffff\nUn-Protected 1 sectors\n");
  EXPECT_EQ(session.run_ok("erase nor0,1"),
            "Erase Flash Partition nor0,1, bank 0, 0x60040000 - 0x6007ffff \n. done\nErased 1 sectors\n");
  EXPECT_EQ(text(0x7fff1, 4), ones);
}

TEST_F(HyperFlashTest, AWornSectorIsReported) {
  chip().wear_out(0x80000);
  EXPECT_EQ(session.run_command("erase 1:34"), "Erase Flash Sectors 34-34 in Bank # 1 \nBlock Erase Error.\n done\n");
  EXPECT_EQ(session.run_command("cp.b 90000000 60080000 4"),
            "Copy to Flash... Program Error.\nGeneral Flash Programming Error\n");
  // The failure must also reach the shell as an exit status, because scripts can't act on a
  // printed message.
  EXPECT_TRUE(session.run_command("mtd write nor0 90000000 80000 4; echo result $?").contains("result 1\n"));
  // A good sector can be written right after the errors, so the chip's error status doesn't
  // linger.
  session.run_ok("cp.b 90000000 600c0000 4");
}

TEST_F(HyperFlashTest, MtdEraseContinuesAfterProtectedAndWornSectors) {
  session.write_memory(kMemory, "kept");
  // The two copies are in the sectors before and after the one that will be worn out at 0x80000.
  for (const char *sector : {"60040000", "600c0000"}) session.run_ok(std::string{"cp.b 90000000 "} + sector + " 4");
  session.run_ok("protect on 60040000 +1");
  chip().wear_out(0x80000);
  // The range has a protected sector, a worn one and a good one, in this order. Only if the
  // command goes on after the first two does the last become empty.
  session.run_ok("mtd erase nor0 40000 c0000");
  EXPECT_EQ(text(0x40000, 4), "kept");
  EXPECT_EQ(text(0xc0000, 4), std::string(4, '\xff'));
  // Without the good sector at the end of the range, the same command reports a failure.
  EXPECT_TRUE(session.run_command("mtd erase nor0 40000 80000; echo result $?").contains("result 1\n"));
}

TEST_F(HyperFlashTest, ReadingMovesWholeWords) {
  Bytes content(16 << 20);
  // Each 4 KiB are filled with the low byte of their own number, so data from a wrong place shows
  // up unless it is off by a multiple of 1 MiB.
  for (size_t i = 0; i < content.size(); i += 4096) memset(&content[i], int(i >> 12), 4096);
  chip().image().write(0, content);
  // A first mtd command runs before the count starts, so that its setup isn't charged to the read.
  session.run_command("mtd list");
  uint64_t before = session.board().clock.state.instructions;
  session.run_ok("mtd read nor0 90000000 0 1000000");
  // The limit is half an instruction per byte. A loop that loads single bytes needs at least one
  // for each and would fail.
  EXPECT_LT(session.board().clock.state.instructions - before, content.size() / 2);
  EXPECT_EQ(memcmp(session.memory(kMemory, content.size()).data(), content.data(), content.size()), 0);
}

// Wherever saving is interrupted, either the old settings or the new ones remain.
TEST(HyperFlashSettings, SurviveAPowerCut) {
  const BoardOptions from_hyperflash = {.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, 0x8100}},
                                        .hyperflash = true};
  std::string seen;
  // The cuts must fall on both sides of the moment when the new settings take effect. The checks
  // after the loop fail if they no longer do.
  for (uint64_t cut : {3, 30, 70, 78, 120}) {
    Session session = Session::booted(from_hyperflash);
    // This save completes before the cut is armed, so there is always an old state to fall back
    // on.
    session.run_ok("setenv colour green; env save");
    session.run_ok("setenv colour blue");
    session.board().power.cut_after(cut);
    // The command is only typed, because the prompt may never come back once the power is gone.
    session.type("env save\n");
    session.run_for(10 * kSecond);
    bool was_cut = session.board().power.is_cut();
    session.cycle_power();
    session.boot_to_prompt();
    std::string colour = session.run_command("printenv colour");
    EXPECT_TRUE(colour == "colour=green\n" || colour == "colour=blue\n") << colour << " after " << cut;
    // "colour=" has seven characters, so index 7 is the first letter of the value. A "!" after it
    // marks a save that finished before the cut.
    seen += colour[7];
    if (!was_cut) seen += '!';
  }
  EXPECT_NE(seen.find('g'), std::string::npos) << seen;
  EXPECT_NE(seen.find('b'), std::string::npos) << seen;
}

}  // namespace
}  // namespace tarn
