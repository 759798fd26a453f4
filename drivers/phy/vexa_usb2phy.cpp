// The SoC's two USB 2 PHYs. Their registers are part of the system configuration block. Each also offers a clock of
// 48 MHz to other USB blocks.
#include <span>

#include "common/console/log.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// What a PHY can be used for. It decides in vexa_usb2phy_set_mode() which control bits are
// written.
enum vexa_usb2phy_mode { USB2_MODE_HOST_ONLY = 1, USB2_MODE_DRD = 3, USB2_MODE_OTG = 4 };

struct vexor2_usb2phy_hw_data {
  // The mask is not shifted yet: 7 at position 12 covers the bits 0x7000.
  u32 phyrefsel_mask, phyrefsel_bitpos;  // the field for the rate of the reference clock
  // cr_offset also serves as the key: find_registers() picks the row whose cr_offset equals the
  // offset in the device tree.
  u32 cr_offset, trim1_offset, trim2_offset;
  vexa_usb2phy_mode valid_mode;
};

constexpr vexor2_usb2phy_hw_data vexor25_usb2phy_hwdata[] = {
    {7, 4, 0x2400, 0x240c, 0x2410, USB2_MODE_HOST_ONLY},
    {7, 12, 0x2800, 0x2808, 0x280c, USB2_MODE_DRD},
};
constexpr vexor2_usb2phy_hw_data vexor21_usb2phy_hwdata[] = {
    {7, 4, 0x2400, 0x240c, 0x2410, USB2_MODE_HOST_ONLY},
    {7, 4, 0x2800, 0x2808, 0x280c, USB2_MODE_OTG},
};
enum Soc : ulong { kVexor25, kVexor21 };

struct vexa_usb2phy {
  udevice *dev;
  struct regmap *regmap;
  struct clk clk;
  reset_ctl reset;
  udevice *vdd33, *vdda18, *vbus;  // the last two may be missing
  // Set by vexa_usb2phy_set_mode(), read by switch_vbus().
  bool is_device;
  // Also read by the other PHY in needed_by_other(), before it switches off a supply.
  uint init;  // number of users
  const vexor2_usb2phy_hw_data *hw_data;
};

// --- Tuning of the line drivers ---

struct Tuning {
  const char *property;  // without the "zq," prefix
  // `trim` 0 stands for the register at trim1_offset, 1 for the one at trim2_offset. `low` and
  // `high` are the first and last bit, both included.
  u8 trim, low, high;    // register and bits
  // The largest value of the field, not shifted: bits 2 to 5 give (2 << 3) - 1 = 15, and the
  // single bit 2 to 2 gives 1.
  u32 mask() const { return (2u << (high - low)) - 1; }
};
constexpr Tuning kTunings[] = {
    {"pll-ipath-tune", 0, 0, 1},     {"pll-ppath-tune", 0, 2, 5}, {"comp-dis-tune", 0, 6, 8},
    {"sqrx-tune", 0, 9, 11},         {"vdatref-tune", 0, 12, 13}, {"otg-tune", 0, 14, 16},
    {"txhsxv-tune", 0, 17, 18},      {"txfsls-tune", 0, 19, 22},  {"txvref-tune", 0, 23, 26},
    {"txrise-tune", 0, 27, 28},      {"txres-tune", 0, 29, 30},   {"txpreempamp-tune", 1, 0, 1},
    {"txpreemppulse-tune", 1, 2, 2},
};

// The mask covers the fields named in the device tree, so that the others keep what is in the
// register.
struct TrimFields {
  u32 mask, value;
};

// A value out of range is an error in the device tree: then all values are ignored, and the PHY keeps its current
// tuning.
int read_tuning(const vexa_usb2phy *phy, TrimFields (&trims)[2]) {
  bool usable = true;
  for (const Tuning &tuning : kTunings) {
    char name[32];
    snprintf(name, sizeof name, "zq,%s", tuning.property);
    // An absent property is no error: its field stays out of the mask.
    if (!dev_read_prop(phy->dev, name)) continue;
    u32 value;
    int err = dev_read_u32(phy->dev, name, &value);
    if (err || value > tuning.mask()) dev_err(phy->dev, "Error getting %s property (%d)\n", tuning.property, err);
    if (err) return err;
    // The loop goes on, so that further bad values are reported in the same run.
    if (value > tuning.mask()) usable = false;
    // "pll-ppath-tune" = 3 adds 15 << 2 = 0x3c to the mask and 3 << 2 = 0x0c to the value.
    trims[tuning.trim].mask |= tuning.mask() << tuning.low;
    trims[tuning.trim].value |= value << tuning.low;
  }
  // Empty masks make tune() skip both registers. The result is still 0, so the probe continues.
  if (!usable) trims[0] = trims[1] = {};
  return 0;
}

