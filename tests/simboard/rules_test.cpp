// Violations of the hardware's rules, and the board's watchdogs. Most accesses are made by programs of a few
// instructions.
#include <cstring>

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn::simboard {

namespace {

// A branch to itself.
constexpr uint32_t kHang = 0x14000000;

// Each test gives run() the register writes of a small program and then looks at two results:
// `stop` tells why the processor stopped, and report() which rule was broken. A program that
// breaks none ends in its loop and is stopped with kRequested.
class RulesTest : public testing::Test {
 protected:
  // Runs a program that stores 32-bit values at addresses, then loops forever. Stops it after 200 seconds of the
  // board's time.
  Board &run(std::initializer_list<std::pair<uint64_t, uint32_t>> writes, std::function<void(Board &)> prepare = {}) {
    // Every write becomes five instructions, or 20 bytes. The store is the fifth, so the first
    // write happens at offset 0x10 of the image.
    std::vector<uint32_t> code;
    auto constant = [&](uint32_t reg, uint32_t value) {
      // A mov can only load 16 bits. For 0x40120000 it loads 0, and movk then puts 0x4012 into the
      // upper half. Addresses are cut to 32 bits.
      code.push_back(0x52800000 | (value & 0xffff) << 5 | reg);  // mov, movk
      code.push_back(0x72a00000 | (value >> 16) << 5 | reg);
    };
    for (auto [address, value] : writes) {
      constant(1, uint32_t(address));
      constant(2, value);
      code.push_back(0xb9000022);  // str w2, [x1]
    }
    code.push_back(kHang);
    Bytes image(code.size() * 4);
    memcpy(image.data(), code.data(), image.size());
    board = std::make_unique<Board>(BoardOptions{.image = image, .tree_place = TreePlace::kInX2});
    board->start(Reset::kPowerOn);
    // Comes after the reset and before the first instruction, so the program finds these settings
    // in place.
    if (prepare) prepare(*board);
    // Without this, a program that breaks no rule would stay in its final loop.
    board->clock.set_waiting([this] {
      if (board->clock.now() > 200 * kSecond) board->cpu.request_stop();
    });
    stop = board->run();
    return *board;
  }
  // With "nothing" as the text, a search for an expected message fails as it should when no rule
  // was broken.
  std::string report() const { return board->rules.report().value_or("nothing"); }

  // Stays after run() so that its state can be examined. The next run() replaces it, so each
  // program gets a new board.
  std::unique_ptr<Board> board;
  Cpu::Stop stop{};
};

constexpr uint64_t kI2c1 = 0x40120000, kI2c1Clock = Rcc::kBase + 0x7a4;

TEST_F(RulesTest, PeripheralsNeedClockAndReleaseFromReset) {
  run({{kI2c1, 0}});
  EXPECT_EQ(stop, Cpu::Stop::kViolation);
  // Position 0 means that the message starts with this text. The instruction is the first store,
  // 0x10 bytes into the image.
  EXPECT_EQ(report().find("i2c1: used while its clock is off, address 0x40120000, instruction at 0x89800010"), 0u)
      << report();
  // Bit 1 switches the clock on and bit 0 holds the port in reset, so 3 is not enough and 2 is.
  run({{kI2c1Clock, 3}, {kI2c1, 0}});
  EXPECT_EQ(report().find("i2c1: used while it is held in reset"), 0u) << report();
  run({{kI2c1Clock, 2}, {kI2c1, 0}});
  EXPECT_EQ(stop, Cpu::Stop::kRequested) << report();
  run({{0x44240000, 0}});
  EXPECT_EQ(report().find("gpioa: used while its clock is off"), 0u) << report();
  // This controller's clock and reset are in the state of `scmi`. The clock is switched on so that
  // only the reset can be the reason for the report.
  run({{0x40430000, 0}},
      [](Board &board) { board.scmi->state.clocks[116].on = board.scmi->state.resets[5].asserted = true; });
  EXPECT_EQ(report().find("ospi1: used while it is held in reset"), 0u) << report();
}

TEST_F(RulesTest, TheFirewallIsObeyed) {
  // Each peripheral has 8 bytes of rules, and i2c1 is number 41. Its semaphore is 4 bytes after
  // the first register.
  constexpr uint64_t kI2c1Rules = Rifsc::kBase + 0x100 + 8 * 41;
  auto owned_by = [](uint32_t rules) { return [=](Board &board) { board.preset(kI2c1Rules, rules); }; };
  run({{kI2c1Clock, 2}}, owned_by(0x21));
  EXPECT_EQ(report().find("rcc: changes clock or reset of i2c1"), 0u) << report();
  run({{kI2c1Clock, 2}, {kI2c1, 0}}, owned_by(0x20003));
  EXPECT_EQ(report().find("i2c1: used although the firewall"), 0u) << "its semaphore was not taken: " << report();
  // The same rules as before, but the program takes the semaphore first.
  run({{kI2c1Rules + 4, 1}, {kI2c1Clock, 2}, {kI2c1, 0}}, owned_by(0x20003));
  EXPECT_EQ(stop, Cpu::Stop::kRequested) << report();
}

constexpr uint64_t kUsart2 = 0x400e0000, kUsart2Clock = Rcc::kBase + 0x780;

TEST_F(RulesTest, ChangingAnEnabledPortIsReported) {
  // Bit 0 of the first register turns the port on, and the divisor is at 0x0c.
  run({{kUsart2, 1}, {kUsart2 + 0x0c, 100}});
  EXPECT_EQ(report().find("usart2: the divisor is written while the port is on"), 0u) << report();
  run({{kUsart2, 1}, {kUsart2Clock, 0}});
  EXPECT_EQ(report().find("usart2: its clock is switched off although the port is on"), 0u) << report();
  // The same two changes are fine once the port is off.
  run({{kUsart2, 0}, {kUsart2 + 0x0c, 100}, {kUsart2Clock, 0}});
  EXPECT_EQ(stop, Cpu::Stop::kRequested) << report();
}

TEST_F(RulesTest, UnsynchronisedReadsAreReported) {
  // The program does nothing; it only provides a running board whose registers are then used
  // directly.
  run({});
  // These two keys, in this order, unlock the registers. The clock counts as left undone until
  // another value, 0xff below, locks them again.
  for (uint32_t key : {0xca, 0x53}) board->rtc.write(0x24, 4, key);
  EXPECT_TRUE(board->rtc.left_undone());
  board->rtc.write(0x0c, 4, 0);
  board->rtc.read(0, 4);
  EXPECT_EQ(report().find("rtc: the calendar is read before"), 0u) << report();
  board->rtc.write(0x24, 4, 0xff);
  EXPECT_FALSE(board->rtc.left_undone());
}

TEST_F(RulesTest, ResetRegistersSetAndClear) {
  // One register sets bits and the next one clears them, and zeros change nothing. Bit 18 is set
  // and cleared again, bit 3 remains, and both registers show it.
  run({{Rcc::kBase + 0x470, 1 << 18}, {Rcc::kBase + 0x470, 1 << 3}, {Rcc::kBase + 0x474, 1 << 18}});
  EXPECT_EQ(board->rcc.read(0x470, 4), 1u << 3);
  EXPECT_EQ(board->rcc.read(0x474, 4), 1u << 3);
}

constexpr uint64_t kWatchdog = 0x44010000;
constexpr std::pair<uint64_t, uint32_t> kClockOn{Rcc::kBase + 0x888, 2};

TEST_F(RulesTest, AnUnservicedWatchdogResetsTheBoard) {
  // Unlocks the registers, divides the clock by 256, counts 1250 steps and starts. That makes
  // 320000 ticks, or 10 seconds at 32 kHz.
  run({kClockOn, {kWatchdog, 0x5555}, {kWatchdog + 4, 6}, {kWatchdog + 8, 1249}, {kWatchdog, 0xcccc}});
  EXPECT_EQ(stop, Cpu::Stop::kReset);
  EXPECT_NEAR(double(board->clock.now()), 10e9, 0.1e9);
  // The same write without 0x5555 before it.
  run({kClockOn, {kWatchdog + 4, 6}});
  EXPECT_EQ(report().find("iwdg1: written without the key"), 0u) << report();
  run({}, [](Board &board) { board.secure_watchdog->start(20); });
  EXPECT_EQ(stop, Cpu::Stop::kReset);
  EXPECT_NEAR(double(board->clock.now()), 20e9, 0.1e9);
  // The restarted board reaches the limit of 200 seconds, although the watchdog had been set to
  // 20.
  board->start(Reset::kSystem);
  EXPECT_EQ(board->run(), Cpu::Stop::kRequested) << "a reset stops it";
}

}  // namespace

}  // namespace tarn::simboard
