// The SoC's independent watchdog: it runs from the slow internal oscillator and, once started, never stops.
#include <algorithm>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/watchdog/watchdog.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct Iwdg {
  static constexpr Reg32 kr{0x00}, pr{0x04}, rlr{0x08}, sr{0x0c}, verr{0x3f4};
  static constexpr Bit prescaler_update{sr, 0}, reload_update{sr, 1}, running{sr, 8};
};
enum Key : u32 { kLock = 0x0000, kUnlock = 0x5555, kReload = 0xaaaa, kStart = 0xcccc };

constexpr u32 kDivideBy256 = 6;
constexpr u64 kLargestReload = 4096;
constexpr u32 kFirstVersionThatTells = 0x31;  // hardware versions from this one on have the status bit `running`

struct vexor_wdt_priv {
  Mmio regs;
  ulong wdt_clk_rate;
};

int vexor_wdt_reset(udevice *dev) {
  priv<vexor_wdt_priv>(dev)->regs.write(Iwdg::kr, kReload);
  return 0;
}

int vexor_wdt_start(udevice *dev, u64 timeout_ms, ulong flags) {
  auto [regs, clock_rate] = *priv<vexor_wdt_priv>(dev);
  u64 reload = std::min(timeout_ms / 1000 * clock_rate / 256, kLargestReload);
  if (!reload) reload = clock_rate / 256;
  regs.write(Iwdg::kr, kUnlock);
  regs.write(Iwdg::pr, kDivideBy256);
  regs.write(Iwdg::rlr, reload - 1);
  regs.write(Iwdg::kr, kStart);
  // If the watchdog is running, these bits show that it is taking over the new values.
  if (wait_until([&] { return regs.read(Iwdg::sr) & (Iwdg::prescaler_update | Iwdg::reload_update); }, 1000)) return 0;
  dev_err(dev, "Updating IWDG registers timeout");
  return -ETIMEDOUT;
}

// For versions without the status bit `running`: a watchdog only takes over a reload value while it is running.
bool accepts_reload_value(Mmio regs) {
  regs.write(Iwdg::kr, kUnlock);
  regs.write(Iwdg::rlr, regs.read(Iwdg::rlr));
  bool accepts = wait_until([&] { return regs.get(Iwdg::reload_update); }, 10'000);
  regs.write(Iwdg::kr, kLock);
  return accepts;
}

int get_clocks(udevice *dev, ulong *rate) {
  clk bus_clock, counter_clock;
  if (int error = clk_get_by_name(dev, "pclk", &bus_clock)) return error;
  if (int error = clk_enable(&bus_clock)) return error;
  int error = clk_get_by_name(dev, "lsi", &counter_clock);
  if (!error) {
    *rate = clk_get_rate(&counter_clock);
    if (clk_rate_is_error(*rate)) error = int(*rate);
    else if (!*rate) error = -EINVAL;
  }
  if (error) clk_disable(&bus_clock);
  return error;
}

int vexor_wdt_probe(udevice *dev) {
  auto data = priv<vexor_wdt_priv>(dev);
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  data->regs = Mmio{base};
  if (int error = get_clocks(dev, &data->wdt_clk_rate)) return error;
  bool tells = data->regs.read(Iwdg::verr) >= kFirstVersionThatTells;
  if (tells ? data->regs.get(Iwdg::running) : accepts_reload_value(data->regs)) wdt_set_force_autostart(dev);
  return 0;
}

constexpr wdt_ops vexor_wdt_ops = {.start = vexor_wdt_start, .reset = vexor_wdt_reset};

constexpr udevice_id vexor_wdt_match[] = {{"zq,vexor1-iwdg"}, {}};

}  // namespace

DRIVER(vexor_wdt) = {
    .name = "vexor-wdt",
    .id = UCLASS_WDT,
    .of_match = vexor_wdt_match,
    .probe = vexor_wdt_probe,
    .priv_auto = sizeof(vexor_wdt_priv),
    .ops = &vexor_wdt_ops,
};

}  // namespace tarn
