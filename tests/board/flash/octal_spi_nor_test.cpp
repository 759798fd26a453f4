// SPI NOR flash on the octal memory interface: on four and eight lines, with and without a memory window.
#include <algorithm>

#include "simboard/media/flash/spi_nand.h"
#include "simboard/media/flash/spi_nor.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::Image;
using simboard::SpiNor;

// Puts a NOR chip on four lines in place of the SPI NAND. The tests below edit this text by
// searching for parts of it, so the node names, the frequency and the spacing of the width
// properties must stay findable.
constexpr char kFlashNode[] =
    "soc@0 { ommanager@40500000 { spi@40440000 { /delete-node/ spi-nand@0; flash@0 { compatible = \"jedec,spi-nor\"; "
    "reg = <0>; spi-max-frequency = <100000000>; spi-tx-bus-width = <4>; spi-rx-bus-width = <4>; }; }; }; };";

}  // namespace

TEST(OctalSpiNorTest, ReadsAreFastAndCorrect) {
  // Addresses of three bytes reach 16 MiB. The larger chip needs four.
  for (uint64_t size : {16 << 20, 32 << 20}) {
    auto chip = std::make_shared<SpiNor>(Image(size, std::byte(0xff)));
    Session session({.tree = board_tree_with(kFlashNode), .spi_nand = true},
                    [&](Board &board) { board.octal2.connect(0, chip); });
    session.boot_to_prompt();
    session.run_ok("sf probe 1:0");
    session.run_ok("random 90000000 2000 1; sf write 90000000 fe0000 2000");
    Bytes written(0x2000);
    chip->image().read(0xfe0000, written);
    EXPECT_TRUE(std::ranges::equal(written, session.memory(0x90000000, written.size())));

    // The limit for 2 MiB is less than one instruction per byte, which a loop over single bytes
    // can't meet.
    uint64_t before = session.board().clock.state.instructions;
    session.run_ok("sf read 98000000 e00000 200000");
    EXPECT_LT(session.board().clock.state.instructions - before, 2u << 20);
    // The written data starts 0xfe0000 - 0xe00000 = 0x1e0000 bytes into the range, hence
    // 0x981e0000.
    EXPECT_TRUE(std::ranges::equal(written, session.memory(0x981e0000, written.size())));
    // Any offset, address and length.
    session.run_ok("sf read 98000003 fe0005 101");
    // The read starts five bytes into the written data, so it is compared from index 5.
    EXPECT_TRUE(std::ranges::equal(std::span(written).subspan(5, 0x101), session.memory(0x98000003, 0x101)));
    // The driver must still work after its clock has changed, and after "sspi" has sent a command to the chip directly.
    for (const char *command : {"sf probe 1:0 50000000 3", "sspi 1:0.2@1000000 8 9f"}) {
      session.run_command(command);
      // The buffer is cleared first, since the data of the previous read would otherwise pass the
      // check.
      session.run_ok("mw.b 98000000 0 2000; sf read 98000000 fe0000 2000");
      EXPECT_TRUE(std::ranges::equal(written, session.memory(0x98000000, written.size()))) << command;
    }
  }
}

TEST(OctalSpiNorTest, ReadsWorkWithoutAMemoryMappedWindow) {
  auto chip = std::make_shared<SpiNor>(Image(16 << 20, std::byte(0xff)));
  std::string node = kFlashNode;
  // Without its memory region the interface has no window, so reads must go through its registers.
  // The text is inserted before the deleted node because a device tree node takes its properties
  // before its children.
  node.insert(node.find("/delete-node/"), "/delete-property/ memory-region; ");
  Session session({.tree = board_tree_with(node), .spi_nand = true},
                  [&](Board &board) { board.octal2.connect(0, chip); });
  session.boot_to_prompt();
  session.run_ok("sf probe 1:0; random 90000000 2000 1; sf write 90000000 0 2000; sf read 98000000 0 2000");
  EXPECT_TRUE(std::ranges::equal(session.memory(0x90000000, 0x2000), session.memory(0x98000000, 0x2000)));
}

