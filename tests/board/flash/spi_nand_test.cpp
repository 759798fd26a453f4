// SPI NAND chips on the octal memory interface: chips of all makers, bad blocks, flipped bits and worn blocks.
#include "simboard/media/flash/spi_nand.h"

#include <algorithm>

#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::SpiNand;

constexpr uint64_t kSource = 0x90000000, kTarget = 0x98000000;

// The chip is connected after the boot. mtd() and erase() go through run_ok(), so they are for
// commands that must succeed; tests of failures call run_command() themselves. `block` is the size
// of an erase block in bytes.
struct SpiNandSession {
  explicit SpiNandSession(const char *chip_name)
      : chip(std::make_shared<SpiNand>(simboard::spi_nand_shape(chip_name))),
        session(Session::booted({.spi_nand = true})) {
    session.board().connect(chip);
    block = chip->shape().page * chip->shape().pages_per_block;
  }

  // The bytes are the same for each call. The top 8 bits of each number are used, because the low
  // bits of such a generator repeat after a few steps.
  Bytes fill_source(size_t length) {
    Bytes bytes(length);
    uint32_t random = 1;
    for (std::byte &byte : bytes) byte = std::byte((random = random * 1664525 + 1013904223) >> 24);
    session.write_memory(kSource, bytes);
    return bytes;
  }
  bool target_holds(std::span<const std::byte> bytes) {
    return std::ranges::equal(session.memory(kTarget, bytes.size()), bytes);
  }
  std::string mtd(const std::string &action, uint64_t memory, uint64_t offset, uint64_t length) {
    char text[100];
    snprintf(text, sizeof text, "mtd %s spi-nand0 %lx %lx %lx", action.c_str(), memory, offset, length);
    return session.run_ok(text);
  }
  std::string erase(uint64_t offset, uint64_t length, const char *suffix = "") {
    char text[100];
    snprintf(text, sizeof text, "mtd erase%s spi-nand0 %lx %lx", suffix, offset, length);
    return session.run_ok(text);
  }
  // A block is marked as bad in the first byte after the data of its first page. 0xff means that
  // it is good.
  std::byte marker(uint32_t number) {
    std::byte byte;
    chip->image().read(chip->page_offset(number, 0) + chip->shape().page, std::span(&byte, 1));
    return byte;
  }

  std::shared_ptr<SpiNand> chip;
  Session session;
  uint64_t block;
};

class SpiNandChips : public testing::TestWithParam<const char *> {};

}  // namespace

// Writes across the boundary of planes, and of dies where there are two.
TEST_P(SpiNandChips, KeepData) {
  SpiNandSession board{GetParam()};
  auto &shape = board.chip->shape();
  // The write starts one block before the middle of the chip and ends two pages after it. With two
  // dies, the middle is where the second one starts.
  uint64_t middle = board.block * shape.blocks * shape.dies / 2, start = middle - board.block;
  uint64_t length = board.block + 2 * shape.page;
  Bytes data = board.fill_source(length);
  board.erase(start, 2 * board.block);
  board.mtd("write", kSource, start, length);
  board.mtd("read", kTarget, start, length);
  EXPECT_TRUE(board.target_holds(data));
  char last[20];
  snprintf(last, sizeof last, "-0x%012lx :", board.block * shape.blocks * shape.dies);
  EXPECT_NE(board.session.run_ok("mtd list").find(last), std::string::npos) << last;

  // Looks for the second page after the middle at its physical place. A wrong plane or die in both
  // directions would cancel out in the read above.
  Bytes stored(shape.page);
  board.chip->image().read(board.chip->page_offset(uint32_t(middle / board.block), 1), stored);
  EXPECT_TRUE(std::ranges::equal(stored, std::span(data).subspan(board.block + shape.page, shape.page)));
}

