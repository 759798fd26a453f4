// DRAM below the loader is shared with the secure firmware. All of it is usable, except for the firmware's own part.
#include "tests/board/session.h"

namespace tarn {

namespace {

// Boots a simulated board and types commands at its console to find out which addresses from
// 0x80000000 up can be used. Tests start with Session::booted() or, if they need their own device
// tree, build a Session and call boot_to_prompt() before the first command. Data is put into
// memory and read back through the session, and refusals are recognised by the printed messages.
// With the board's own tree, the low range ends at 0x82000000, so several tests use the last bytes
// before that address and the first one behind it.
constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kKernel = 0x90000000, kTree = 0x95800000, kRamdisk = 0x96000000;

// The seed is fixed, so equal sizes give equal bytes. The product wraps at 32 bits, and the top
// byte is used because the low bits of such a generator repeat after a few steps.
Bytes pattern(size_t size) {
  Bytes bytes(size);
  uint32_t random = 1;
  for (std::byte &byte : bytes) byte = std::byte((random = random * 1664525 + 1013904223) >> 24);
  return bytes;
}

// An arm64 kernel that must run at the start of memory.
Bytes kernel(uint64_t size) {
  Bytes image = pattern(size);
  // The 64-byte header of an arm64 image: two no-op instructions, text offset, image size, zero
  // flags and, at byte 56, the magic number. Zero flags ask for a place at the start of memory,
  // here 0x80000000 + 0x80000 = 0x80080000.
  uint64_t header[8] = {0xd503201fd503201f, 0x80000, size, 0, 0, 0, 0, 0x644d5241};
  memcpy(image.data(), header, sizeof header);
  return image;
}

// S-Record with a 32-bit address and one byte.
std::string record(uint32_t address, uint8_t value) {
  // The count 06 covers four address bytes, the value and the checksum, which is the inverted low
  // byte of the sum. For 0x81ffffff and 0x5a, the sum is 0x3de and the checksum 0x21.
  unsigned sum = 6 + value;
  for (int shift = 0; shift < 32; shift += 8) sum += address >> shift & 0xff;
  char text[32];
  snprintf(text, sizeof text, "S306%08X%02X%02X\r", address, value, ~sum & 0xff);
  return text;
}

TEST(LowMemory, KernelAndRamdiskMoveThere) {
  Session session = Session::booted();
  Bytes image = kernel(2 * kMiB), ramdisk = pattern(20 * kMiB);
  session.write_memory(kKernel, image);
  session.write_memory(kRamdisk, ramdisk);
  session.write_memory(kTree, session.board().options().tree);
  session.run_command("setenv initrd_high 84800000");  // the memory just below that is reserved
  session.board().cpu.stop_at_handover(true);
  // The ramdisk goes as high as it fits below the reserved part: 0x82000000 - 0x1400000 =
  // 0x80c00000.
  session.type("booti 90000000 96000000:1400000 95800000\r");
  ASSERT_EQ(session.run_to_end(), Session::End::kHandover) << session.transcript();
  EXPECT_EQ(session.board().cpu.pc(), 0x80080000u);
  EXPECT_TRUE(std::ranges::equal(session.memory(0x80080000, image.size()), image));
  EXPECT_TRUE(std::ranges::equal(session.memory(0x80c00000, ramdisk.size()), ramdisk)) << session.transcript();
}

TEST(LowMemory, CommandsReachIt) {
  // Counts are hexadecimal and in items: 80000 words from 81f00000 are 2 MiB and pass 0x82000000,
  // and five words from bffffff0 would end at 0xc0000004. The messages name the first address that
  // can't be used. If `output` is null, just the end of the text is checked.
  const struct {
    const char *command, *output;
  } cases[] = {
      {"mw.l 80000000 d65f03c0; md.l 80000000 1", "80000000: d65f03c0                             .._.\n"},
      {"go 80200000; echo ran", nullptr},
      {"cp.b 80000000 80400000 300000; cmp.b 80000000 80400000 300000", "Total of 3145728 byte(s) were the same\n"},
      {"itest.l *80800000 == *80a00000 && echo equal", "equal\n"},
      {"itest.s *80c00000 == '' && echo equal", "equal\n"},
      {"setexpr.l x *81000000; echo $x", "0\n"},
      {"setexpr.s x *81200000 + *81400000; echo $x", "\n"},
      {"md 82000000 1; echo $?", "There is no memory at 0x82000000\n1\n"},
      {"mw 81f00000 0 80000; echo $?", "There is no memory at 0x82000000\n1\n"},
      {"cmp bffffff0 90000000 5; echo $?", "There is no memory at 0xc0000000\n1\n"},
      {"itest *82000000 == 0; echo $?", "There is no memory at 0x82000000\n1\n"},
  };
  Session session = Session::booted();
  // mov x0, #0 and ret: go gets 0 back and prints it as rc.
  const uint32_t returns[] = {0xd2800000, 0xd65f03c0};
  session.write_memory(0x80200000, std::as_bytes(std::span(returns)));
  for (auto &[command, output] : cases) {
    std::string printed = session.run_command(command);
    if (output) EXPECT_EQ(printed, output) << command;
    else EXPECT_TRUE(printed.ends_with("rc = 0x0\nran\n")) << printed;
  }
  session.type("mm 81600000\r1234\rq\r");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.word(0x81600000), 0x1234u);
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
}

TEST(LowMemory, DataLeftByEarlierStagesCanBeUsed) {
  Session session = Session::booted();
  constexpr uint64_t kBorder = 0x88000000;
  // The tree's 40-byte header fits into the 64 bytes below the border, and the tree continues
  // behind it.
  session.write_memory(kBorder - 64, session.board().options().tree);
  EXPECT_NE(session.run_ok("fdt addr 87ffffc0; fdt print / compatible").find("compatible = "), std::string::npos);
}

// Regions with "no-map" must not be mapped at any address, because the processor may access all mapped memory
// speculatively.
TEST(LowMemory, NoMapRegionsAreNeverMapped) {
  Session session{{.tree = board_tree_with(R"(reserved-memory {
    a@87fff000 { reg = <0 0x87fff000 0 0x2000>; no-map; };
    b@a0000000 { reg = <0 0xa0000000 0 0x40000000>; no-map; }; };)")}};
  session.boot_to_prompt();
  // These are the first and last words of both regions, as far as they are in memory. The words
  // used in the next loop are directly outside.
  for (const char *address : {"87fff000", "88000ffc", "a0000000", "bffffffc"})
    EXPECT_EQ(session.run_command(std::string("md ") + address + " 1"),
              std::string("There is no memory at 0x") + address + "\n");
  for (const char *address : {"87ffeffc", "88001000", "9ffffffc"})
    session.run_ok(std::string("mw ") + address + " 1; md " + address + " 1");
}

// The board must start even if reserved regions overlap, or leave no suitable memory for the loader.
TEST(LowMemory, UnusualReservedRegionsDontStopTheBoard) {
  // There is no comma after the first string, so it forms one case with the second: regions that
  // overlap at 0xb4000000..0xb8000000.
  for (const char *regions : {"a@b0000000 { reg = <0 0xb0000000 0 0x8000000>; };"
                              "b@b4000000 { reg = <0 0xb4000000 0 0xc000000>; no-map; };",
                              "a@8a000000 { reg = <0 0x8a000000 0 0x36000000>; no-map; };",
                              "a@89800000 { reg = <0 0x89800000 0 0x8000000>; no-map; };"}) {
    SCOPED_TRACE(regions);
    Session session{{.tree = board_tree_with(std::string("reserved-memory { ") + regions + " };")}};
    session.boot_to_prompt();
    EXPECT_EQ(session.run_command("echo alive"), "alive\n");
  }
}

TEST(LowMemory, DownloadsArriveThere) {
  Session session = Session::booted();
  session.run_command("dcache off");
  session.type("loads\r");
  session.expect("Ready for S-Record download ...");
  // The S7 record ends the download. Its checksum is the inverse of 5 + 0x80 + 0x10 = 0x95.
  session.type(record(0x81ffffff, 0x5a) +
               "S70580100000"
               "6A\r");
  session.expect(Session::kPrompt);
  session.run_command("dcache on");
  EXPECT_EQ(session.run_command("md.b 81ffffff 1").substr(0, 12), "81ffffff: 5a");

  session.type("loads\r");
  session.expect("Ready for S-Record download ...");
  session.type(record(0x82000000, 0x5a));
  session.expect("Cannot overwrite reserved area (82000000..82000001)");
}

// The sender is told to stop, and the prompt returns.
TEST(LowMemory, BinaryDownloadsStopBeforeTheFirmware) {
  Session session = Session::booted();
  session.type("loadx 81fffff0\r");
  session.expect("bps...\r\nC");
  // The 130 zeros are 128 data bytes and a two-byte CRC. 0x81fffff0 + 128 gives the end 0x82000070
  // in the message.
  session.type(std::string("\x01\x01\xfe", 3) + std::string(130, '\0') + '\x04');  // the checksum of zeros is 0
  session.expect("\x18\x18\x18\x18");
  session.expect("Cannot overwrite reserved area (81fffff0..82000070)");
  session.expect("## Binary (xmodem) download aborted");
  session.expect(Session::kPrompt);

  session.type("loadb 81ffffff\r");
  session.expect("bps...\r\n");
  // A Kermit data packet: % means length 37 - 32 = 5, the blank is number 0, and xx is the data,
  // of which the second byte would be at 0x82000000. The characters before Z add up to 377; 377 +
  // (377 >> 6 & 3) = 378 has the low six bits 58, and 58 + 32 is Z.
  session.type("\x01% DxxZ\r");
  // The E is the type of the Kermit error packet that carries the message.
  session.expect("ECannot overwrite reserved area");
  session.expect("## Binary (kermit) download aborted");
  session.expect(Session::kPrompt);
}

}  // namespace

}  // namespace tarn
