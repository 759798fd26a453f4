// The "sf" command: it changes only the requested part of a serial NOR flash.
#include <algorithm>
#include <cstring>

#include "../session.h"
#include "simboard/media/flash/spi_nor.h"

namespace tarn {
namespace {

using simboard::Image;
using simboard::SpiNor;

constexpr uint64_t kSize = 16 << 20, kSector = 64 << 10, kMemory = 0x90000000;

// The seed is fixed, so a shorter result equals the start of a longer one: `data` is the same as
// the first 192 KiB of `content`. Writing `data` to the offset that it has there would prove
// nothing. If the size isn't a multiple of 8, the last bytes stay zero.
Bytes random_bytes(size_t size) {
  Bytes bytes(size);
  uint64_t random = 1;
  for (size_t at = 0; at + 8 <= size; at += 8) {
    random = random * 6364136223846793005 + 1442695040888963407;
    memcpy(&bytes[at], &random, 8);
  }
  return bytes;
}

// `content` is the expected state of the chip. It is put straight into the image, without a
// command. The chip is connected after the boot, so it must be probed before use.
struct SerialFlash : testing::Test {
  SerialFlash() {
    chip->image().write(0, content);
    session.board().spi.connect(0, chip);
    EXPECT_EQ(session.run_ok("sf probe"),
              "SF: Detected w25q128jv with page size 256 Bytes, erase size 64 KiB, total 16 MiB\n");
    EXPECT_EQ(chip->status_writes(), 0u) << "boards probe it at each start";
    session.write_memory(kMemory, data);
  }
  // Checks the whole flash memory after a part of it was changed.
  void expect_changed(uint64_t offset, std::span<const std::byte> part) {
    // The expectation is updated before the comparison, so changes add up over several calls. With
    // an empty part, this just compares.
    std::ranges::copy(part, content.begin() + ptrdiff_t(offset));
    Bytes now(kSize);
    chip->image().read(0, now);
    if (memcmp(now.data(), content.data(), kSize))
      ADD_FAILURE() << "the first difference is at " << std::ranges::mismatch(now, content).in1 - now.begin();
  }

