// GPIO banks of the SoC. Each line may belong to the secure world or to another processor. While a shared line is
// requested, we hold its semaphore.
#include "drivers/gpio/vexa_gpio.h"

#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using namespace vexa_gpio_regs;

// Operates a bank's lines through its registers, subject to three checks: whether the line exists,
// whether it is secure, and whether the firewall grants it to us. A request makes all three, while
// setting or reading a line repeats only the first and leaves it to the class to refuse
// unrequested lines. For a shared line, the firewall check also takes the semaphore, which is
// given back when the line is freed or the bank removed. The probe function fills in the registers
// and the mask of existing lines that everything else relies on.
struct LineFirewall {  // one block for each line
  static constexpr u32 offset = 0x50, stride = 8;
  static constexpr Reg32 configuration{0}, semaphore{4};
  static constexpr Bit filtered{configuration, 0};
  static constexpr Bit shared{configuration, 1};
  static constexpr Field owner{configuration, 5, 4};
  static constexpr Bit shared_with_us{configuration, 17};
  static constexpr Bit taken{semaphore, 0};
  static constexpr Field holder{semaphore, 5, 4};
};

Mmio firewall(Mmio bank, uint line) { return Mmio{bank.base() + LineFirewall::offset + LineFirewall::stride * line}; }

void release(Mmio bank, uint line) {
  Mmio regs = firewall(bank, line);
  // These are the conditions under which vexa_gpio_rif_valid uses the semaphore. For other lines,
  // it is left alone.
  if (regs.get(LineFirewall::filtered) && regs.get(LineFirewall::shared) && regs.get(LineFirewall::shared_with_us))
    regs.write(LineFirewall::semaphore, 0);
}

Mmio registers(udevice *dev) { return priv<vexa_gpio_priv>(dev)->regs; }
bool has(udevice *dev, vexa_gpio_features feature) { return dev_get_driver_data(dev) & feature; }
bool is_mapped(udevice *dev, uint line) {
  // The comparison comes first because shifting by the width of the type or more is undefined.
  return line < kVexaGpiosPerBank && priv<vexa_gpio_priv>(dev)->gpio_range >> line & 1;
}
bool is_secure(udevice *dev, uint line) {
  // Variants without secure control never have the register read; all their lines count as
  // non-secure.
  return has(dev, VEXA_GPIO_SECURE_CONTROL) && registers(dev).get(seccfgr.of(line));
}

void drive(Mmio regs, uint line, bool high) { regs.write(bsrr, 1u << (high ? line : line + 16)); }

int refuse(udevice *dev, uint line, const char *what) {
  dev_err(dev, "Failed to %s IO %s %d @ %p\n", what, uclass_priv<gpio_dev_priv>(dev)->bank_name, line,
          reinterpret_cast<void *>(registers(dev).base()));
  return -EACCES;
}

int request(udevice *dev, uint line, const char *label) {
  if (!is_mapped(dev, line)) return -ENXIO;
  if (is_secure(dev, line)) return refuse(dev, line, "get secure");
  // Comes last because it may take the semaphore, which a later refusal would have to give back.
  if (has(dev, VEXA_GPIO_RIF_CONTROL) && !vexa_gpio_rif_valid(registers(dev), line))
    return refuse(dev, line, "acquire RIF access on");
  return 0;
}

int rfree(udevice *dev, uint line) {
  if (has(dev, VEXA_GPIO_RIF_CONTROL)) release(registers(dev), line);
  return 0;
}

int direction_input(udevice *dev, uint line) {
  if (!is_mapped(dev, line)) return -ENXIO;
  registers(dev).set(moder.of(line), VEXA_GPIO_MODE_IN);
  return 0;
}

int direction_output(udevice *dev, uint line, int value) {
  if (!is_mapped(dev, line)) return -ENXIO;
  drive(registers(dev), line, value);  // first, so that the line never has the wrong level
  registers(dev).set(moder.of(line), VEXA_GPIO_MODE_OUT);
  return 0;
}

// Reads the level from idr whatever the line's mode, whereas get_flags reports an output's level
// from odr.
int get_value(udevice *dev, uint line) { return is_mapped(dev, line) ? int(registers(dev).get(idr.of(line))) : -ENXIO; }

int set_value(udevice *dev, uint line, int value) {
  if (!is_mapped(dev, line)) return -ENXIO;
  drive(registers(dev), line, value);
  return 0;
}

int get_function(udevice *dev, uint line) {
  // Not an error, so that gpio_get_status can still describe a line that the package lacks.
  if (!is_mapped(dev, line)) return GPIOF_UNKNOWN;
  if (is_secure(dev, line)) return GPIOF_PROTECTED;
  if (has(dev, VEXA_GPIO_RIF_CONTROL) && !vexa_gpio_rif_valid(registers(dev), line)) return GPIOF_PROTECTED;
  switch (registers(dev).get(moder.of(line))) {
    case VEXA_GPIO_MODE_IN: return GPIOF_INPUT;
    case VEXA_GPIO_MODE_OUT: return GPIOF_OUTPUT;
    // Analog mode stands for an unused line. The remaining mode, the alternate function, falls to
    // the default.
    case VEXA_GPIO_MODE_AN: return GPIOF_UNUSED;
    default: return GPIOF_FUNC;
  }
}

