// Regulators: voltage limits, ramps, and regulators that are always on.
#include "drivers/power/regulator/regulator.h"

#include "driver_model.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// Checks the regulator layer's limits, waiting times and refusals with a fake regulator that
// merely stores its voltage and state in these two variables. Tests find devices by name, and
// measure waits as differences of clock_us.
int volts, enabled;
constexpr dm_regulator_ops variable_ops = {
    .get_value = [](udevice *) { return volts; },
    .set_value = [](udevice *, int uV) { return volts = uV, 0; },
    .get_enable = [](udevice *) { return enabled; },
    .set_enable = [](udevice *, bool enable) { return enabled = enable, 0; },
};
constexpr udevice_id variable_ids[] = {{"test,variable-regulator"}, {}};

}  // namespace

DRIVER(test_regulator) = {
    .name = "test_regulator", .id = UCLASS_REGULATOR, .of_match = variable_ids, .ops = &variable_ops};

namespace {

class Regulators : public DriverModelTest {
 protected:
  // The variables outlive a test, and the ramp is reckoned from the stored voltage.
  void SetUp() override { volts = enabled = 0; }
  udevice *get(const char *name) {
    udevice *dev = nullptr;
    EXPECT_EQ(regulator_get_by_platname(name, &dev), 0) << name;
    return dev;
  }
};

TEST_F(Regulators, StayWithinTheirLimitsAndWaitForTheRamp) {
  start(R"(
    core { compatible = "test,variable-regulator"; regulator-name = "vcore"; regulator-min-microvolt = <900000>;
           regulator-max-microvolt = <3300000>; regulator-ramp-delay = <12500>; };
    io { compatible = "test,variable-regulator"; regulator-always-on; };
  )");
  udevice *core = get("vcore");
  // Below the minimum of 900000, so it is refused.
  EXPECT_EQ(regulator_set_value(core, 800000), -EINVAL);
  EXPECT_EQ(regulator_set_value(core, 3300000), 0);
  // Taken after the voltage was set on the disabled regulator, so only enabling is measured. The
  // ramp from zero takes 3300000 / 12500 = 264 microseconds.
  u64 before = clock_us;
  EXPECT_EQ(regulator_set_enable(core, true), 0);
  EXPECT_GE(clock_us - before, 264u);
  EXPECT_LT(clock_us - before, 300u);
  before = clock_us;
  // Going down takes time too: (3300000 - 900000) / 12500 = 192 microseconds.
  EXPECT_EQ(regulator_set_value(core, 900000), 0);
  EXPECT_GE(clock_us - before, 192u);

  // Without a regulator-name the node's own name is used.
  udevice *io = get("io");
  EXPECT_EQ(regulator_set_enable(io, false), -EACCES);
  // Turns the refusal for an always-on regulator into success, and accepts a null device as well.
  // The plain calls report -ENOSYS for a null device or a missing callback.
  EXPECT_EQ(regulator_set_enable_if_allowed(io, false), 0);
  EXPECT_EQ(regulator_get_current(io), -ENOSYS);
  EXPECT_EQ(regulator_set_enable_if_allowed(nullptr, true), 0);
  EXPECT_EQ(regulator_set_value(nullptr, 0), -ENOSYS);
  udevice *none;
  EXPECT_EQ(regulator_get_by_platname("core", &none), -ENODEV)
      << "the node's name is only used without a regulator-name";
}

}  // namespace
}  // namespace tarn