// Needs the regmap and hw_data, so find_registers() must have run.
int tune(const vexa_usb2phy *phy) {
  TrimFields trims[2] = {};
  if (int err = read_tuning(phy, trims)) return err;
  const u32 offsets[] = {phy->hw_data->trim1_offset, phy->hw_data->trim2_offset};
  for (int i = 0; i < 2; i++) {
    if (!trims[i].mask) continue;
    int err = regmap_update_bits(phy->regmap, offsets[i], trims[i].mask, trims[i].value);
    if (!err) continue;
    dev_err(phy->dev, "can't set usb2phytrim%d (%d)\n", i + 1, err);
    return err;
  }
  return 0;
}

// --- Clock and power ---

int vexa_usb2phy_clk_enable(vexa_usb2phy *phy) {
  if (int err = clk_enable(&phy->clk)) {
    dev_err(phy->dev, "could not enable clock: %d\n", err);
    return err;
  }
  // The order matters: a rate's position is the value written to the register. 24 MHz is at
  // position 2, so with the field at bit 12, 0x2000 is written under the mask 0x7000.
  constexpr ulong kRates[] = {19'200'000, 20'000'000, 24'000'000};
  ulong rate = clk_get_rate(&phy->clk);
  // Stays in place if the clock runs at none of the listed rates.
  int err = -EINVAL;
  for (u32 selection = 0; selection < std::size(kRates); selection++) {
    if (rate != kRates[selection]) continue;
    const vexor2_usb2phy_hw_data *hw = phy->hw_data;
    err = regmap_update_bits(phy->regmap, hw->cr_offset, hw->phyrefsel_mask << hw->phyrefsel_bitpos,
                             selection << hw->phyrefsel_bitpos);
    if (!err) return 0;
    dev_err(phy->dev, "can't set phyrefclksel (%d)\n", err);
  }
  if (err == -EINVAL) dev_err(phy->dev, "invalid phyref clk rate\n");
  // A failed call leaves no enable behind, so callers must not disable the clock after an error.
  clk_disable(&phy->clk);
  return err;
}

// Both PHYs may share a supply, and SCMI supplies don't count their users.
bool needed_by_other(const vexa_usb2phy *phy, udevice *supply) {
  for (udevice &other : devices(phy->dev->uclass)) {
    // Inactive devices are skipped before their private data is read. The same driver is required
    // because that data is then taken to be a vexa_usb2phy.
    if (&other == phy->dev || other.driver != phy->dev->driver || !device_active(&other)) continue;
    const auto *usb2phy = priv<vexa_usb2phy>(&other);
    if (usb2phy->init && (usb2phy->vdd33 == supply || usb2phy->vdda18 == supply)) return true;
  }
  return false;
}

// Returns 0 without switching if the supply is missing or the other PHY is using it.
int disable_supply(const vexa_usb2phy *phy, udevice *supply) {
  return supply && !needed_by_other(phy, supply) ? regulator_set_enable_if_allowed(supply, false) : 0;
}

int enable_regulators(const vexa_usb2phy *phy) {
  int err = regulator_set_enable_if_allowed(phy->vdd33, true);
  if (!err && phy->vdda18) {
    err = regulator_set_enable_if_allowed(phy->vdda18, true);
    // Undoes the first step, but leaves vdd33 on if the other PHY needs it.
    if (err) disable_supply(phy, phy->vdd33);
  }
  if (err) dev_err(phy->dev, "can't enable regulators (%d)\n", err);
  return err;
}

