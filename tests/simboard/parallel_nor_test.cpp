// The two kinds of parallel NOR flash, used directly as their data sheets describe.
#include "simboard/media/flash/parallel_nor.h"

#include <gtest/gtest.h>

namespace tarn::simboard {

namespace {

struct Bench {
  Clock clock;
  PowerSupply power;
  ParallelNor flash;
  Bench(const ParallelNorKind &kind, unsigned chips)
      : flash(0x70000000, kind, Image(kind.size() * chips, std::byte(0xff)), clock, power) {}
  // `word` is an offset in units of the port's whole width.
  unsigned width = unsigned(flash.size / 16 >> 20) > 1 ? 4 : 2;
  void write(uint32_t word, uint32_t value) { flash.write(word * width, width, value); }
  uint32_t read(uint32_t word) { return flash.read(word * width, width); }
  void settle() { clock.state.skipped += kSecond; }
};

}  // namespace

TEST(ParallelNorTest, StatusRegisterCommandsOnTwoChips) {
  Bench bench(ParallelNorKind::kStatusRegister16M, 2);
  bench.write(0x55, 0x00980098);
  EXPECT_EQ(bench.read(0x10), 0x00510051u);
  bench.write(0, 0x00400040);
  bench.write(0x100, 0x12345678);
  EXPECT_EQ(bench.read(0), 0u) << "busy";
  bench.settle();
  EXPECT_EQ(bench.read(0), 0x00800080u);
  bench.write(0, 0x00ff00ff);
  EXPECT_EQ(bench.read(0x100), 0x12345678u);
  // Only the second chip fails, and keeps the data in its half of the block.
  bench.flash.faults(1).erase_fails = true;
  bench.write(0, 0x00200020);
  bench.write(0, 0x00d000d0);
  bench.settle();
  EXPECT_EQ(bench.read(0), 0x00a00080u);
  bench.write(0, 0x00ff00ff);
  EXPECT_EQ(bench.read(0x100), 0x1234ffffu);
}

TEST(ParallelNorTest, ToggleBitCommands) {
  Bench bench(ParallelNorKind::kToggleBits32M, 1);
  bench.width = 2;
  auto unlock = [&](uint32_t command) {
    bench.write(0x555, 0xaa);
    bench.write(0x2aa, 0x55);
    bench.write(0x555, command);
  };
  unlock(0x90);
  EXPECT_EQ(bench.read(1), 0x227eu);
  bench.write(0, 0xf0);
  // Programs through the chip's write buffer.
  bench.write(0x555, 0xaa);
  bench.write(0x2aa, 0x55);
  bench.write(0x10000, 0x25);
  bench.write(0x10000, 1);
  bench.write(0x10002, 0x1111);
  bench.write(0x10003, 0x2222);
  bench.write(0x10000, 0x29);
  EXPECT_NE(bench.read(0x10003), bench.read(0x10003)) << "busy";
  bench.settle();
  EXPECT_EQ(bench.read(0x10003), 0x2222u);
  unlock(0xa0);
  bench.write(0x10003, 0xffff);
  bench.settle();
  EXPECT_NE(bench.read(0x10003), bench.read(0x10003)) << "programming cannot set bits";
  bench.write(0, 0xf0);
  unlock(0x80);
  bench.write(0x555, 0xaa);
  bench.write(0x2aa, 0x55);
  bench.write(0x10000, 0x30);
  bench.settle();
  EXPECT_EQ(bench.read(0x10003), 0xffffu);
}

}  // namespace tarn::simboard