INSTANTIATE_TEST_SUITE_P(, SpiNandChips,
                         testing::Values("GD5F1GQ4UExxG", "MX35LF2GE4AB", "MT29F4G01ADAGD", "MT29F8G01ADAFD",
                                         "TC58CVG0S3HRAIG", "TC58CVG2S0HRAIJ", "W25M02GV", "W25N512GV", "W25N01GV",
                                         "W25N02KV", "W25N04KV"));

TEST(SpiNandTest, BadBlocksAreSkippedAndNotErased) {
  SpiNandSession board{"W25N01GV"};
  board.chip->mark_factory_bad(1);
  // Block 1 is bad from the factory. Block 5 gets its mark here, at the byte that marker() reads.
  const std::byte mark{0};
  board.chip->image().write(board.chip->page_offset(5, 0) + board.chip->shape().page, std::span(&mark, 1));
  Bytes data = board.fill_source(2 * board.block);
  board.erase(0, 4 * board.block);
  EXPECT_NE(board.marker(1), std::byte(0xff));
  // Block 1 is skipped, so the two blocks of data go to blocks 0 and 2.
  board.mtd("write", kSource, 0, 2 * board.block);
  board.mtd("read", kTarget, 0, 2 * board.block);
  EXPECT_TRUE(board.target_holds(data));
  EXPECT_NE(board.marker(1), std::byte(0xff));
  Bytes page(board.chip->shape().page);
  board.chip->image().read(board.chip->page_offset(2, 0), page);
  EXPECT_TRUE(std::ranges::equal(page, std::span(data).subspan(board.block, page.size())));
  // A write that starts within a bad block starts at the same offset in the next block.
  board.mtd("write", kSource, 5 * board.block + page.size(), page.size());
  // Block 5 is bad, so its page 1 becomes page 1 of block 6.
  board.chip->image().read(board.chip->page_offset(6, 1), page);
  EXPECT_TRUE(std::ranges::equal(page, std::span(data).first(page.size())));

  EXPECT_EQ(board.session.run_ok("mtd bad spi-nand0"),
            "MTD device spi-nand0 bad blocks list:\n\t0x00020000\n\t0x000a0000\n");

  // ".dontskipbad" erases bad blocks, too.
  board.erase(5 * board.block, board.block);
  EXPECT_EQ(board.marker(5), mark);
  board.erase(5 * board.block, board.block, ".dontskipbad");
  EXPECT_EQ(board.marker(5), std::byte(0xff));
}

TEST(SpiNandTest, FlippedBits) {
  for (auto *name : {"MT29F4G01ABAFD", "W25N04KV"}) {
    SCOPED_TRACE(name);
    SpiNandSession board{name};
    uint32_t page = board.chip->shape().page;
    Bytes data = board.fill_source(2 * page);
    board.erase(0, board.block);
    board.mtd("write", kSource, 0, 2 * page);
    // 8 flipped bits must be corrected without an error. After the next call there are too many,
    // and `echo $?` prints 1 as the status of the read.
    board.chip->flip_bits(0, 0, 8);
    board.mtd("read", kTarget, 0, 2 * page);
    EXPECT_TRUE(board.target_holds(data));
    board.chip->flip_bits(0, 0, 9);
    std::string output = board.session.run_command("mtd read spi-nand0 98000000 0 1000; echo $?");
    EXPECT_NE(output.find("\n1\n"), std::string::npos) << output;
  }
}

// Often, nobody but the loader reads a kernel. It must be moved while its bits can still be corrected.
TEST(SpiNandTest, DataWithFlippedBitsIsMoved) {
  SpiNandSession board{"W25N04KV"};  // corrects 8 bits
  const Bytes data = board.fill_source(board.chip->shape().page);
  board.session.run_ok("ubi part UBI; ubi create kernel 800; ubi write 90000000 kernel 800");
  // Finds the block with the data of the volume. UBI keeps its two headers in pages 0 and 1 here,
  // so the data begins in page 2. The search starts at block 1 and ends only on a match, so the
  // data must be stored somewhere.
  auto holder = [&] {
    Bytes page(data.size());
    uint32_t block = 0;
    while (page != data) board.chip->image().read(board.chip->page_offset(++block, 2), page);
    return block;
  };
  const uint32_t first = holder();
  // With 6 of 8 correctable bits flipped, the data can still be read but is near the limit, so UBI
  // has to copy it to another block.
  board.chip->flip_bits(first, 2, 6);
  board.session.run_ok("ubi read 98000000 kernel 800");
  EXPECT_TRUE(board.target_holds(data));
  EXPECT_NE(holder(), first);
}

