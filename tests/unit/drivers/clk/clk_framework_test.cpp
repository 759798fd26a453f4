// Clock dividers, multiplexers and composites, with their registers in ordinary memory.
#include "common/heap/owner.h"
#include "driver_model.h"
#include "drivers/clk/clk_provider.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// Runs dividers, multiplexers and gates on the variable reg in place of a hardware register.
// SetUp() starts a device tree with two fixed clocks, fast at 100 MHz and slow at 32768 Hz, which
// become parents by name. A test sets reg to a starting state, registers a clock on its address,
// and compares both the returned rates or errors and the bits left in reg.
class ClockFramework : public DriverModelTest {
 protected:
  void SetUp() override {
    start(R"(
      fast { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <100000000>; };
      slow { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <32768>; };
    )");
  }
  u32 reg = 0;
  ulong address = ulong(&reg);
};

TEST_F(ClockFramework, DividersSetAPossibleRateOrFail) {
  // Pairs of register value and divider; the empty entry ends the table.
  constexpr clk_div_table kTable[] = {{0, 1}, {1, 6}, {}};
  const struct {
    u8 flags;
    const clk_div_table *table;
    ulong wanted;
    u32 field;
    long result;
  } cases[] = {
      {0, nullptr, 30'000'000, 3, 25'000'000},
      {0, nullptr, 1'000'000, 15, 6'250'000},
      {0, nullptr, 0, 0, -EINVAL},
      {CLK_DIVIDER_DIRECT, nullptr, 50'000'000, 2, 50'000'000},
      {CLK_DIVIDER_EXPONENT, nullptr, 25'000'000, 2, 25'000'000},
      {CLK_DIVIDER_EXPONENT, nullptr, 40'000'000, 0, -EINVAL},  // a divider of 3 is no power of two
      {CLK_DIVIDER_ZERO_IS_MAX, nullptr, 6'250'000, 0, 6'250'000},
      {0, kTable, 16'666'667, 1, 16'666'667},
      {0, kTable, 50'000'000, 0, -EINVAL},
  };
  // From 100 MHz, 30 MHz needs a divider of 4, as 3 would be too fast; the plain encoding stores
  // it as 3. For 1 MHz the largest divider, 16, is the best four bits allow, giving 6.25 MHz. With
  // the zero-is-maximum flag that same 16 is stored as 0.
  for (auto &[flags, table, wanted, field, result] : cases) {
    SCOPED_TRACE(testing::Message() << "flags " << int{flags} << ", " << wanted << " Hz");
    clk_divider divider{.reg = address, .shift = 8, .width = 4, .flags = flags, .table = table};
    ASSERT_EQ(clk_register(&divider.clock, "ccf_clk_divider", "divider", "fast"), 0);
    reg = 0xffff'f0ff;
    EXPECT_EQ(long(clk_set_rate(&divider.clock, wanted)), result);
    if (result > 0) {
      // The field occupies bits 8 to 11; the ones around it must survive.
      EXPECT_EQ(reg, 0xffff'f0ff | field << 8);
    }
  }
}

TEST_F(ClockFramework, CompositesFollowTheirMultiplexer) {
  constexpr const char *kParents[] = {"fast", "slow"};
  clk_mux mux{.reg = address, .mask = 3, .shift = 4, .parent_names = kParents, .num_parents = 2};
  clk_gate gate{.reg = address, .bit_idx = 31, .flags = CLK_GATE_INVERTED};
  auto add = [&] {
    return clk_register_composite(nullptr, "both", kParents, 2, &mux.clock, &clk_mux_ops, nullptr, nullptr, &gate.clock,
                                  &clk_gate_ops, 0);
  };
  reg = 2 << 4;
  EXPECT_EQ(pointer_error(add()), -EINVAL) << "the register selects a parent that doesn't exist";
  // Selects parent 1, slow, and sets the gate's bit, which means off because the gate is inverted.
  reg = 1u << 31 | 1 << 4;
  clk *clock = add();
  ASSERT_FALSE(is_error(clock));
  HeapPtr<clk_composite> owner{container_of<&clk_composite::clock>(clock)};
  EXPECT_EQ(clk_get_rate(clock), 32768u);

  udevice *fast;
  ASSERT_EQ(uclass_get_device_by_name(UCLASS_CLK, "fast", &fast), 0);
  EXPECT_EQ(clk_set_parent(clock, dev_get_clk_ptr(fast)), 0);
  // Switching to parent 0 clears the field at bit 4 and leaves the gate closed.
  EXPECT_EQ(reg, 1u << 31);
  EXPECT_EQ(clk_get_rate(clock), 100'000'000u);
  // A clock that isn't among the multiplexer's parents is refused.
  EXPECT_EQ(clk_set_parent(clock, clock), -EINVAL);
  EXPECT_EQ(clk_enable(clock), 0);
  EXPECT_EQ(reg, 0u);
  EXPECT_EQ(clk_disable(clock), 0);
  EXPECT_EQ(reg, 1u << 31);
}

TEST_F(ClockFramework, MultiplexerValuesDecode) {
  constexpr u32 kTable[] = {5, 7};
  const struct {
    u8 flags;
    const u32 *table;
    u32 value;
    int parent;
  } cases[] = {
      {0, nullptr, 1, 1},
      {0, nullptr, 2, -EINVAL},
      {CLK_MUX_ONE_HOT | CLK_MUX_FROM_ONE, nullptr, 4, 1},
      {0, kTable, 7, 1},
      {0, kTable, 1, -EINVAL},
      {CLK_MUX_FROM_ONE, nullptr, 2, 1},
      {CLK_MUX_ONE_HOT, nullptr, 2, 1},
  };
  // One-hot values count the bit's position: 4 is bit 2, less one when counting from one, so
  // parent 1. With a table the position of the value counts, so 7 is parent 1 and 1 is unknown.
  for (auto &[flags, table, value, parent] : cases) {
    reg = value;
    clk_mux mux{.reg = address, .table = table, .mask = 7, .flags = flags, .num_parents = 2};
    EXPECT_EQ(clk_mux_get_parent(&mux), parent) << int{flags} << " " << value;
  }
}

TEST_F(ClockFramework, ClocksWithoutTheirParentHaveNoRate) {
  clk_gate gate{.reg = address};
  // A missing parent doesn't prevent registration; the failure shows when the rate is asked for.
  EXPECT_EQ(clk_register(&gate.clock, "clk_gate", "orphan", "nobody"), 0);
  EXPECT_EQ(long(clk_get_rate(&gate.clock)), -ENODEV);
  EXPECT_EQ(clk_enable(&gate.clock), 0);
  EXPECT_EQ(device_unbind(gate.clock.dev), 0);
  EXPECT_EQ(clk_register(&gate.clock, "no driver", "orphan", "fast"), -ENOENT);
}

}  // namespace
}  // namespace tarn