// Switches off in the reverse order of enable_regulators(). If vdda18 fails, vdd33 stays on.
int disable_regulators(const vexa_usb2phy *phy) {
  int err = disable_supply(phy, phy->vdda18);
  if (!err) err = disable_supply(phy, phy->vdd33);
  if (err) dev_err(phy->dev, "can't disable regulators (%d)\n", err);
  return err;
}

// --- PHY operations ---

vexa_usb2phy *priv_of(const phy *phy) { return priv<vexa_usb2phy>(phy->dev); }

int vexa_usb2phy_init(phy *phy) {
  vexa_usb2phy *usb2phy = priv_of(phy);
  // The PHY class counts users for each port number, while this counts for the whole device: two
  // port numbers of one PHY reach this function separately but share its clock, supplies and
  // reset.
  if (usb2phy->init) {
    usb2phy->init++;
    return 0;
  }
  // Supplies, then clock, then reset. A failure undoes the earlier steps in reverse.
  if (int err = enable_regulators(usb2phy)) return err;
  if (int err = vexa_usb2phy_clk_enable(usb2phy)) {
    dev_err(phy->dev, "could not enable clock: %d\n", err);
    disable_regulators(usb2phy);
    return err;
  }
  // The PHY takes over its settings during the reset. Afterwards, its own clock needs 75 us to become stable; until
  // then, the USB controller must not be accessed.
  if (int err = reset_pulse(&usb2phy->reset, 10)) {
    dev_err(phy->dev, "can't release reset (%d)\n", err);
    clk_disable(&usb2phy->clk);
    disable_regulators(usb2phy);
    return err;
  }
  // Covers the 75 us with some margin, before the caller can go on to the controller.
  udelay(100);
  // Set last: until then, this PHY doesn't count as a user of the shared supplies.
  usb2phy->init = 1;
  return 0;
}

int vexa_usb2phy_exit(phy *phy) {
  vexa_usb2phy *usb2phy = priv_of(phy);
  if (!usb2phy->init) {
    dev_err(phy->dev, "Invalid ref-count for phy\n");
    return -EINVAL;
  }
  // Earlier users just leave; the last one stops the clock, releases the supplies and leaves the
  // PHY in reset.
  if (--usb2phy->init) return 0;
  if (int err = clk_disable(&usb2phy->clk)) return err;
  if (int err = disable_regulators(usb2phy)) return err;
  return reset_assert(&usb2phy->reset);
}

// A device gets VBUS from its host.
int switch_vbus(const vexa_usb2phy *phy, bool on) {
  // The mode must be set before power-on and stay the same until power-off. A change to device
  // mode in between would leave VBUS switched on.
  return phy->is_device ? 0 : regulator_set_enable_if_allowed(phy->vbus, on);
}
// Power-on and power-off concern VBUS alone; the PHY's own supplies belong to init and exit.
int vexa_usb2phy_phy_power_on(phy *phy) { return switch_vbus(priv_of(phy), true); }
int vexa_usb2phy_phy_power_off(phy *phy) { return switch_vbus(priv_of(phy), false); }

int vexa_usb2phy_set_mode(phy *phy, phy_mode mode, int submode) {
  constexpr u32 kBit2 = 1 << 2, kBit4 = 1 << 4, kBit5 = 1 << 5, kBit6 = 1 << 6;
  vexa_usb2phy *usb2phy = priv_of(phy);
  vexa_usb2phy_mode role = usb2phy->hw_data->valid_mode;
  // The default clears bit 2 and leaves the rest alone. A USB2_MODE_OTG PHY gets just this, as
  // host and as device.
  u32 mask = kBit2, value = 0;
  if (mode == PHY_MODE_USB_HOST) {
    if (role == USB2_MODE_DRD) {
      // The mask is 0x54: bits 6 and 2 are cleared, and bit 4 follows `submode`.
      mask = kBit6 | kBit4 | kBit2;
      value = submode ? kBit4 : 0;
    }
  } else if (mode == PHY_MODE_USB_DEVICE) {
    if (role != USB2_MODE_OTG) {
      // The mask is 0x74. Bit 5 is set and bits 4 and 2 are cleared; bit 6 follows `submode`.
      mask = kBit6 | kBit5 | kBit4 | kBit2;
      value = submode ? kBit6 | kBit5 : kBit5;
    }
  } else {
    // The variants for one speed, such as PHY_MODE_USB_HOST_HS, are refused too. Nothing has been
    // changed at this point.
    return -EINVAL;
  }
  usb2phy->is_device = mode == PHY_MODE_USB_DEVICE;
  int err = regmap_update_bits(usb2phy->regmap, usb2phy->hw_data->cr_offset, mask, value);
  if (err) dev_err(phy->dev, "can't set usb2phycr (%d)\n", err);
  return err;
}