TEST(SpiNandTest, WritingToAWornBlockIsAnError) {
  SpiNandSession board{"W25N01GV"};
  board.fill_source(board.block);
  board.erase(0, 2 * board.block);
  // The block wears out after it was erased, so the erase succeeds and the error comes from the
  // write.
  board.chip->wear_out(0);
  std::string output = board.session.run_command("mtd write spi-nand0 90000000 0 800; echo $?");
  EXPECT_NE(output.find("\n1\n"), std::string::npos) << output;
}

TEST(SpiNandTest, StoredCommandsMaySelectARawNandFirst) {
  SpiNandSession board{"W25N01GV"};
  // The session asks for SPI NAND only, but the first command must succeed nevertheless, or `&&`
  // would skip the second.
  board.session.run_ok("nand device 0 && ubi part UBI");
}

// The chip is busy nearly all of the time, and the driver shouldn't poll it continuously.
TEST(SpiNandTest, TheScanForBadBlocksIsFast) {
  SpiNandSession board{"W25N01GV"};
  uint64_t before = board.session.board().clock.state.instructions;
  board.session.run_ok("mtd bad spi-nand0");
  // The limit is 6000 instructions per block, or about 6 million for 1024 blocks.
  EXPECT_LT(board.session.board().clock.state.instructions - before, 6'000 * board.chip->shape().blocks);
}

// Neither a reset of the board nor the chip's own reset command selects the first die again.
TEST(SpiNandTest, TheFirstDieIsSelectedAfterUseAndAtStartUp) {
  SpiNandSession board{"W25M02GV"};
  Bytes data = board.fill_source(board.block);
  board.mtd("write", kSource, 0, board.block);
  // `blocks` counts the blocks of one die, so this is the first address of the second die.
  const uint64_t second = uint64_t(board.chip->shape().blocks) * board.block;
  board.mtd("read", kTarget, second, board.block);
  EXPECT_EQ(board.chip->selected_die(), 0u) << "the boot ROM reads the first die";

  board.chip->selected_die() = 1;  // left by a system that was reset
  // If the second die stayed selected, the read below would not return the data, which is in the
  // first one.
  board.session.restart();
  board.session.boot_to_prompt();
  board.mtd("read", kTarget, 0, board.block);
  EXPECT_TRUE(board.target_holds(data));
}

// The driver finds a sampling point if the wires allow it. Otherwise it uses a lower frequency, which works without
// one.
TEST(SpiNandTest, DelaysAreCalibrated) {
  // The first range of delays has a point to sample at and the second doesn't, so the message is
  // expected only there. The data must be right in both cases.
  for (auto [eye, message] : {std::pair{simboard::OctalInterface::Eye{28, 30}, false}, {{40, 41}, true}}) {
    SpiNandSession board{"W25N01GV"};
    // This comes before the first access to the chip: the driver reports the result of its
    // calibration during the erase.
    board.session.board().octal2.eyes.receive = board.session.board().octal2.eyes.receive_late = eye;
    Bytes data = board.fill_source(board.block);
    std::string output = board.erase(0, board.block);
    EXPECT_EQ(output.find("Set flash frequency to a safe value (50000000 Hz)") != std::string::npos, message) << output;
    board.mtd("write", kSource, 0, board.block);
    board.mtd("read", kTarget, 0, board.block);
    EXPECT_TRUE(board.target_holds(data));
  }
}

}  // namespace tarn
