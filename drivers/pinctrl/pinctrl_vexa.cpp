// The SoC's pin controller: binds the GPIO banks below its node, and gives pins their function, drive and timing from
// the "pinmux" cells of a device's pin settings.
#include "common/console/log.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/gpio/gpio.h"
#include "drivers/gpio/vexa_gpio.h"
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using namespace vexa_gpio_regs;

// Turns "pinmux" cells into register settings, and register contents back into text. Binding
// creates a device for each enabled GPIO bank and hands it the controller's feature flags, which
// later decide whether access checks and timing registers apply to that bank. Applying a state
// walks the groups below a settings device, decodes each cell into port, line and function, and
// writes that bank's registers. Queries number the pins through all banks instead, and both paths
// pass the same access check before they touch a line's configuration.
Mmio registers(udevice *bank) { return priv<vexa_gpio_priv>(bank)->regs; }

// Register field values for one line. Mode and af come from each cell; the rest comes from the
// group's properties and applies to all its pins.
struct vexa_gpio_ctl {
  u32 mode, af;
  u32 speed, otype, pupd;
  u32 delay_path, clk_edge, clk_type, retime, delay;

  // Four of these values share a register with one bit each, so a larger one would spill over: a
  // clk_edge of 2, shifted by 1, would set the bit of clk_type.
  bool valid_timing() const { return delay_path <= 1 && clk_edge <= 1 && clk_type <= 1 && retime <= 1 && delay <= 13; }
};

// One entry of "pinmux".
struct PinmuxCell {
  u32 cell;
  u32 port() const { return cell >> 12 & 0x1f; }
  u32 line() const { return cell >> 8 & 0xf; }
  u32 function() const { return cell & 0xff; }
};

constexpr u32 kFirstAlternate = 1, kAnalog = 17;

// Function 0 is an input, 1 to 16 are the alternate functions 0 to 15, 17 is analog, and anything
// above is an output. `af` is cleared first because the caller reuses `ctl` for the next cell.
void decode_function(u32 function, vexa_gpio_ctl *ctl) {
  ctl->af = 0;
  if (!function) {
    ctl->mode = VEXA_GPIO_MODE_IN;
  } else if (function < kAnalog) {
    ctl->mode = VEXA_GPIO_MODE_AF;
    ctl->af = function - kFirstAlternate;
  } else {
    ctl->mode = function == kAnalog ? VEXA_GPIO_MODE_AN : VEXA_GPIO_MODE_OUT;
  }
}

vexa_gpio_ctl read_settings(ofnode node) {
  // A missing number counts as 0, which passes the range checks in configure_line.
  auto number = [node](const char *name) { return ofnode_read_u32_default(node, name, 0); };
  vexa_gpio_ctl ctl{};
  ctl.speed = number("slew-rate");
  ctl.otype = ofnode_read_bool(node, "drive-open-drain") ? VEXA_GPIO_OTYPE_OD : VEXA_GPIO_OTYPE_PP;
  // If a group asks for both pulls, pull-up wins.
  ctl.pupd = ofnode_read_bool(node, "bias-pull-up")     ? VEXA_GPIO_PUPD_UP
             : ofnode_read_bool(node, "bias-pull-down") ? VEXA_GPIO_PUPD_DOWN
                                                        : VEXA_GPIO_PUPD_NO;
  ctl.delay_path = number("zq,io-delay-path");
  ctl.clk_edge = number("zq,io-clk-edge");
  ctl.clk_type = number("zq,io-clk-type");
  ctl.retime = number("zq,io-retime");
  ctl.delay = number("zq,io-delay");
  return ctl;
}

// Tests only the protections that the bank's feature flags announce; other banks pass without a
// register read.
int vexa_pinctrl_get_access(udevice *bank, uint line) {
  ulong features = dev_get_driver_data(bank);
  if (features & VEXA_GPIO_SECURE_CONTROL && registers(bank).get(seccfgr.of(line))) return -EACCES;
  return features & VEXA_GPIO_RIF_CONTROL && !vexa_gpio_rif_valid(registers(bank), line) ? -EACCES : 0;
}