// Chips that use eight data lines and both clock edges. The interface needs other delay settings for this mode.
class OctalChips : public testing::TestWithParam<const char *> {};
TEST_P(OctalChips, KeepData) {
  auto chip = std::make_shared<SpiNor>(Image(64 << 20, std::byte(0xff)));
  std::string node = kFlashNode;
  // The digit is at index 16 of the text found, after "tx-bus-width = <", and the other name is
  // equally long.
  for (const char *width : {"tx-bus-width = <4>", "rx-bus-width = <4>"}) node.replace(node.find(width) + 16, 1, "8");
  node.replace(node.find("100000000"), 9, GetParam());
  Session session({.tree = board_tree_with(node), .spi_nand = true},
                  [&](Board &board) { board.octal2.connect(0, chip); });
  session.boot_to_prompt();
  session.run_ok("sf probe 1:0");
  // Without this check the test would also pass if the driver quietly stayed in a slower mode.
  EXPECT_TRUE(chip->is_octal());
  // On both clock edges eight lines move two bytes per clock. The odd start and the odd length
  // make the driver handle a single byte at the edges of the range.
  session.run_ok("random 90000000 2000 1; sf erase 2000000 10000; sf write 90000000 2000001 1ffd");
  Bytes written(0x1ffd);
  chip->image().read(0x2000001, written);
  EXPECT_TRUE(std::ranges::equal(written, session.memory(0x90000000, written.size())));
  // The second read starts at 2000004, three bytes into the written data, and goes to an odd
  // address in memory.
  session.run_ok("sf read 98000000 2000001 1ffd; sf read 99000001 2000004 7");
  EXPECT_TRUE(std::ranges::equal(written, session.memory(0x98000000, written.size())));
  EXPECT_TRUE(std::ranges::equal(std::span(written).subspan(3, 7), session.memory(0x99000001, 7)));
  // Every other probe names no speed and so returns to the tree's settings. Delays kept from the
  // clock before would spoil the next read.
  for (const char *probe : {"sf probe 1:0 66000000", "sf probe 1:0", "sf probe 1:0 20000000 0", "sf probe 1:0"}) {
    session.run_ok(probe);
    session.run_ok("mw.b 98000000 0 2000; sf read 98000000 2000001 1ffd");
    EXPECT_TRUE(std::ranges::equal(written, session.memory(0x98000000, written.size()))) << probe;
  }
}

INSTANTIATE_TEST_SUITE_P(Clock, OctalChips, testing::Values("40000000", "100000000", "200000000"));

// The interface needs its own delay settings for each chip.
TEST(OctalSpiNorTest, TwoChipsAtOneInterface) {
  auto nor = std::make_shared<SpiNor>(Image(64 << 20, std::byte(0xff)));
  auto nand = std::make_shared<simboard::SpiNand>(simboard::spi_nand_shape("W25N01GV"));
  std::string node = kFlashNode;
  // The widths must be changed before the second node is inserted. That node comes first in the
  // text and has the same properties, so the search would find the NAND's widths instead.
  for (const char *width : {"tx-bus-width = <4>", "rx-bus-width = <4>"}) node[node.find(width) + 16] = '8';
  node.insert(node.find("flash@0"),
              "second@1 { compatible = \"spi-nand\"; reg = <1>; spi-max-frequency = <80000000>; "
              "spi-tx-bus-width = <4>; spi-rx-bus-width = <4>; }; ");
  Session session({.tree = board_tree_with(node), .spi_nand = true}, [&](Board &board) {
    board.octal2.connect(0, nor);
    board.octal2.connect(1, nand);
  });
  session.boot_to_prompt();
  session.run_ok("random 90000000 1000 1; mtd write spi-nand0 90000000 0 1000; mtd write nor1 90000000 0 1000");
  // The NAND is read again after the NOR, so the settings have to change in both directions.
  for (const char *name : {"spi-nand0", "nor1", "spi-nand0"}) {
    session.run_ok(std::string("mw.b 98000000 0 1000; mtd read ") + name + " 98000000 0 1000");
    EXPECT_TRUE(std::ranges::equal(session.memory(0x90000000, 0x1000), session.memory(0x98000000, 0x1000))) << name;
  }
}

}  // namespace tarn
