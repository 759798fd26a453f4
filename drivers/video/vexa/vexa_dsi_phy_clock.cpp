// The PLL of the older DSI PHY, as the clock "ck_dsi_phy".
#include <cstdlib>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/video/vexa/vexa_dsi.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Provides the lane clock of the older PHY. Setting the rate searches for the dividers that come
// closest and programs them, and enabling powers the PLL and waits for its lock, so the rate
// should be set first. Registers, reference clock and pixel format belong to the parent, the DSI
// bridge, while the rate and the on/off state are kept here.
struct vexa_dsi_phy_clk {
  clk clkp;  // the clock that this device provides
  bool enable;
};

// These fields share the wrapper's registers with the newer PHY, whose driver lays out pll1
// differently.
struct OldPll {
  static constexpr Bit pll_on{DsiWrapper::pll1, 0}, regulator_on{DsiWrapper::pll1, 24}, bias_on{DsiWrapper::pll1, 28};
  static constexpr Field ndiv{DsiWrapper::pll1, 8, 2}, idf{DsiWrapper::pll1, 14, 11}, odf{DsiWrapper::pll1, 17, 16};
  static constexpr Bit regulator_ready{DsiWrapper::status, 12}, locked{DsiWrapper::status, 8};
  static constexpr Field unit_interval{DsiWrapper::unit_interval, 5, 0};
};
// Applies to each of the two waits in dsi_phy_enable(), so that can take up to 400 ms.
constexpr ulong kTimeoutUs = 200'000;

const vexa_dsi_priv *dsi_of(const clk *clock) { return priv<vexa_dsi_priv>(clock->dev->parent); }
vexa_dsi_phy_clk *state_of(const clk *clock) { return priv<vexa_dsi_phy_clk>(clock->dev); }

int dsi_pll_get_params(int clkin_khz, int clkout_khz, DsiPllDividers *best) {
  if (clkin_khz <= 0 || clkout_khz <= 0) return -EINVAL;
  int smallest_difference = INT32_MAX;
  for (int idf = 1; idf <= 7; idf++) {
    for (int odf = 1; odf <= 8; odf *= 2) {
      for (int ndiv = 10; ndiv <= 125; ndiv++) {
        DsiPllDividers dividers = {idf, ndiv, odf};
        int difference = abs(dsi_pll_get_clkout_khz(clkin_khz, dividers) - clkout_khz);
        // Ties keep the earlier dividers. For 324,000 kHz from 24,000 kHz the result is idf 1,
        // ndiv 27, odf 2, and the equally exact idf 2, ndiv 27, odf 1 comes too late.
        if (difference >= smallest_difference) continue;
        smallest_difference = difference;
        *best = dividers;
      }
    }
  }
  return 0;
}

ulong dsi_phy_get_rate(clk *clock) {
  const vexa_dsi_phy_clk *state = state_of(clock);
  // A clock that is off reports 0, even if its rate has been set.
  return state->enable ? state->clkp.rate : 0;
}

ulong dsi_phy_set_rate(clk *clock, ulong rate) {
  const vexa_dsi_priv *dsi = dsi_of(clock);
  int reference_khz = int(long(clk_get_rate(const_cast<clk *>(&dsi->pllref))) / 1000);
  DsiPllDividers dividers;
  if (int error = dsi_pll_get_params(reference_khz, int(rate / 1000), &dividers)) {
    dev_err(clock->dev, "Warning dsi_pll_get_params(): bad params\n");
    return ulong(error);
  }
  const Mmio &regs = dsi->base;
  regs.set(OldPll::idf, dividers.idf);
  regs.set(OldPll::ndiv, dividers.ndiv);
  // The register takes the exponent: 1, 2, 4 and 8 are written as 0, 1, 2 and 3.
  regs.set(OldPll::odf, __builtin_ctz(dividers.odf));
  // The period of the output in quarters of a nanosecond: 324,000 kHz gives 12. The field has six
  // bits, so the output must be above 62,500 kHz to fit.
  regs.set(OldPll::unit_interval, 4'000'000 / dsi_pll_get_clkout_khz(reference_khz, dividers));
  regs.set(DsiWrapper::colour, dsi_colour_coding(dsi->format));
  return ulong(state_of(clock)->clkp.rate = s64(rate));
}

int dsi_phy_enable(clk *clock) {
  const Mmio &regs = dsi_of(clock)->base;
  regs.set_bits(DsiWrapper::pll1, OldPll::regulator_on | OldPll::bias_on);
  // The PLL is switched on only when its regulator is ready. On a timeout `enable` isn't set, and
  // the rate still reads as 0.
  if (!wait_until([&] { return regs.get(OldPll::regulator_ready); }, kTimeoutUs)) return -ETIMEDOUT;
  regs.set(OldPll::pll_on, true);
  if (!wait_until([&] { return regs.get(OldPll::locked); }, kTimeoutUs)) return -ETIMEDOUT;
  state_of(clock)->enable = true;
  return 0;
}

int dsi_phy_disable(clk *clock) {
  const Mmio &regs = dsi_of(clock)->base;
  regs.set(OldPll::pll_on, false);
  regs.clear_bits(DsiWrapper::pll1, OldPll::regulator_on | OldPll::bias_on);
  state_of(clock)->enable = false;
  return 0;
}

int dsi_phy_clock_probe(udevice *dev) {
  auto *state = priv<vexa_dsi_phy_clk>(dev);
  state->clkp.dev = dev;
  state->clkp.id = clk_provider_id(dev, 0);
  // The clock structure lies inside the private data, so it lives as long as the device does.
  dev_set_uclass_priv(dev, &state->clkp);
  return 0;
}

constexpr clk_ops dsi_phy_clock_ops = {
    .get_rate = dsi_phy_get_rate, .set_rate = dsi_phy_set_rate, .enable = dsi_phy_enable, .disable = dsi_phy_disable};

}  // namespace

DRIVER(ck_dsi_phy) = {
    .name = "ck_dsi_phy",
    .id = UCLASS_CLK,
    .probe = dsi_phy_clock_probe,
    .priv_auto = sizeof(vexa_dsi_phy_clk),
    .ops = &dsi_phy_clock_ops,
};

}  // namespace tarn
