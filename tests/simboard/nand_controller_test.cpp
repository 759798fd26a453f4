// The memory controller with a NAND chip, used directly as its data sheet describes.
#include <numeric>

#include <gtest/gtest.h>

#include "simboard/soc/memory/bch.h"
#include "simboard/soc/memory/fmc2.h"

namespace tarn::simboard {

namespace {

using Bytes = std::vector<uint8_t>;

// Checks the error-correcting code alone, then the NAND controller that computes it in hardware.
// The first test flips bits in a sector and compares the places the code finds. The others send
// commands, addresses and data through the chip's window while the controller's registers switch
// the ECC engine on and off around the data, and the fixture fails a test that leaves a rule
// report behind.
TEST(BchCode, FindsErrorsUpToItsStrength) {
  for (unsigned strength : {4, 8}) {
    BchCode code(strength);
    EXPECT_EQ(code.parity_bytes(), strength == 4 ? 7u : 13u);
    Bytes sector(512);
    std::iota(sector.begin(), sector.end(), 7);
    Bytes parity = code.parity(sector);
    std::vector<unsigned> flipped;
    for (unsigned i = 0; i < strength; i++) {
      // Runs before each flip, so the loop sees 0 to strength - 1 errors. The full strength comes
      // at the end, with one error in the parity.
      EXPECT_EQ(code.errors(sector, parity), flipped);
      unsigned place = i * 521 + 3;
      flipped.push_back(place);
      sector[place / 8] ^= uint8_t(1 << place % 8);
    }
    parity[1] ^= 4;
    EXPECT_EQ(code.errors(sector, parity), std::nullopt) << "one error too many";
    sector[0] ^= 8;  // corrects the first error
    flipped.erase(flipped.begin());
    // Parity bits are numbered after the sector's 4096 bits, and the 4 in parity[1] is bit 8 + 2 =
    // 10 of them.
    flipped.push_back(4096 + 10);
    EXPECT_EQ(code.errors(sector, parity), flipped);

    Bytes erased(512, 0xff);
    // All ones are not valid data with valid parity, so an erased sector counts as uncorrectable.
    EXPECT_EQ(code.errors(erased, Bytes(code.parity_bytes(), 0xff)), std::nullopt);
  }
}

struct NandControllerTest : testing::Test {
  static constexpr uint32_t kControl = 0x80, kEngine = 1 << 6, kBch8 = 1 << 24 | 1 << 8, kWrites = 1 << 25;
  NandControllerTest() {
    controller.rules = window.rules = &rules;
    controller.connect(0, std::make_shared<RawNand>(raw_nand_shape("ONFI-1G-X8")));
    controller.write(0x20, 4, 1u << 31);
    for (uint32_t timing : {0x88, 0x8c}) controller.write(timing, 4, 0x10101010);
    set_up(0);
    command(0xff);
  }
  ~NandControllerTest() override { EXPECT_EQ(rules.report().value_or(""), ""); }
  void set_up(uint32_t engine) { controller.write(kControl, 4, 6 | 1 << 17 | engine); }
  void command(uint8_t opcode) {
    // Gives the chip time to finish the previous command: without a running board, time doesn't pass by itself.
    clock.state.skipped += kMillisecond;
    window.write(NandWindow::kCommand, 1, opcode);
  }
  void address(std::initializer_list<uint8_t> bytes) {
    for (uint8_t byte : bytes) window.write(NandWindow::kAddress, 1, byte);
  }

  Clock clock;
  PowerSupply power;
  Rules rules;
  Fmc2 controller{clock, power};
  NandWindow window{controller};
};

TEST_F(NandControllerTest, ReadsWaitUntilTheChipIsReady) {
  command(0x90);
  address({0x20});
  // The bytes 4f 4e 46 49 spell "ONFI", lowest byte first.
  EXPECT_EQ(window.read(0, 4), 0x49464e4fu);
  command(0x00);
  address({0, 0, 0, 0});
  window.write(NandWindow::kCommand, 1, 0x30);
  // Nothing skips time from here on, so the 20 microseconds must come from the read itself, which
  // waits for the chip.
  Nanoseconds before = clock.now();
  EXPECT_EQ(window.read(0, 1), 0xffu);
  EXPECT_GE(clock.now() - before, 20 * kMicrosecond);
}

TEST_F(NandControllerTest, TheEngineComputesAndChecksEcc) {
  command(0x80);
  address({0, 0, 0, 0});
  set_up(kBch8 | kWrites);
  set_up(kBch8 | kWrites | kEngine);
  for (uint32_t i = 0; i < 128; i++) {
    // The status stays 0 until all 512 bytes, 128 words of 4, have gone through the engine.
    EXPECT_EQ(controller.read(0x254, 4), 0u);
    window.write(0, 4, i * 0x01010101);
  }
  EXPECT_EQ(controller.read(0x254, 4), 0x10u);
  // The engine is off while the parity is written, so it doesn't take the parity for data.
  set_up(kBch8);
  // Each register holds four parity bytes: byte 5 comes from 0x264, shifted right by 8.
  for (uint32_t i = 0; i < 13; i++) window.write(0, 1, controller.read(0x260 + i / 4 * 4, 4) >> i % 4 * 8);
  command(0x10);

  controller.chip(0)->flip_bit(0, 0, 100, 3);
  controller.chip(0)->flip_bit(0, 0, 512, 1);
  command(0x00);
  address({0, 0, 0, 0});
  command(0x30);
  controller.write(0x258, 4, 0x1f);
  set_up(kBch8 | kEngine);
  // Reads the 512 data bytes and the 13 of parity, which the engine needs to find errors.
  for (uint32_t i = 0; i < 525; i++) window.read(0, 1);
  EXPECT_EQ(controller.read(0x254, 4), 2u);
  EXPECT_EQ(controller.read(0x27c, 4), 0x22u);
  // Both places are bit numbers: 100 * 8 + 3 = 803, and 512 * 8 + 1 = 4097, which lies in the
  // parity.
  EXPECT_EQ(controller.read(0x280, 4), 803u | 4097u << 16);
}

TEST_F(NandControllerTest, FollowsTheFirmwaresAccessRules) {
  constexpr uint32_t kNand = 0x30c + 8 * 5;
  controller.preset(kNand, 3 | 1 << 17);
  controller.write(kNand + 4, 4, 1);
  EXPECT_EQ(controller.read(kNand + 4, 4), 0x11u);
  command(0x70);
  // The same command passed just before; with this setting it breaks a rule.
  controller.preset(kNand, 1 | 2 << 4);
  command(0x70);
  EXPECT_NE(rules.report().value_or("").find("may not use the NAND chips"), std::string::npos);
  // The report was expected, and the fixture's destructor would fail the test over it.
  rules.forget();
}

}  // namespace

}  // namespace tarn::simboard