  Session session = Session::booted({.spi_nor = true});
  std::shared_ptr<SpiNor> chip = std::make_shared<SpiNor>(Image(kSize, std::byte(0xff)));
  Bytes content = random_bytes(kSize), data = random_bytes(3 * kSector);
};

TEST_F(SerialFlash, ReadingMovesWholeWords) {
  // The size isn't a multiple of what one transfer can carry, and the address is only aligned to 4 bytes.
  uint64_t before = session.board().clock.state.instructions;
  // This reads 16 MiB. Fewer instructions than bytes means that no loop can have handled single
  // bytes.
  session.run_ok("sf read 90000004 0 1000000");
  EXPECT_LT(session.board().clock.state.instructions - before, kSize);
  EXPECT_EQ(memcmp(session.memory(kMemory + 4, kSize).data(), content.data(), kSize), 0);
  session.run_ok("sf read 92000001 12345 1f");
  EXPECT_TRUE(std::ranges::equal(session.memory(0x92000001, 0x1f), std::span(content).subspan(0x12345, 0x1f)));
}

TEST_F(SerialFlash, CommandsChangeOnlyTheGivenRange) {
  // `boot` ends at 0x10000, `env` at 0x30000, and `rest` takes what remains.
  session.run_ok("setenv mtdids nor1=nor1; setenv mtdparts nor1:64k(boot),128k(env),-(rest)");
  const Bytes erased(2 * kSector, std::byte(0xff));
  // The plus sign rounds the length up to whole sectors: 0x10001 becomes 0x20000, which is 131072.
  EXPECT_EQ(session.run_ok("sf erase env +10001"), "SF: 131072 bytes @ 0x10000 Erased: OK\n");
  expect_changed(kSector, erased);
  session.run_ok("sf write 90000001 env 1234");
  expect_changed(kSector, std::span(data).subspan(1, 0x1234));
  // Update a part of a sector, then again with the same data.
  EXPECT_NE(session.run_ok("sf update 90000123 4fff0 10").find("16 bytes written, 0 bytes skipped in "),
            std::string::npos);
  // These are the last 16 bytes of the sector at 0x40000. The sector must be erased for them, so
  // its other bytes have to be written back.
  expect_changed(0x4fff0, std::span(data).subspan(0x123, 0x10));
  EXPECT_NE(session.run_ok("sf update 90000123 4fff0 10").find("0 bytes written, 16 bytes skipped in "),
            std::string::npos);

  // `env` has 0x20000 bytes, so 0x20001 is one too many. In the second case, offset and length add
  // up to 2^64, which wraps to 0, so a check of the plain sum would accept it. 0xff0000 + 0x20000
  // is 0x1010000, beyond the end. Error -22 is EINVAL: one byte isn't a whole sector.
  static constexpr struct {
    const char *command, *output;
  } kRefused[] = {
      {"sf erase env 30000", "Size exceeds partition or device limit\n"},
      {"sf erase 10000 ffffffffffff0000", "ERROR: attempting erase past flash size (0x1000000)\n"},
      {"sf erase ff0000 20000", "ERROR: attempting erase past flash size (0x1000000)\n"},
      {"sf erase 10000 1", "SF: 1 bytes @ 0x10000 Erased: ERROR -22\n"},
      {"sf write 90000000 env 20001", "Size exceeds partition or device limit\n"},
      {"sf read 10 0 10", "device 0 offset 0x0, size 0x10\nThere is no memory at 0x10\n"},
  };
  for (auto &[command, output] : kRefused) EXPECT_EQ(session.run_command(command), output) << command;
  session.run_ok("sf protect lock 800000 800000");
  // Just the second of the two bytes is locked, but the command must be refused as a whole. Error
  // -30, below, is EROFS.
  EXPECT_EQ(session.run_command("sf write 90000000 7fffff 2"),
            "device 0 offset 0x7fffff, size 0x2\nERROR: flash area is locked\n");
  EXPECT_NE(session.run_command("mtd write nor1 90000000 7fffff 2").find("failed with error -30\n"), std::string::npos);
  EXPECT_NE(session.run_command("mtd erase nor1 800000 10000").find("failed with error -30\n"), std::string::npos);
  expect_changed(0, {});
}

TEST_F(SerialFlash, PrintsNothingAfterStartingTheKernel) {
  constexpr uint32_t kStayHere = 0x14000000;
  // This is the header of an arm64 kernel image that starts with a jump to itself. Such a kernel
  // prints nothing, so later output would come from the loader.
  uint64_t kernel[8] = {kStayHere, 0, 0x1000, 0xa, 0, 0, 0, 0x644d5241};
  session.write_memory(kMemory, std::as_bytes(std::span(kernel)));
  session.run_ok("setenv mtdids nor1=nor1; setenv mtdparts nor1:4m(ubi),-(rest)");
  // UBI is still attached when the kernel starts, so it has to be shut down without a message. The
  // random content is erased first, because UBI would not take it for its own.
  session.run_ok("sf erase ubi 400000; ubi part ubi; ubi create volume 10000");
  session.type("booti 90000000 - $fdtcontroladdr\r");
  session.expect("\nStarting kernel ...\r\n\r\n");
  size_t printed = session.transcript().size();
  session.run_for(kSecond);
  EXPECT_EQ(session.transcript().substr(printed), "");
}

TEST_F(SerialFlash, AFaultyChipIsReported) {
  chip->faults().stays_busy = true;
  EXPECT_NE(session.run_command("sf erase 10000 10000", 100 * kSecond).find("flash operation timed out\n"),
            std::string::npos);
  EXPECT_EQ(session.resets(), 0u) << "the watchdog must be serviced meanwhile";
  EXPECT_NE(session.run_command("sf read 90000000 0 100").find("Read: ERROR -5\n"), std::string::npos)
      << "a chip that doesn't answer must not be taken for an erased one";
  chip->set_powered(false);
  chip->faults() = {.silent = true};
  EXPECT_NE(session.run_command("sf probe").find("unrecognized JEDEC id bytes: ff, ff, ff\n"), std::string::npos);
  // After a failed probe, the earlier chip must not stay selected.
  EXPECT_EQ(session.run_command("sf read 90000000 0 1"), "No SPI flash selected. Please run `sf probe'\n");
  chip->faults() = {};
  session.run_ok("sf probe");
  session.board().spi.lose_frame();
  EXPECT_NE(session.run_command("sf read 90000000 0 100").find("Overrun: RX data lost\n"), std::string::npos);
  // The lost frame must cost one command only: the next one works without another probe.
  session.run_ok("sf read 90000000 0 100");
  EXPECT_TRUE(std::ranges::equal(session.memory(kMemory, 0x100), std::span(content).first(0x100)));
}

// In this test, the SPI controller transfers at most 1023 bytes at a time. Its clock can't be divided to every speed;
// chips that allow more than its fastest one get that. Like most device trees, this one marks the chip select as
// active-low.
TEST(SpiController, SplitsLongTransfersAndChecksTheSpeed) {
  constexpr char kActiveLow[] =
      "soc@0 { bus@42080000 { spi@40230000 { cs-gpios = <&{/soc@0/pinctrl@44240000/gpio@442c0000} 4 1>; }; }; };";
  Session session = Session::booted({.tree = board_tree_with(kActiveLow), .spi_nor = true});
  const Bytes content = random_bytes(kSize);
  auto chip = std::make_shared<SpiNor>(Image(kSize, std::byte(0xff)));
  chip->image().write(0, content);
  session.board().spi.connect(0, chip);
  session.board().spi.set_short_counter(true);
  session.run_ok("sf probe");
  // With 1023 bytes at a time, 0x3007 = 12295 bytes need 12 full transfers and one of 19. The
  // second address isn't aligned to a word.
  for (uint64_t address : {0x90000000, 0x90000003}) {
    char command[40];
    snprintf(command, sizeof command, "sf read %lx 11 3007", address);
    session.run_ok(command);
    EXPECT_TRUE(std::ranges::equal(session.memory(address, 0x3007), std::span(content).subspan(0x11, 0x3007)));
  }
  EXPECT_NE(session.run_command("sspi 0:0@300000 16 9f00").find("Cannot set speed (err=-22)\n"), std::string::npos);
  // The first byte comes in while the command 9f goes out, so it isn't part of the ID.
  EXPECT_EQ(session.run_ok("sspi 0:0@400000000 24 9f0000"), "FF\nEF\n70\n");
  EXPECT_EQ(session.run_ok("sspi 0:5 8 9f"), "FF\n") << "there is no chip";
  session.run_ok("sf read 90000000 0 10");
  session.board().spi.set_short_counter(false);  // other tests use the same board
}

}  // namespace
}  // namespace tarn
