// Clocks: lookups through the device tree, shared use counts, and the defaults that nodes assign.
#include "drivers/clk/clk.h"

#include <map>

#include "driver_model.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

// A provider of switchable clocks that have no devices of their own. It records the changes that reach the hardware.
int switched_on, switched_off, freed;
// Both are keyed by the clock's id without the provider's part. Reading the rate of an unknown
// clock adds an entry of 0, which a comparison of the whole map would notice.
std::map<ulong, ulong> rates, parents;

constexpr clk_ops provider_ops = {
    .rfree = [](clk *) { return ++freed, 0; },
    .get_rate = [](clk *clock) { return rates[clk_get_id(clock)]; },
    .set_rate = [](clk *clock, ulong rate) -> ulong {
      // Rate 13 is refused, so that tests can provoke a failure from the provider.
      if (rate == 13) return -EINVAL;
      return rates[clk_get_id(clock)] = rate;
    },
    .set_parent =
        [](clk *clock, clk *parent) {
          parents[clk_get_id(clock)] = clk_get_id(parent);
          return 0;
        },
    .enable = [](clk *) { return ++switched_on, 0; },
    .disable = [](clk *) { return ++switched_off, 0; },
};
constexpr udevice_id provider_ids[] = {{"test,clock-provider"}, {}};
constexpr udevice_id consumer_ids[] = {{"test,clock-consumer"}, {}};

}  // namespace

UCLASS_DRIVER(test_clock_consumer) = {.name = "clockuser", .id = UCLASS_TEST_PROBE};
DRIVER(test_clocks) = {.name = "test_clocks", .id = UCLASS_CLK, .of_match = provider_ids, .ops = &provider_ops};
// Has no hooks: probing such a device is of interest for what happens to the clocks its node
// names.
DRIVER(test_clock_consumer) = {.name = "test_clock_consumer", .id = UCLASS_TEST_PROBE, .of_match = consumer_ids};