// --- The driver ---

int vexa_usb2phy_bind(udevice *dev) {
  // Binds a second device to the same node, as a child of this one. It provides the 48 MHz clocks,
  // and phy_above() relies on this parentage.
  return device_bind_driver_to_node(dev, "vexa-usb2phy-clk", dev->name, dev_ofnode(dev), nullptr);
}

int find_registers(udevice *dev, vexa_usb2phy *phy) {
  phy->regmap = syscon_regmap_lookup_by_phandle(dev, "zq,syscfg");
  if (is_error(phy->regmap)) {
    dev_err(dev, "unable to find regmap\n");
    return pointer_error(phy->regmap);
  }
  u32 offset;
  // The property holds the phandle of the register block, followed by the offset of this PHY's
  // control register.
  if (int err = dev_read_u32_index(dev, "zq,syscfg", 1, &offset)) {
    dev_err(dev, "Can't get sysconfig phycr offset (%d)\n", err);
    return err;
  }
  std::span<const vexor2_usb2phy_hw_data> rows = vexor25_usb2phy_hwdata;
  // Both tables use the same offsets, so the chip must be known first: 0x2800 means USB2_MODE_DRD
  // on one and USB2_MODE_OTG on the other.
  if (dev_get_driver_data(dev) == kVexor21) rows = vexor21_usb2phy_hwdata;
  for (const auto &row : rows)
    if (row.cr_offset == offset) phy->hw_data = &row;
  if (phy->hw_data) return 0;
  dev_err(dev, "can't get matching vexor2_usb2_of_data\n");
  return -EINVAL;
}

int find_supplies(udevice *dev, vexa_usb2phy *phy) {
  // vdd33 is required, whereas vdda18 may be missing.
  if (int err = device_get_supply_regulator(dev, "vdd33-supply", &phy->vdd33)) {
    dev_err(dev, "Can't get vdd33-supply regulator\n");
    return err;
  }
  int err = device_get_supply_regulator(dev, "vdda18-supply", &phy->vdda18);
  return err == -ENOENT ? 0 : err;
}

// The supply for the plug (VBUS) is described in the connector's node.
int find_vbus(udevice *dev, vexa_usb2phy *phy) {
  ofnode connector = dev_read_subnode(dev, "connector");
  u32 phandle;
  // No connector, or one without "vbus-supply", is accepted, and `vbus` isn't set.
  if (!ofnode_valid(connector) || ofnode_read_u32(connector, "vbus-supply", &phandle)) return 0;
  int err = uclass_get_device_by_phandle_id(UCLASS_REGULATOR, phandle, &phy->vbus);
  if (err) dev_err(dev, "Can't get vbus regulator\n");
  return err;
}

// Looks up resources and writes the tuning, but starts nothing: supplies, clock and reset wait for
// vexa_usb2phy_init(), whose reset makes the PHY take over the tuning.
int vexa_usb2phy_probe(udevice *dev) {
  auto *phy = priv<vexa_usb2phy>(dev);
  phy->dev = dev;
  if (int err = find_registers(dev, phy)) return err;
  if (int err = clk_get_by_index(dev, 0, &phy->clk)) return err;
  if (int err = reset_get_by_index(dev, 0, &phy->reset)) return err;
  if (int err = find_supplies(dev, phy)) return err;
  if (int err = tune(phy)) {
    dev_err(dev, "can't set tuning parameters: %d\n", err);
    return err;
  }
  return find_vbus(dev, phy);
}

