// PHYs with several users, and those of the SoC's USB ports, with their registers in ordinary memory.
#include "common/heap/heap.h"
#include "devicetree/ofnode.h"
#include "driver_model.h"
#include "drivers/clk/clk.h"
#include "drivers/core/syscon.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Drives the generic PHY calls and the USB PHY driver against fake hardware and checks the traces
// they leave. Fake PHY, reset and regulator drivers record what is asked of them in steps,
// reset_line and supply_on, and the USB driver writes into the registers array through a syscon
// node. A test starts a device tree, gets its PHYs through the nodes that use them, and compares
// these globals after the calls. The fixture resets the recorded steps, the reset line and the
// registers before a test.
std::string steps;
int power_result;

// Instantiated once for each callback, so that the letter is known without any state. It appends
// the letter and the PHY's number as one digit, so numbers must stay below 10: init of PHY 3 adds
// "i3". Only power-on can be made to fail.
template <char Step>
int note(phy *phy) {
  steps += Step;
  steps += char('0' + phy->id);
  return Step == 'p' ? power_result : 0;
}
constexpr phy_ops noting_ops = {.init = note<'i'>, .exit = note<'e'>, .power_on = note<'p'>, .power_off = note<'o'>};
constexpr udevice_id noting_ids[] = {{"test,phy"}, {}};

int reset_line;
int set_line(const reset_ctl *reset, int level) {
  if (!reset->id) reset_line = level;
  return 0;
}
constexpr reset_ops line_ops = {
    .rst_assert = [](reset_ctl *reset) { return set_line(reset, 1); },
    .rst_deassert = [](reset_ctl *reset) { return set_line(reset, 0); },
};
constexpr udevice_id line_ids[] = {{"test,phy-reset"}, {}};

bool supply_on;
constexpr dm_regulator_ops supply_ops = {
    .set_enable = [](udevice *, bool on) { return supply_on = on, 0; },
};
constexpr udevice_id supply_ids[] = {{"test,phy-supply"}, {}};

// Covers the 0x3000 bytes of the syscon node. Tests divide byte offsets by 4 to get the index of a
// word.
alignas(8) u32 registers[0x3000 / 4];