namespace {

class Clocks : public DriverModelTest {
 protected:
  // Starts no device tree, because each test brings its own.
  void SetUp() override {
    switched_on = switched_off = freed = 0;
    rates.clear();
    parents.clear();
  }
  // Finds a device without probing it, so a test can decide when its defaults are applied. An
  // unknown name fails the test and gives null.
  udevice *device(uclass_id id, const char *name) {
    udevice *dev = nullptr;
    EXPECT_EQ(uclass_find_device_by_name(id, name, &dev), 0) << name;
    return dev;
  }
};

constexpr char kTree[] = R"(
  one: one { compatible = "test,clock-provider"; #clock-cells = <1>; };
  two: two { compatible = "test,clock-provider"; #clock-cells = <2>; };
  crystal: crystal { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <24000000>; };
  third { compatible = "fixed-factor-clock"; #clock-cells = <0>; clocks = <&crystal>; clock-div = <3>;
          clock-mult = <2>; };
  user { compatible = "test,clock-consumer"; clocks = <&one 5>, <&crystal>, <&two 1 2>; clock-names = "bus", "ref", "bad"; };
)";

TEST_F(Clocks, AreFoundThroughTheDeviceTree) {
  start(kTree);
  udevice *user = device(UCLASS_TEST_PROBE, "user");
  clk clock;
  EXPECT_EQ(clk_get_by_name(user, "bus", &clock), 0);
  // The number from the node is kept in the low bits, below a part for the provider that starts at
  // bit 24. clk_get_id() strips the latter and gives 5.
  EXPECT_EQ(clock.id, 1u << 24 | 5);
  EXPECT_EQ(clk_get_by_name(user, "ref", &clock), 0);
  EXPECT_EQ(clk_get_rate(&clock), 24'000'000u);
  EXPECT_EQ(clk_get_by_name(user, "bad", &clock), -EINVAL) << "two cells, but the driver can't interpret them";
  // After a failed lookup the handle must not refer to a provider any more.
  EXPECT_FALSE(clock.dev);
  EXPECT_LT(clk_get_by_name(user, "none", &clock), 0);
  // Without a name the first clock of the list is taken.
  EXPECT_EQ(clk_get_by_name(user, nullptr, &clock), 0);
  EXPECT_EQ(clk_get_id(&clock), 5u);

  udevice *third;
  ASSERT_EQ(uclass_get_device_by_name(UCLASS_CLK, "third", &third), 0);
  clock = {.dev = third};
  // 24 MHz * 2 / 3.
  EXPECT_EQ(clk_get_rate(&clock), 16'000'000u);

  clk_bulk bulk;
  // The third clock can't be interpreted, so the two already obtained are given back. One of them
  // belongs to the test provider, which counts the release; the crystal has another driver.
  EXPECT_EQ(clk_get_bulk(user, &bulk), -EINVAL);
  EXPECT_EQ(switched_off, 0) << "other devices may use these clocks";
  EXPECT_EQ(freed, 1);
}

TEST_F(Clocks, OnlyTheFirstEnableAndTheLastDisableReachTheHardware) {
  start(kTree);
  // The ids differ so that each clock has its own entry in rates.
  clk parent{.id = 101}, child{.id = 102}, critical{.flags = CLK_CRITICAL, .id = 103};
  ASSERT_EQ(clk_register(&parent, "test_clocks", "parent", "crystal"), 0);
  ASSERT_EQ(clk_register(&child, "test_clocks", "child", "parent"), 0);
  ASSERT_EQ(clk_register(&critical, "test_clocks", "critical", "crystal"), 0);

  // Handles are copies, but the use count is kept in the registered clock, so both handles share
  // it.
  clk handle = child, other = child;
  EXPECT_EQ(clk_enable(&handle), 0);
  EXPECT_EQ(clk_enable(&other), 0);
  // The crystal above them is enabled as well, but it belongs to another driver and isn't counted
  // here.
  EXPECT_EQ(switched_on, 2) << "the clock and its parent, once";
  EXPECT_EQ(clk_disable(&handle), 0);
  EXPECT_EQ(switched_off, 0);
  EXPECT_EQ(child.enable_count, 1);
  EXPECT_EQ(clk_disable(&other), 0);
  EXPECT_EQ(switched_off, 2);
  take_output();
  // One disable too many is reported, yet it succeeds and does not reach the hardware.
  EXPECT_EQ(clk_disable(&other), 0);
  EXPECT_EQ(take_output(), "clk child already disabled\n");
  EXPECT_EQ(clk_enable(&critical), 0);
  // A critical clock stays on even when its last user disables it.
  EXPECT_EQ(clk_disable(&critical), 0);
  EXPECT_EQ(switched_off, 2);

  // The rate that clk_get_parent_rate() caches must be dropped when the parent's rate is set.
  rates[101] = 1000;
  EXPECT_EQ(clk_get_parent_rate(&child), 1000);
  // The new rate goes through the clock interface; changing the map directly would leave the
  // cached value in place.
  EXPECT_EQ(clk_set_rate(&parent, 2000), 2000u);
  EXPECT_EQ(clk_get_parent_rate(&child), 2000);
}

TEST_F(Clocks, AssignedDefaultsAreAppliedAtProbe) {
  // The lists may have different lengths: one parent is given for three clocks. A rate of 0 means
  // no change, so clock 2 gets no entry. 3000000000 doesn't fit a signed 32-bit number and must
  // still arrive intact.
  start(R"(
    one: one { compatible = "test,clock-provider"; #clock-cells = <1>;
               assigned-clocks = <&one 9>; assigned-clock-rates = <900>; };
    user { compatible = "test,clock-consumer"; assigned-clocks = <&one 1>, <&one 2>, <&one 3>;
           assigned-clock-parents = <&one 7>; assigned-clock-rates = <100 0 3000000000>; };
    unlucky { compatible = "test,clock-consumer"; assigned-clocks = <&one 4>; assigned-clock-rates = <13>; };
    crystal: crystal { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <24000000>; };
    content { compatible = "test,clock-consumer"; assigned-clocks = <&crystal>; assigned-clock-rates = <1000>; };
  )");
  EXPECT_EQ(device_probe(device(UCLASS_TEST_PROBE, "user")), 0);
  // Entry 9 comes from the provider's own node, which is handled when the consumer needs the
  // provider.
  EXPECT_EQ(rates, (std::map<ulong, ulong>{{1, 100}, {3, 3000000000}, {9, 900}}));
  EXPECT_EQ(parents, (std::map<ulong, ulong>{{1, 7}}));
  EXPECT_EQ(device(UCLASS_CLK, "one")->parent, dm_root()) << "a provider is not its own parent";
  EXPECT_EQ(device_probe(device(UCLASS_TEST_PROBE, "unlucky")), -EINVAL);
  EXPECT_EQ(device_probe(device(UCLASS_TEST_PROBE, "content")), 0) << "its clock has a fixed rate";
}

TEST_F(Clocks, CommandShowsTheTreeAndSetsRates) {
  start(kTree);
  clk gate{.id = 101}, leaf{.id = 102}, other{.id = 103};
  ASSERT_EQ(clk_register(&gate, "test_clocks", "gate", "crystal"), 0);
  ASSERT_EQ(clk_register(&leaf, "test_clocks", "leaf", "gate"), 0);
  ASSERT_EQ(clk_register(&other, "test_clocks", "other", "crystal"), 0);
  rates[102] = 1234;
  (void)clk_enable(&leaf);
  take_output();
  // Calls the command's function directly, with no shell in between to split words. The cast is
  // needed because the function takes pointers to modifiable text.
  auto run = [](std::vector<const char *> words) {
    const cmd_tbl *command = find_cmd("clk");
    return command->cmd(command, 0, words.size(), const_cast<char *const *>(words.data()));
  };
  EXPECT_EQ(run({"clk", "dump"}), CMD_RET_SUCCESS);
  // Ids are printed in hexadecimal, so 101 to 103 appear as 65 to 67.
  EXPECT_EQ(take_output(), R"( Rate             Id          Usecnt      Name
--------------------------------------------------
 24000000       3000000         1        |-- crystal
 0                   65         1        |   |-- gate
 1234                66         1        |   |   `-- leaf
 0                   67         0        |   `-- other
)");
  EXPECT_EQ(run({"clk", "setfreq", "leaf", "5000"}), CMD_RET_SUCCESS);
  EXPECT_EQ(run({"clk", "setfreq", "leaf", "13"}), CMD_RET_FAILURE);
  EXPECT_EQ(run({"clk", "setfreq", "two", "13"}), CMD_RET_FAILURE) << "has no clock of its own";
  // The error -22 is the -EINVAL with which the provider refuses rate 13.
  EXPECT_EQ(take_output(), "set_rate returns 5000\nset_rate failed: -22\nclock 'two' not found.\n");
  EXPECT_EQ(run({"clk", "setfreq", "leaf"}), CMD_RET_USAGE);
  EXPECT_EQ(run({"clk", "none"}), CMD_RET_USAGE);
}

}  // namespace
}  // namespace tarn