int configure_line(udevice *bank, uint line, const vexa_gpio_ctl &ctl, const char *owner) {
  Mmio regs = registers(bank);
  if (int err = vexa_pinctrl_get_access(bank, line)) {
    dev_err(bank, "Failed to get secure IO %s %d @ %p\n", uclass_priv<gpio_dev_priv>(bank)->bank_name, line,
            reinterpret_cast<void *>(regs.base()));
    return err;
  }
  // Speed and timing are checked before the first write, so that refused settings leave the line's
  // registers as they were.
  if (ctl.speed > VEXA_GPIO_SPEED_100M) return -EINVAL;
  bool has_timing = dev_get_driver_data(bank) & VEXA_GPIO_IO_SYNC_CONTROL;
  if (has_timing && !ctl.valid_timing()) return -EINVAL;

  // The alternate function comes before the mode that uses it.
  regs.set(afr.of(line), ctl.af);
  regs.set(moder.of(line), ctl.mode);
  regs.set(ospeedr.of(line), ctl.speed);
  regs.set(pupdr.of(line), ctl.pupd);
  regs.set(otyper.of(line), ctl.otype);
  if (has_timing) {
    // For example, delay_path 1 and retime 1 with the others 0 give binary 1001.
    regs.set(advcfgr.of(line), ctl.delay_path | ctl.clk_edge << 1 | ctl.clk_type << 2 | ctl.retime << 3);
    regs.set(delayr.of(line), ctl.delay);
  }
  return gpio_relabel(bank, line, owner);
}

int configure_group(ofnode group, const char *owner) {
  constexpr int kMostCells = 70;
  int size = ofnode_read_size(group, "pinmux");
  if (size < 0) return size;
  int count = size / int(sizeof(u32));
  // Must come before the read, because the array has a fixed size: 280 bytes of property fill it
  // exactly.
  if (count > kMostCells) return -EINVAL;
  u32 cells[kMostCells];
  if (int err = ofnode_read_u32_array(group, "pinmux", cells, count)) return err;

  vexa_gpio_ctl ctl = read_settings(group);
  for (u32 value : std::span(cells, count)) {
    PinmuxCell cell{value};
    decode_function(cell.function(), &ctl);
    udevice *bank;
    // The port is used as the sequence number of a GPIO bank, so the numbering of the banks must
    // agree with the cells.
    if (int err = uclass_get_device_by_seq(UCLASS_GPIO, cell.port(), &bank)) return err;
    if (int err = configure_line(bank, cell.line(), ctl, owner)) return err;
  }
  return 0;
}

// Stops at the first error. Pins that were configured before it keep their new settings.
int vexa_pinctrl_set_state(udevice *, udevice *config) {
  for (ofnode group : ofnode_subnodes(dev_ofnode(config)))
    if (int err = configure_group(group, config->name)) return err;
  return 0;
}

// Pins are numbered consecutively through all banks, in the order of the device tree.
struct Pin {
  udevice *bank;
  uint line;
};

Pin find_pin(udevice *dev, uint selector) {
  for (udevice &child : children(dev)) {
    // A bank that fails to probe takes up no numbers. vexa_pinctrl_get_pins_count must skip the
    // same banks, or its count and the selectors would no longer match.
    if (device_get_uclass_id(&child) != UCLASS_GPIO || device_probe(&child)) continue;
    uint count = uclass_priv<gpio_dev_priv>(&child)->gpio_count;
    if (selector < count) return {&child, selector};
    selector -= count;
  }
  // A null bank tells the caller that the selector is past the last pin.
  return {};
}

int vexa_pinctrl_get_pins_count(udevice *dev) {
  int count = 0;
  for (udevice &child : children(dev))
    if (device_get_uclass_id(&child) == UCLASS_GPIO && !device_probe(&child))
      count += uclass_priv<gpio_dev_priv>(&child)->gpio_count;
  return count;
}

