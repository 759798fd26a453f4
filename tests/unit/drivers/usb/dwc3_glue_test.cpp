// The wrapper of the dual-role USB controller. Its clocks have other users, so it may only disable what it has enabled.
#include "driver_model.h"
#include "drivers/clk/clk.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

std::string switched;
constexpr ulong kBroken = 2;

int enable(clk *clock) {
  if (clk_get_id(clock) == kBroken) return -EIO;
  switched += '+' + std::to_string(clk_get_id(clock));
  return 0;
}
int disable(clk *clock) {
  switched += '-' + std::to_string(clk_get_id(clock));
  return 0;
}
constexpr clk_ops noting_clock_ops = {.enable = enable, .disable = disable};
constexpr udevice_id noting_clock_ids[] = {{"test,noting-clock"}, {}};

class Dwc3Glue : public DriverModelTest {};

TEST_F(Dwc3Glue, AfterAnErrorOnlyEnabledClocksAreDisabled) {
  switched.clear();
  start(R"(clocks: clocks { compatible = "test,noting-clock"; #clock-cells = <1>; };
    usb { compatible = "xlnx,zynqmp-dwc3"; clocks = <&clocks 1>, <&clocks 2>, <&clocks 3>; };)");
  udevice *wrapper;
  EXPECT_EQ(uclass_get_device_by_name(UCLASS_NOP, "usb", &wrapper), -EIO);
  EXPECT_EQ(switched, "+1-1");
}

}  // namespace

DRIVER(noting_clock) = {
    .name = "noting_clock", .id = UCLASS_CLK, .of_match = noting_clock_ids, .ops = &noting_clock_ops};

}  // namespace tarn
