// The serial NAND chip, used directly as its data sheet describes.
#include "simboard/media/flash/spi_nand.h"

#include <initializer_list>

#include <gtest/gtest.h>

namespace tarn::simboard {

namespace {

using Data = std::vector<std::byte>;

// Takes ints because they don't convert to std::byte by themselves. Only the low 8 bits of each
// are kept.
Data bytes(std::initializer_list<int> values) {
  Data data;
  for (int value : values) data.push_back(std::byte(value));
  return data;
}

// Speaks to the chip in whole commands. After power-on all blocks are protected, so a test that
// programs pages has to call set_up() or send its commands first.
struct SpiNandTest : testing::Test {
  SpiNand chip{spi_nand_shape("W25N01GV")};
  SpiWires wires{.frequency = 50'000'000};

  // One command lasts from select to deselect: first everything is sent, then `wanted` bytes are
  // read. Time moves on a little between commands.
  Data command(const Data &out, size_t wanted = 0) {
    Data in(wanted);
    chip.select(wires);
    chip.transfer(wires, out, {});
    chip.transfer(wires, {}, in);
    chip.deselect(wires);
    wires.now += 10;
    return in;
  }
  int feature(int number) { return int(command(bytes({0x0f, number}), 1)[0]); }
  int wait() {
    // Bit 0 means busy. Time has to be advanced in the loop, or the chip would never finish.
    int status;
    while ((status = feature(0xc0)) & 1) wires.now += kMicrosecond;
    return status;
  }
  void set_up() {
    // 0x10 turns on ECC and 0x08 selects reading from the page buffer. The next command removes
    // the protection of the blocks.
    command(bytes({0x1f, 0xb0, 0x18}));
    command(bytes({0x1f, 0xa0, 0}));
  }
  // Write enable, loading the buffer and programming are three separate commands. Bit 3 of the
  // returned status tells of a failure.
  int program(int row, const Data &data, int column = 0) {
    command(bytes({0x06}));
    Data load = bytes({0x02, column >> 8, column & 0xff});
    load.insert(load.end(), data.begin(), data.end());
    command(load);
    command(bytes({0x10, 0, row >> 8, row & 0xff}));
    return wait();
  }
  // The page is first fetched into the chip's buffer, and the second command reads from there,
  // with a dummy byte after the column. `status` receives the two ECC bits: 0 for no errors, 1 for
  // corrected ones, 2 for data that can't be corrected.
  Data read(int row, int column, size_t size, int *status = nullptr) {
    command(bytes({0x13, 0, row >> 8, row & 0xff}));
    int seen = wait();
    if (status) *status = seen >> 4 & 3;
    return command(bytes({0x03, column >> 8, column & 0xff, 0}), size);
  }
};

TEST_F(SpiNandTest, ProtectedAndOutOfOrderPagesAreNotProgrammed) {
  // The first byte is a dummy; the ID follows it.
  EXPECT_EQ(command(bytes({0x9f}), 3), bytes({0xff, 0xef, 0xaa}));
  command(bytes({0x1f, 0xb0, 0x18}));
  EXPECT_TRUE(program(0, bytes({1})) & 8) << "all blocks are protected after power-on";
  command(bytes({0x1f, 0xa0, 0}));
  EXPECT_FALSE(program(0, bytes({0x5a, 0xa5})) & 8);
  EXPECT_EQ(read(0, 1, 2), bytes({0xa5, 0xff}));
  EXPECT_FALSE(program(2, bytes({3})) & 8);
  EXPECT_TRUE(program(1, bytes({3})) & 8) << "page 2 was programmed already";
  // The chip ignores an erase command without 0x06 before it.
  command(bytes({0xd8, 0, 0, 0}));
  wait();
  EXPECT_EQ(read(0, 0, 1), bytes({0x5a})) << "erased without write enable";
  command(bytes({0x06}));
  command(bytes({0xd8, 0, 0, 0}));
  EXPECT_TRUE(feature(0xc0) & 1);
  // While it is erasing, the chip doesn't answer with its ID.
  EXPECT_EQ(command(bytes({0x9f}), 1), bytes({0xff})) << "busy";
  wait();
  EXPECT_EQ(read(0, 0, 1), bytes({0xff}));
}

TEST_F(SpiNandTest, CorrectsASingleFlippedBit) {
  set_up();
  program(0, Data(2048, std::byte(0x11)));
  int status;
  EXPECT_EQ(read(0, 0, 2048, &status), Data(2048, std::byte(0x11)));
  EXPECT_EQ(status, 0);
  chip.flip_bits(0, 0, 1);
  EXPECT_EQ(read(0, 0, 2048, &status), Data(2048, std::byte(0x11)));
  EXPECT_EQ(status, 1);
  chip.flip_bits(0, 0, 2);
  EXPECT_NE(read(0, 0, 2048, &status), Data(2048, std::byte(0x11)));
  EXPECT_EQ(status, 2);
  // Data that was programmed without ECC can't be read with ECC.
  command(bytes({0x1f, 0xb0, 0x08}));
  // Row 64 is in block 1, which hasn't been used yet.
  program(64, bytes({1, 2, 3}));
  set_up();
  read(64, 0, 1, &status);
  EXPECT_EQ(status, 2);
  chip.mark_factory_bad(3);
  // A bad block is marked by a zero in the first spare byte, at column 2048, of its first page.
  EXPECT_EQ(read(3 * 64, 2048, 1), bytes({0}));
}

}  // namespace

}  // namespace tarn::simboard