// The string is valid until the next call.
const char *vexa_pinctrl_get_pin_name(udevice *dev, uint selector) {
  static char name[16];
  Pin pin = find_pin(dev, selector);
  if (!pin.bank) return "Error";
  snprintf(name, sizeof name, "%s%d", uclass_priv<gpio_dev_priv>(pin.bank)->bank_name, pin.line);
  return name;
}

int vexa_pinctrl_get_pin_muxing(udevice *dev, uint selector, char *buf, int size) {
  constexpr const char *kSpeeds[] = {"Low speed", "Medium speed", "High speed", "Very-high speed"};
  constexpr const char *kPulls[] = {"", "pull-up", "pull-down", ""};
  constexpr const char *kOutputs[] = {"push-pull", "open-drain"};
  Pin pin = find_pin(dev, selector);
  if (!pin.bank) return -ENODEV;
  // Comes before the register reads below. A refused line still counts as success, with the
  // refusal in the text.
  if (vexa_pinctrl_get_access(pin.bank, pin.line)) {
    snprintf(buf, size, "NO ACCESS");
    return 0;
  }
  Mmio regs = registers(pin.bank);
  // The fields index the tables directly, so a table needs an entry for each value its field can
  // hold; this is why kPulls has a fourth, empty one.
  const char *speed = kSpeeds[regs.get(ospeedr.of(pin.line))], *pull = kPulls[regs.get(pupdr.of(pin.line))],
             *output = kOutputs[regs.get(otyper.of(pin.line))], *label;
  int function = gpio_get_raw_function(pin.bank, pin.line, &label);
  switch (function) {
    case GPIOF_INPUT: snprintf(buf, size, "gpio input %s %s", pull, label ?: ""); break;
    case GPIOF_OUTPUT: snprintf(buf, size, "gpio output %s %s %s %s", output, pull, label ?: "", speed); break;
    case GPIOF_UNUSED: snprintf(buf, size, "analog"); break;
    case GPIOF_FUNC:
      snprintf(buf, size, "alt function %d %s %s %s", regs.get(afr.of(pin.line)), output, pull, speed);
      break;
    default: snprintf(buf, size, "unknown"); break;
  }
  return 0;
}

int vexa_pinctrl_bind(udevice *dev) {
  const driver *gpio_driver = lists_driver_lookup_name("gpio_vexa");
  if (!gpio_driver) return -ENOENT;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    // The class skips "gpio-controller" nodes when it creates settings devices, so a node doesn't
    // become both.
    if (!ofnode_read_bool(node, "gpio-controller") || !ofnode_is_enabled(node)) continue;
    const char *name = ofnode_get_name(node);
    if (!name) return -EINVAL;
    // Passes on the controller's own driver data, which the access and timing checks later read
    // from the bank.
    if (int err = device_bind_with_driver_data(dev, gpio_driver, name, dev_get_driver_data(dev), node, nullptr))
      return err;
  }
  return 0;
}

// Operations that aren't listed stay null, which the class reports as -ENOSYS.
constexpr pinctrl_ops vexa_pinctrl_ops = {
    .get_pins_count = vexa_pinctrl_get_pins_count,
    .get_pin_name = vexa_pinctrl_get_pin_name,
    .set_state = vexa_pinctrl_set_state,
    .get_pin_muxing = vexa_pinctrl_get_pin_muxing,
};

// All features that a GPIO bank of this SoC can have.
constexpr ulong vexa_pinctrl_sec_iosync = VEXA_GPIO_SECURE_CONTROL | VEXA_GPIO_IO_SYNC_CONTROL | VEXA_GPIO_RIF_CONTROL;

constexpr udevice_id vexa_pinctrl_ids[] = {
    {"zq,vexor257-pinctrl", vexa_pinctrl_sec_iosync},
    {"zq,vexor257-z-pinctrl", vexa_pinctrl_sec_iosync},
    {},
};

}  // namespace

DRIVER(pinctrl_vexa) = {
    .name = "pinctrl_vexa",
    .id = UCLASS_PINCTRL,
    .of_match = vexa_pinctrl_ids,
    .bind = vexa_pinctrl_bind,
    .ops = &vexa_pinctrl_ops,
};

}  // namespace tarn
