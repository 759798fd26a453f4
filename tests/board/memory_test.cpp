// The commands that show, change and test memory.
#include <libfdt.h>

#include "tests/board/session.h"

namespace tarn {

namespace {

// Types memory commands at the prompt of a simulated board and checks what they print, what they
// leave in memory and which addresses they refuse. Contents are prepared with write_memory() or
// with commands such as random and mw, and read back with word(). Where just the status of a
// command matters, it is stored in the variable `result` and printed by a second command, because
// a refusal prints a message of its own. Tests of refusals also check that the processor has taken
// no exception, which shows that a check and not a fault has stopped the command.
TEST(MemoryTest, MdContinuesWhereItEnded) {
  Session session = Session::booted();
  session.write_memory(0x90000000, "The first sixteenand the rest...");
  EXPECT_EQ(session.run_command("md.b 90000000 10"),
            "90000000: 54 68 65 20 66 69 72 73 74 20 73 69 78 74 65 65  The first sixtee\n");
  // An empty line repeats md, which goes on behind the 16 bytes already shown.
  EXPECT_EQ(session.run_command(""), "90000010: 6e 61 6e 64 20 74 68 65 20 72 65 73 74 2e 2e 2e  nand the rest...\n");
  // The base is added to the address: 0x8ffff000 + 0x1000. The bytes 54 68 form the little-endian
  // value 6854. The 37 blanks stand for seven missing values of five columns and the two blanks
  // before the text.
  EXPECT_EQ(session.run_command("base 1000; md.w 8ffff000 1; base 0"),
            "Base Address: 0x00001000\n90000000: 6854" + std::string(37, ' ') + "Th\nBase Address: 0x00000000\n");
}

TEST(MemoryTest, MmAndMwChangeMemory) {
  Session session = Session::booted();
  // 1234 is written at 90000000, the empty line skips 90000002, and the minus sign returns to it.
  // Of 56789, the low 16 bits are stored, so the word becomes 0x67891234.
  session.type("mm.w 90000000\r1234\r\r-\r56789\rq\r");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.word(0x90000000), 0x67891234u);
  // Two values of eight bytes fill 0x90000010..0x90000020. The word at 0x9000001c is the upper
  // half of the second one, and the word at 0x90000020 must stay untouched.
  session.run_ok("mw.q 90000010 1122334455667788 2");
  EXPECT_EQ(session.word(0x9000001c), 0x11223344u);
  EXPECT_EQ(session.word(0x90000020), 0u);
}

TEST(MemoryTest, CpCopiesAndCmpCompares) {
  Session session = Session::booted();
  session.run_ok("random 90000000 103 1234");
  // The target begins 16 bytes into the source. Copying upwards would repeat the first 16 bytes,
  // so the copy has to start at the end. The length 0x103 = 259 is no multiple of a word, which
  // also covers the last odd bytes.
  session.run_ok("cp.b 90000000 90000010 103");
  // The same seed gives the same bytes, so this is a reference for what was copied.
  session.run_ok("random 90001000 103 1234");
  EXPECT_EQ(session.run_ok("cmp.b 90000010 90001000 103"), "Total of 259 byte(s) were the same\n")
      << "the copied areas overlapped";
  // Both addresses are the third word of their area. The comparison must stop there and count two
  // equal words.
  session.run_ok("mw.l 90001008 1; mw.l 90000018 2");
  EXPECT_EQ(session.run_command("cmp 90000010 90001000 4; echo $?"),
            "word at 0x90000018 (0x02) != word at 0x90001008 (0x01)\nTotal of 2 word(s) were the same\n1\n");
  EXPECT_EQ(session.run_command("cp 90000000 90001000 0; echo $?"), "Zero length ???\n1\n");
}

TEST(MemoryTest, MtestTestsTheGivenRange) {
  Session session = Session::booted();
  std::string report = session.run_ok("mtest 90000000 90000100 5 2");
  EXPECT_TRUE(report.ends_with("\nTested 2 iteration(s) with 0 errors.\n")) << report;
  // The inverse of 5 is 0xfffffffa, stored at 0x90000000. The next value, eight bytes further, is
  // one less: 0xfffffff9, which is ~6.
  EXPECT_EQ(session.word(0x90000008), ~6u) << "the second pass counts down from the inverse";
  EXPECT_TRUE(session.run_command("mtest 2 1").starts_with("Refusing to do empty test\n"));
}

TEST(MemoryTest, PrintingLongPropertiesCanBeInterrupted) {
  Session session = Session::booted();
  // The tree has 1 MiB more than the property, as room for its header and structure.
  std::vector<char> tree(17 << 20), value(16 << 20);
  ASSERT_EQ(fdt_create_empty_tree(tree.data(), int(tree.size())), 0);
  ASSERT_EQ(fdt_setprop(tree.data(), 0, "payload", value.data(), int(value.size())), 0);
  session.write_memory(0x90000000, std::as_bytes(std::span(tree)));
  session.run_ok("fdt addr 90000000");
  session.type("fdt print\r");
  // Wait until values are being printed, so that the interrupt arrives in the middle of the
  // property.
  session.expect("0x00000000 0x00000000");
  session.type("\3");
  session.expect(Session::kPrompt, kSecond);
}

// Only commands for single accesses accept addresses outside memory: they are also used for registers.
TEST(MemoryTest, InvalidAddressesAreRejected) {
  Session session = Session::booted();
  // This puts a valid tree at 90000000 and makes it the working tree. Commands that name a good
  // source and a bad target then fail because of the target.
  session.run_ok("fdt move $fdtcontroladdr 90000000 8000");
  // The list has addresses below, behind and inside memory that is in use, and sizes that run past
  // its end or wrap around. In the entries with two commands, the status is that of the last one.
  for (const char *command : {"booti 50000000",
                              "booti",
                              "bootz 0",
                              "bootm 0",
                              "bootm ffffffffffffffff",
                              "iminfo zz",
                              "imxtract c0000000 0",
                              "source 50000000",
                              "go 0",
                              "fdt addr 50000000",
                              "fdt addr -q 1000",
                              "fdt move 90000000 50000000",
                              "fdt apply 8",
                              "fdt addr 90000000 70000000",
                              "env export -t 50000000",
                              "env import -t 0 10",
                              "env import -c c0000000 2000",
                              "unzip 0 90000000",
                              "unlz4 90000000 50000000 10",
                              "lzmadec 50000000 90000000",
                              "loadb 0",
                              "loady 50000000",
                              "loady bf800000",
                              "crc32 90000000 ffffffff",
                              "crc32 90000000 10 0",
                              "random 90000000 ffffffffffffffff",
                              "mtest 0 100",
                              "adtimg addr 50000000; adtimg dump",
                              "unzip 90000000 50000000",
                              "bootz 50000000",
                              "iminfo 12345678",
                              "fdt addr 12345678",
                              "fdt addr 90000001",
                              "bootm 90000000 50000000:10 90000000"}) {
    session.run_command(std::string(command) + "; setenv result $?");
    EXPECT_EQ(session.run_command("echo $result"), "1\n") << command;
  }
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
}

// The processor can't reach what isn't mapped, so that a crash would say nothing about the hardware.
TEST(MemoryTest, SingleAccessesNeedMappedMemory) {
  Session session = Session::booted();
  for (const char *command :
       {"md 0 1", "mm 0", "mw 0 1", "cp.b 0 90000000 10", "cp.b 90000000 0 10", "cmp 90000000 0 10", "loop 0 1",
        "itest *0 == 0", "setexpr x *0", "crc32 0 10", "md 60000000 1", "md c0000000 1"}) {
    session.run_command(std::string(command) + "; setenv result $?");
    EXPECT_EQ(session.run_command("echo $result"), "1\n") << command;
  }
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
  // This address is below DRAM but mapped, so the same command succeeds.
  EXPECT_EQ(session.run_command("md 46010280 1"), "46010280: 00000000                             ....\n");
}

// Data may lack its end mark: commands must stop at the end of memory.
TEST(MemoryTest, UnterminatedStringsEndAtTheEndOfMemory) {
  Session session = Session::booted();
  // Fills the last 256 bytes before 0xc0000000 with the letter U, so no zero byte comes before the
  // end of memory.
  session.run_ok("mw.b bfffff00 55 100");
  const std::string import = session.run_command("env import -t bfffff00");
  EXPECT_NE(import.find("input data size = 256 = "), std::string::npos) << import;
  EXPECT_EQ(session.run_command("pxe boot bfffff00"), "The configuration at 0xbfffff00 has no terminating zero byte\n");
  EXPECT_EQ(session.run_ok("setexpr.s x *bfffff00; echo $x"), std::string(256, 'U') + "\n");
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
}

// Commands must not write data to the running loader or to peripherals.
TEST(MemoryTest, DataNeverOverwritesTheLoaderOrPeripherals) {
  Session session = Session::booted({.spi_nor = true});
  // Bus, flash and working tree are set up first. Otherwise, commands could fail for lack of them,
  // before they look at the target address.
  session.run_ok("i2c dev 0");
  session.run_ok("sf probe");
  session.run_ok("fdt addr ${fdtcontroladdr}");
  for (std::string command :
       {"i2c read 50 0 1000 %", "sf read % 0 100000", "fuse readm 0 0 % 100", "random % 100000", "mtest % bf900000 0 1",
        "env export -t %", "fdt move ${fdtcontroladdr} % 8000", "crc32 90000000 10 %", "bootstage stash %"}) {
    // The percent sign marks the target. The first replacement is made in a copy, so that `place`
    // is still valid for the second, which changes `command` itself.
    size_t place = command.find('%');
    std::string output = session.run_command(std::string(command).replace(place, 1, "bf800000"));
    EXPECT_NE(output.find("There is no free memory at 0xbf800000\n"), std::string::npos) << command << output;
    // mtest takes an end address instead of a size, so a start at 0x42020000 would give a range up
    // to 0xbf900000.
    if (command.starts_with("mtest")) continue;
    output = session.run_command(command.replace(place, 1, "42020000"));
    EXPECT_NE(output.find("There is no memory at 0x42020000\n"), std::string::npos) << command << output;
  }
  // The working tree is the loader's own one here, so it has no free memory behind it to grow
  // into.
  EXPECT_NE(session.run_command("fdt resize 1000").find("There is no free memory at 0x"), std::string::npos);
  // Single accesses reach registers.
  EXPECT_EQ(session.run_command("itest *44240000 == 0 || echo differs"), "differs\n");
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
}

// Reserved regions and the frame buffer are there to be written to.
TEST(MemoryTest, DataMayBeWrittenToReservedRegions) {
  Session session{{.tree = board_tree_with("reserved-memory { a@98000000 { reg = <0 0x98000000 0 0x10000>; }; };")}};
  session.boot_to_prompt();
  // 0x200 bytes from 97ffff00 cross the start of the region at 98000000, and those from 9800ff00
  // cross its end at 98010000.
  for (const char *place : {"97ffff00", "98000000", "9800ff00", "bfa00000"})
    session.run_ok(std::string("random ") + place + " 200 1");
}

TEST(MemoryTest, UnpackingStopsBeforeTheLoader) {
  Session session = Session::booted();
  // A compressed file without an end: stored blocks of 65535 bytes, which would overwrite whatever follows.
  std::string packed("\x1f\x8b\x08\0\0\0\0\0\0\3", 10), block("\0\xff\xff\0\0", 5);
  // Forty blocks unpack to 2621400 bytes, but the target is 1 MiB before the loader. Sixteen
  // blocks fit, with 16 bytes to spare, so the seventeenth has to be stopped.
  for (int i = 0; i < 40; i++) packed += block + std::string(0xffff, '\0');
  session.write_memory(0x90000000, packed);
  std::string output = session.run_command("bdinfo");
  size_t at = output.rfind("]\t[0x");  // the last of the reserved regions
  // Without a match, at + 3 would wrap around to 2 and a wrong piece of the text would be parsed.
  ASSERT_NE(at, output.npos) << output;
  // Skips the bracket, the tab and the second bracket, and takes 0x with eight digits.
  uint64_t loader = std::stoull(output.substr(at + 3, 10), nullptr, 16);
  char place[20];
  std::snprintf(place, sizeof place, "%llx", (unsigned long long)(loader - (1 << 20)));
  // The explicit limit of 16 MiB is larger than the free space and must not replace it. -5 is
  // zlib's code for a full output buffer.
  for (std::string size : {"", " 1000000"})
    EXPECT_EQ(session.run_command("unzip 90000000 " + std::string(place) + size), "Error: inflate() returned -5\n")
        << "there is no more space";
}

}  // namespace

}  // namespace tarn
