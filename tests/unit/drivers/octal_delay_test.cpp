// The search for the delays with which an octal memory interface reads correctly.
#include <array>
#include <functional>

#include <gtest/gtest.h>

#include "drivers/omi/omi.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// Runs the delay search of the octal memory interface against a simulated transfer that succeeds
// for chosen pairs of taps. The driver writes its taps into registers[2], the transfer callback
// reads them back from there and asks the test's own transfer function, and the search judges the
// pair by the result. A test must set transfer before it starts a search. The callback captures
// nothing, so it reaches the running fixture through current.
class OctalDelayTest : public testing::Test {
 protected:
  OctalDelayTest() {
    // The ranges stand at the end of the struct, so room for one is added to its size. The
    // destructor frees the map.
    map = static_cast<struct regmap *>(calloc(1, sizeof(struct regmap) + sizeof(regmap_range)));
    map->width = REGMAP_SIZE_32;
    map->range_count = 1;
    map->ranges[0] = {ulong(registers.data()), sizeof registers};
    // Byte offset 8 puts the delay block at registers[2], with its status word in registers[3].
    plat = {.regmap = map, .dlyb_base = 8};
    registers[3] = 7;  // locked, both taps applied
    dev.driver = &drv;
    dev.uclass = &uc;
    dev.name = "omi";
    dev.plat_ = &plat;
    dev.priv_ = &priv;
    priv.check_transfer = [](udevice *) {
      u32 control = current->registers[2];
      return current->transfer(control >> 7 & 0x3f, control >> 1 & 0x3f);
    };
    current = this;
    console_output.clear();
  }
  ~OctalDelayTest() { free(map); }

  // The selected taps for sending and for receiving.
  std::pair<u32, u32> taps() const { return {registers[2] >> 7 & 0x3f, registers[2] >> 1 & 0x3f}; }

  static inline OctalDelayTest *current;
  std::array<u32, 4> registers{};
  struct regmap *map;
  vexa_omi_plat plat{};
  vexa_omi_priv priv{};
  driver drv{.name = "vexa-omi"};
  uclass_driver uc_drv{.name = "nop", .id = UCLASS_NOP};
  uclass uc{.uc_drv = &uc_drv};
  udevice dev{};
  std::function<int(int tx, int rx)> transfer;
};

TEST_F(OctalDelayTest, ChoosesTheMiddleOfTheFirstWidestWindow) {
  // Both windows are five taps wide. The first wins, and its middle is (3 + 7) / 2 = 5.
  transfer = [](int, int rx) { return (rx >= 3 && rx <= 7) || (rx >= 20 && rx <= 24) ? 0 : -ETIMEDOUT; };
  u8 window = 0;
  EXPECT_EQ(vexa_omi_dlyb_find_tap(&dev, true, &window), 0);
  EXPECT_EQ(window, 5);
  EXPECT_EQ(taps(), std::pair(0u, 5u));
  EXPECT_FALSE(priv.is_calibrating);
}

TEST_F(OctalDelayTest, TheTransmitDelayIsFarFromBothLimits) {
  transfer = [](int tx, int rx) {
    // The width of the receive window for transmit taps 10 to 14, starting at receive tap 4. Taps
    // 11 and 12 tie at 8, but 12 has two working neighbours on both sides and 11 has one below it.
    // Its window runs from 4 to 11, and the middle is rounded down to 7.
    constexpr int kWindows[] = {6, 8, 8, 7, 5};
    if (tx < 10 || tx > 14) return -ETIMEDOUT;
    return rx >= 4 && rx < 4 + kWindows[tx - 10] ? 0 : -EIO;
  };
  EXPECT_EQ(vexa_omi_dlyb_find_tap(&dev, false, nullptr), 0);
  EXPECT_EQ(taps(), std::pair(12u, 7u));
}

TEST_F(OctalDelayTest, Failures) {
  int transfers = 0;
  // An unsupported transfer ends the search at once, while a timeout or an I/O error just rules
  // out one pair of taps.
  transfer = [&](int, int) { return transfers++, -EOPNOTSUPP; };
  EXPECT_EQ(vexa_omi_dlyb_find_tap(&dev, false, nullptr), -EOPNOTSUPP);
  EXPECT_EQ(transfers, 1);
  transfer = [](int, int) { return -EIO; };
  u8 window;
  EXPECT_EQ(vexa_omi_dlyb_find_tap(&dev, true, &window), -EIO);
  EXPECT_NE(console_output.find("Can't find RX phase settings"), std::string::npos) << console_output;
  // Without the lock bit, configuring times out and must leave the control register cleared.
  registers[3] = 0;
  EXPECT_EQ(vexa_omi_dlyb_configure(&dev, false, 0), -ETIMEDOUT);
  EXPECT_EQ(registers[2], 0u);
  EXPECT_FALSE(priv.is_calibrating);
}

TEST_F(OctalDelayTest, SlowClocksTakeAFixedDelayOfHalfAPeriod) {
  // The selection goes above bit 17, beside the bypass bit 16: 5 gives 0xb0000. Periods of 80065
  // and 90000 share the selection 24. The first pair names its type so that the element type of
  // the list can be deduced.
  for (auto [period, selection] : {std::pair{20000u, 5u}, {5000u, 1u}, {5632u, 1u}, {80065u, 24u}, {90000u, 24u}})
    EXPECT_EQ(vexa_omi_find_byp_cmd(period), 1u << 16 | selection << 17) << period;
}

}  // namespace
}  // namespace tarn