// Describes one USB PHY with its registers at offset 0x2800, and a user node that refers to it.
// The properties go at the end of the port's node, so they may also hold a child node such as a
// connector. An address takes one cell of 32 bits, which the address of registers must fit, and
// the text must fit its buffer or it is cut off.
std::string usb2_tree(const std::string &properties, int rate = 24'000'000) {
  char text[1200];
  snprintf(text, sizeof text, R"(#address-cells = <1>; #size-cells = <1>;
    syscfg: syscfg@%lx { compatible = "syscon"; reg = <%#lx 0x3000>; };
    clock: clock { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <%d>; };
    line: line { compatible = "test,phy-reset"; #reset-cells = <1>; };
    supply: supply { compatible = "test,phy-supply"; regulator-name = "vdd33"; };
    port: port { compatible = "zq,vexor25-usb2phy"; zq,syscfg = <&syscfg 0x2800>; clocks = <&clock>; resets = <&line 0>;
      vdd33-supply = <&supply>; #phy-cells = <0>; #clock-cells = <0>; %s };
    user { phys = <&port>; };)",
           ulong(registers), ulong(registers), rate, properties.c_str());
  return text;
}

class Phys : public DriverModelTest {
 protected:
  Phys() {
    steps.clear();
    power_result = 0;
    // Starts asserted, so that a 0 proves that the driver released the line.
    reset_line = 1;
    memset(registers, 0, sizeof registers);
  }
  ~Phys() override {
    // Register maps are not freed with their controllers.
    if (uclass *controllers = uclass_find(UCLASS_SYSCON))
      for (udevice &controller : devices(controllers)) free(uclass_priv<syscon_uc_info>(&controller)->regmap);
  }
  // Takes the path of the user's node, not of the PHY, and the index within its phys property.
  phy get(const char *path, int index = 0) {
    phy found{};
    EXPECT_EQ(generic_phy_get_by_index_nodev(ofnode_path(path), index, &found), 0);
    return found;
  }
};

TEST_F(Phys, StayOnFromTheFirstUserToTheLast) {
  // The number 3 comes from the cell after the reference. The inner port has no cells and no
  // compatible string: it takes its number from reg and is served by its parent's driver.
  start(R"(shared: shared { compatible = "test,phy"; #phy-cells = <1>;
             inner: port@5 { reg = <5>; #phy-cells = <0>; }; };
           one { phys = <&shared 3>, <&inner>; }; other { phys = <&shared 3>; }; none { };)");
  phy one = get("/one"), other = get("/other"), inner = get("/one", 1);
  EXPECT_EQ(inner.id, 5u) << "the number is in the port's own node";
  // Both handles name PHY 3, so the second user adds to the counts and the driver is called once.
  // The results are combined with a bitwise or, which is 0 only if both are.
  for (phy *each : {&one, &other}) EXPECT_EQ(generic_phy_init(each) | generic_phy_power_on(each), 0);
  EXPECT_EQ(steps, "i3p3");
  EXPECT_EQ(generic_shutdown_phy(&one), 0);
  EXPECT_EQ(steps, "i3p3");
  // The last user's shutdown turns the power off before the exit. One more shutdown finds nothing
  // in use, calls no driver and still succeeds.
  EXPECT_EQ(generic_shutdown_phy(&other) | generic_shutdown_phy(&other), 0);
  EXPECT_EQ(steps, "i3p3o3e3");
  // A failed power-on isn't counted, so the following exit adds "e5" with no "o5" before it.
  power_result = -EIO;
  EXPECT_EQ(generic_phy_init(&inner), 0);
  EXPECT_EQ(generic_phy_power_on(&inner), -EIO);
  EXPECT_EQ(generic_phy_exit(&inner), 0);
  EXPECT_EQ(steps, "i3p3o3e3i5p5e5");
  // A handle without a device is accepted as doing nothing, so users of an optional PHY need no
  // check of their own.
  phy nobody{};
  EXPECT_EQ(generic_phy_get_by_index_nodev(ofnode_path("/none"), 0, &nobody), -ENOENT);
  EXPECT_EQ(generic_phy_init(&nobody), 0);
}

TEST_F(Phys, UsbPhysAreSetUpForTheirReferenceClock) {
  start(usb2_tree("zq,pll-ppath-tune = <9>; zq,txpreempamp-tune = <2>;"));
  phy port = get("/user");
  // The tuning values are written before init: 9 lands in the field that starts at bit 2, giving
  // 0x24.
  EXPECT_EQ(registers[0x2808 / 4], 9u << 2);
  EXPECT_EQ(registers[0x280c / 4], 2u);
  EXPECT_EQ(generic_phy_init(&port), 0);
  EXPECT_EQ(registers[0x2800 / 4], 2u << 12);
  EXPECT_EQ(reset_line, 0);
  // Puts mode bits in by hand to show that host mode clears them and keeps the clock selection,
  // 0x2000. Device mode then sets 0x60 beside it.
  registers[0x2800 / 4] |= 0x54;
  EXPECT_EQ(generic_phy_set_mode(&port, PHY_MODE_USB_HOST, 0), 0);
  EXPECT_EQ(registers[0x2800 / 4], 2u << 12);
  EXPECT_EQ(generic_phy_set_mode(&port, PHY_MODE_USB_DEVICE, 2), 0);
  EXPECT_EQ(registers[0x2800 / 4], 2u << 12 | 0x60);
  EXPECT_EQ(generic_phy_set_mode(&port, PHY_MODE_PCIE, 0), -EINVAL);
  EXPECT_EQ(generic_phy_exit(&port), 0);
  EXPECT_EQ(reset_line, 1);
}

TEST_F(Phys, OnlyHostsSupplyTheBus) {
  // The same supply serves the PHY and the bus. As init isn't called here, a change of supply_on
  // comes from the bus supply.
  start(usb2_tree("connector { vbus-supply = <&supply>; };"));
  phy port = get("/user");
  for (phy_mode mode : {PHY_MODE_USB_DEVICE, PHY_MODE_USB_HOST}) {
    supply_on = false;
    EXPECT_EQ(generic_phy_set_mode(&port, mode, 0) | generic_phy_power_on(&port), 0);
    EXPECT_EQ(supply_on, mode == PHY_MODE_USB_HOST);
    EXPECT_EQ(generic_phy_power_off(&port), 0);
    EXPECT_FALSE(supply_on);
  }
}

// One and same are two handles for one PHY, so its reset is asserted after the second exit. The
// supply is counted across both PHYs and outlasts the first of them.
TEST_F(Phys, UsbPhysStayOnUntilTheLastUserIsDone) {
  start(usb2_tree("") + R"(neighbour: neighbour { compatible = "zq,vexor25-usb2phy"; zq,syscfg = <&syscfg 0x2400>;
      clocks = <&clock>; resets = <&line 1>; vdd33-supply = <&supply>; #phy-cells = <0>; #clock-cells = <0>; };
    next { phys = <&neighbour>; };)");
  phy one = get("/user"), same = get("/user"), neighbour = get("/next");
  for (phy *each : {&one, &same, &neighbour}) EXPECT_EQ(generic_phy_init(each), 0);
  EXPECT_EQ(generic_phy_exit(&one), 0);
  EXPECT_EQ(reset_line, 0);
  EXPECT_EQ(generic_phy_exit(&same), 0);
  EXPECT_EQ(reset_line, 1);
  EXPECT_TRUE(supply_on) << "both PHYs use it";
  EXPECT_EQ(generic_phy_exit(&neighbour), 0);
  EXPECT_FALSE(supply_on);
}

TEST_F(Phys, InvalidClocksAndTuningValuesAreRejected) {
  // The tuning value 16 costs a message and leaves its register at 0, but the PHY can still be
  // obtained. The 25 MHz clock is what makes init fail, before the reset line is released.
  start(usb2_tree("zq,sqrx-tune = <1>; zq,pll-ppath-tune = <16>;", 25'000'000));
  phy port = get("/user");
  EXPECT_NE(take_output().find("Error getting pll-ppath-tune property (0)\n"), std::string::npos);
  EXPECT_EQ(registers[0x2808 / 4], 0u);
  EXPECT_EQ(generic_phy_init(&port), -EINVAL);
  EXPECT_NE(take_output().find("invalid phyref clk rate\n"), std::string::npos);
  EXPECT_EQ(reset_line, 1);
}

}  // namespace

DRIVER(noting_phy) = {.name = "noting_phy", .id = UCLASS_PHY, .of_match = noting_ids, .ops = &noting_ops};
DRIVER(test_phy_supply) = {
    .name = "test_phy_supply", .id = UCLASS_REGULATOR, .of_match = supply_ids, .ops = &supply_ops};
DRIVER(test_phy_reset) = {.name = "test_phy_reset", .id = UCLASS_RESET, .of_match = line_ids, .ops = &line_ops};

}  // namespace tarn