// The class has already inverted GDF_OUT_ACTIVE for active-low lines, so GDF_ACTIVE_LOW is ignored
// here. Without a direction flag, the mode stays as it is.
int set_flags(udevice *dev, uint line, ulong flags) {
  if (!is_mapped(dev, line)) return -ENXIO;
  Mmio regs = registers(dev);
  if (flags & GDF_OUT) {
    // The output type and level are set before the mode, so that the line doesn't start driving
    // with old settings.
    regs.set(otyper.of(line), flags & GDF_OPEN_DRAIN ? VEXA_GPIO_OTYPE_OD : VEXA_GPIO_OTYPE_PP);
    drive(regs, line, flags & GDF_OUT_ACTIVE);
    regs.set(moder.of(line), VEXA_GPIO_MODE_OUT);
  } else if (flags & GDF_IN) {
    regs.set(moder.of(line), VEXA_GPIO_MODE_IN);
  }
  // With neither flag, the pull setting is left unchanged rather than switched off.
  if (flags & GDF_PULL_UP) regs.set(pupdr.of(line), VEXA_GPIO_PUPD_UP);
  else if (flags & GDF_PULL_DOWN) regs.set(pupdr.of(line), VEXA_GPIO_PUPD_DOWN);
  return 0;
}

int get_flags(udevice *dev, uint line, ulong *flagsp) {
  if (!is_mapped(dev, line)) return -ENXIO;
  Mmio regs = registers(dev);
  ulong flags = 0;
  u32 mode = regs.get(moder.of(line));
  if (mode == VEXA_GPIO_MODE_IN) flags |= GDF_IN;
  // The output type and driven level are reported only for outputs; in other modes they say
  // nothing about the line.
  if (mode == VEXA_GPIO_MODE_OUT) {
    flags |= GDF_OUT;
    if (regs.get(otyper.of(line)) == VEXA_GPIO_OTYPE_OD) flags |= GDF_OPEN_DRAIN;
    if (regs.get(odr.of(line))) flags |= GDF_OUT_ACTIVE;
  }
  u32 pull = regs.get(pupdr.of(line));
  if (pull == VEXA_GPIO_PUPD_UP) flags |= GDF_PULL_UP;
  if (pull == VEXA_GPIO_PUPD_DOWN) flags |= GDF_PULL_DOWN;
  *flagsp = flags;
  return 0;
}

// "gpio-ranges" lists the lines that the chip's package has. Without it, all lines exist.
int read_mapped_lines(udevice *dev, uint *lines) {
  constexpr uint kAll = (1u << kVexaGpiosPerBank) - 1;
  *lines = 0;
  for (int i = 0;; ++i) {
    ofnode_phandle_args args;
    int err = dev_read_phandle_with_args(dev, "gpio-ranges", nullptr, 3, i, &args);
    if (err == -ENOENT) {
      // -ENOENT for the first entry means that there is no list. For a later one, it just marks
      // the end.
      if (!i) *lines = kAll;
      return 0;
    }
    if (err) return err;
    if (args.args_count < 3) return -EINVAL;
    u64 first = args.args[0], count = args.args[2];
    for (u64 line = first; line < first + count && line < kVexaGpiosPerBank; ++line) *lines |= 1u << line;
  }
}

int gpio_vexa_probe(udevice *dev) {
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) return -EINVAL;
  auto *bank = uclass_priv<gpio_dev_priv>(dev);
  bank->bank_name = dev_read_string(dev, "zq,bank-name");
  if (!bank->bank_name) return -EINVAL;
  // Has to be set before the function returns, since the class sizes its label array by it right
  // after the probe.
  bank->gpio_count = kVexaGpiosPerBank;
  auto *own = priv<vexa_gpio_priv>(dev);
  own->regs = Mmio{address};
  if (int err = read_mapped_lines(dev, &own->gpio_range)) return err;

  clk clock;
  // Comes after everything is read from the node, so that a faulty node leaves the clock
  // untouched.
  if (int err = clk_get_by_index(dev, 0, &clock)) return err;
  int err = clk_enable(&clock);
  if (err) dev_err(dev, "failed to enable clock\n");
  return err;
}

int gpio_vexa_remove(udevice *dev) {
  if (!has(dev, VEXA_GPIO_RIF_CONTROL)) return 0;
  // The class frees the labels of a bank being removed without calling rfree, so semaphores still
  // held are given back here.
  for (uint line = 0; line < kVexaGpiosPerBank; ++line)
    if (is_mapped(dev, line) && !is_secure(dev, line)) release(registers(dev), line);
  return 0;
}

// There is no xlate, so references use the class's default: a line cell and an optional flag cell.
constexpr dm_gpio_ops gpio_vexa_ops = {
    .request = request,
    .rfree = rfree,
    .direction_input = direction_input,
    .direction_output = direction_output,
    .get_value = get_value,
    .set_value = set_value,
    .get_function = get_function,
    .set_flags = set_flags,
    .get_flags = get_flags,
};

}  // namespace

// An unfiltered line is open to all, and a filtered but unshared one belongs to its owner alone. A
// shared line needs both a share for us and the semaphore. If we already hold it, nothing is
// written, so repeated calls give the same answer.
bool vexa_gpio_rif_valid(Mmio bank, uint line) {
  Mmio regs = firewall(bank, line);
  if (!regs.get(LineFirewall::filtered)) return true;
  if (!regs.get(LineFirewall::shared)) return regs.get(LineFirewall::owner) == kOurCid;
  if (!regs.get(LineFirewall::shared_with_us)) return false;
  if (!regs.get(LineFirewall::taken)) regs.write(LineFirewall::semaphore, LineFirewall::taken);
  // Another processor may have been faster.
  return regs.get(LineFirewall::taken) && regs.get(LineFirewall::holder) == kOurCid;
}

// Bound by the pin controller.
DRIVER(gpio_vexa) = {
    .name = "gpio_vexa",
    .id = UCLASS_GPIO,
    .probe = gpio_vexa_probe,
    .remove = gpio_vexa_remove,
    .priv_auto = sizeof(vexa_gpio_priv),
    .ops = &gpio_vexa_ops,
    .flags = DRVF_OS_PREPARE | DRVF_VITAL,
};

}  // namespace tarn
