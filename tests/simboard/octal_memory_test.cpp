// The octal memory interfaces with their chips, used directly as the data sheets describe.
#include "simboard/soc/memory/octal_memory.h"

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn::simboard {

namespace {

// Talks to a HyperFlash chip on the first octal interface and a SPI NAND chip on the second. Tests
// set up an interface's registers, then send commands and read answers through its data register,
// or load straight from the memory window. set_mode() switches between these ways and has to come
// before each change of direction.
struct OctalMemoryTest : testing::Test {
  OctalMemoryTest() {
    board.start(Reset::kPowerOn);
    board.syscfg.write(Syscfg::kOctalMapping, 4, 2);
  }
  static BoardOptions options() {
    BoardOptions options;
    options.image.resize(64);
    options.tree = read_file(BUILD_DIRECTORY "/vexor-board.dtb");
    options.hyperflash = options.spi_nand = true;
    return options;
  }
  void set_mode(uint32_t mode, uint32_t further = 0) {
    // Bit 1 aborts the access under way, so that the mode doesn't change in the middle of it.
    port->write(0, 4, port->read(0, 4) | 2);
    port->write(0, 4, 1 | mode << 28 | further);
  }

  Board board{options()};
  OctalInterface *port = &board.octal1;
};

struct HyperbusTest : OctalMemoryTest {
  HyperbusTest() {
    port->write(0x08, 4, 27 << 16 | 4 << 24);
    port->write(0x0c, 4, 1);  // 100 MHz
    port->write(0x40, 4, 1);
    port->write(0x100, 4, 0x2c003c00);
    port->write(0x108, 4, 1 << 28);
    port->write(0x200, 4, 10 << 8 | 2);
    board.syscfg.write(0x1000, 4, 1 | 10 << 1);
  }
  void send(uint32_t address, uint32_t word) {
    set_mode(0);
    port->write(0x48, 4, address);
    port->write(0x50, 2, word);
    // Bit 1 says that the transfer is complete; bits 0 and 5, error and busy, must be clear.
    EXPECT_EQ(port->read(0x20, 4) & 0x23, 2u);
    port->write(0x24, 4, 3);
  }
  uint32_t ask(uint32_t address) {
    set_mode(1);
    port->write(0x48, 4, address);
    EXPECT_TRUE(port->read(0x20, 4) & 4);
    return port->read(0x50, 2);
  }
  uint32_t load(uint32_t address) {
    set_mode(3);
    return board.octal_window.read(address, 4);
  }
  void unlock() {
    // The addresses count bytes while the chip counts 16-bit words: 0xaaa is its word 0x555, and
    // 0x554 its word 0x2aa.
    send(0xaaa, 0xaa);
    send(0x554, 0x55);
  }
};

TEST_F(HyperbusTest, DescribesItselfAndTakesCommands) {
  send(0xaaa, 0x98);
  // In memory order, these bytes spell "SFDP".
  EXPECT_EQ(load(0), 0x50444653u);
  EXPECT_EQ(load(0x1000), 0x006a0034u);
  send(0, 0xf0);
  EXPECT_EQ(load(0), ~0u);

  unlock();
  send(0xaaa, 0xa0);
  send(0x40000, 0x1234);
  send(0xaaa, 0x70);
  EXPECT_EQ(ask(0), 0u) << "busy";
  board.clock.state.skipped += kSecond;
  // The status has to be asked for again before each read of it.
  send(0xaaa, 0x70);
  EXPECT_EQ(ask(0), 0x80u);
  // Only one 16-bit word was programmed, so the upper half is still erased.
  EXPECT_EQ(load(0x40000), 0xffff1234u);

  // With an unsuitable sampling delay, the data is wrong.
  board.syscfg.write(0x1000, 4, 1 | 20 << 1);
  EXPECT_NE(load(0x40000), 0xffff1234u);
}

TEST_F(OctalMemoryTest, ASpiChipAnswersCommandsAndLoads) {
  port = &board.octal2;
  port->write(0x08, 4, 31 << 16 | 8);
  port->write(0x0c, 4, 3);  // 50 MHz
  set_mode(1);
  port->write(0x40, 4, 2);
  port->write(0x100, 4, 1 | 1 << 24);
  port->write(0x108, 4, 8);
  port->write(0x110, 4, 0x9f);
  // The chip's answer is ef aa 21. The first two bytes arrive as one little-endian value, and the
  // third is left for the next read.
  EXPECT_EQ(port->read(0x50, 2), 0xaaefu);
  EXPECT_EQ(port->read(0x50, 1), 0x21u);
  EXPECT_EQ(port->read(0x20, 4), 2u);

  set_mode(3);
  port->write(0x100, 4, 1 | 1 << 8 | 1 << 12 | 3 << 24);
  port->write(0x110, 4, 0x6b);
  // The second interface's chip starts 128 MiB into the window.
  EXPECT_EQ(board.octal_window.read(0x8000000, 4), ~0u);
  EXPECT_EQ(port->read(0x20, 4) & 0x20, 0x20u) << "the chip stays selected for the next load";
  set_mode(0);
  EXPECT_EQ(port->read(0x20, 4) & 0x20, 0u);
}

}  // namespace

}  // namespace tarn::simboard