// There is no of_xlate, so the class's default applies: a reference has at most one argument.
constexpr phy_ops vexa_usb2phy_ops = {
    .init = vexa_usb2phy_init,
    .exit = vexa_usb2phy_exit,
    .power_on = vexa_usb2phy_phy_power_on,
    .power_off = vexa_usb2phy_phy_power_off,
    .set_mode = vexa_usb2phy_set_mode,
};
constexpr udevice_id vexa_usb2phy_ids[] = {{"zq,vexor25-usb2phy", kVexor25}, {"zq,vexor21-usb2phy", kVexor21}, {}};

// --- The clock of 48 MHz ---

// The output "48m", the only one with a gate. Outputs 0 and 1 are its children: enabling them enables it, too.
constexpr ulong kClk48Number = kClockNumberMask;

struct usb2phy_clk48 {
  // outputs[0] is "48m", whose name the other two use to name their parent. The array must have as
  // many elements as kOutputs.
  struct Output {
    struct clk clk;
    char name[48];
  } outputs[3];
};

// The clock devices are descendants of the PHY's device.
vexa_usb2phy *phy_above(const clk *clock) {
  // An output's own device lies below the clock provider, which lies below the PHY, so the number
  // of steps varies.
  const udevice *dev = clock->dev;
  while (dev && device_get_uclass_id(dev) != UCLASS_PHY) dev = dev->parent;
  return dev ? priv<vexa_usb2phy>(dev) : nullptr;
}

ulong clk48_get_rate(clk *) { return 48'000'000; }

int clk48_enable(clk *clock) {
  vexa_usb2phy *phy = phy_above(clock);
  // For outputs 0 and 1 there is nothing to do here. The gate needs the PHY's input clock and its
  // rate selection, but not vexa_usb2phy_init(), so the 48 MHz clock can be used while the PHY has
  // no users.
  return phy && clk_get_id(clock) == kClk48Number ? vexa_usb2phy_clk_enable(phy) : 0;
}

int clk48_disable(clk *clock) {
  vexa_usb2phy *phy = phy_above(clock);
  return phy && clk_get_id(clock) == kClk48Number ? clk_disable(&phy->clk) : 0;
}

// Also called for the clocks that this function registers, which need no set-up of their own.
int usb2phy_clk48_probe(udevice *dev) {
  // clk_register() below names this same driver, so the probe also runs for the outputs. Their
  // parent is a clock, not a PHY, which ends the recursion.
  if (device_get_uclass_id(dev->parent) != UCLASS_PHY) return 0;
  constexpr struct {
    const char *name;
    ulong number;
  } kOutputs[] = {{"48m", kClk48Number}, {"0", 0}, {"1", 1}};
  auto &outputs = priv<usb2phy_clk48>(dev)->outputs;
  for (size_t i = 0; i < std::size(kOutputs); i++) {
    auto &[clock, name] = outputs[i];
    // For a device called "phy", the names are "phy.48m", "phy.0" and "phy.1".
    snprintf(name, sizeof name, "%s.%s", dev->name, kOutputs[i].name);
    clock.id = clk_provider_id(dev, kOutputs[i].number);
    // "48m" must be registered first, because the other two refer to it as their parent by name.
    if (int err = clk_register(&clock, "vexa-usb2phy-clk", name, i ? outputs[0].name : dev->name)) {
      // Removes the outputs registered before the failure.
      device_chld_unbind(dev, nullptr);
      return err;
    }
  }
  return 0;
}

constexpr clk_ops vexa_usb2phy_clk48_ops = {
    .get_rate = clk48_get_rate,
    .enable = clk48_enable,
    .disable = clk48_disable,
};

}  // namespace

DRIVER(vexa_usb2phy) = {
    .name = "vexa-usb2phy",
    .id = UCLASS_PHY,
    .of_match = vexa_usb2phy_ids,
    .bind = vexa_usb2phy_bind,
    .probe = vexa_usb2phy_probe,
    .priv_auto = sizeof(vexa_usb2phy),
    .ops = &vexa_usb2phy_ops,
};

// Has no of_match: devices get this driver by its name, from vexa_usb2phy_bind() and from
// clk_register().
DRIVER(vexa_usb2phy_clk) = {
    .name = "vexa-usb2phy-clk",
    .id = UCLASS_CLK,
    .probe = usb2phy_clk48_probe,
    .priv_auto = sizeof(usb2phy_clk48),
    .ops = &vexa_usb2phy_clk48_ops,
};

}  // namespace tarn
