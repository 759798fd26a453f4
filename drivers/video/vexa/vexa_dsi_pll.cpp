// The PLL of the DSI block's PHY, as the clock "txbyteclk".
#include <cstdlib>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/video/vexa/vexa_dsi.h"
#include "drivers/video/vexa/vexa_dsi_tables.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Provides the lane clock of the newer PHY. Setting the rate combines searched dividers with
// settings from the table of lane rates and loads them into the PLL, and enabling waits for the
// lock and then opens the byte clock. A running clock keeps its settings until it is disabled. The
// helpers at the end are shared with the bridge, which uses the same search to predict the rate.
struct vexa_txbyte_clk {
  clk clkp;  // the clock that this device provides
  bool enable;
};

const vexa_dsi_priv *dsi_of(const clk *clock) { return priv<vexa_dsi_priv>(clock->dev->parent); }
vexa_txbyte_clk *state_of(const clk *clock) { return priv<vexa_txbyte_clk>(clock->dev); }

ulong txbyte_get_rate(clk *clock) {
  const vexa_txbyte_clk *state = state_of(clock);
  return state->enable ? state->clkp.rate : 0;
}

ulong txbyte_set_rate(clk *clock, ulong rate) {
  vexa_txbyte_clk *state = state_of(clock);
  // Reports success without touching the PLL while it is in use.
  if (state->enable) return rate;
  constexpr int kSlowestReferenceMhz = 17;
  const vexa_dsi_priv *dsi = dsi_of(clock);
  long reference = long(clk_get_rate(const_cast<clk *>(&dsi->pllref)));
  // Goes from bits per second to kHz at two bits per cycle: 324,000,000 becomes 162,000.
  int reference_khz = int(reference / 1000), target_khz = int(rate / 2000);
  if (reference < 0 || reference_khz / 1000 < kSlowestReferenceMhz || !target_khz) return ulong(-EINVAL);

  DsiPllDividers dividers = dsi_phy_141_pll_get_params(reference_khz, target_khz);
  // The search uses the same row for its output divider, since it also looks up target_khz / 500.
  // The odf written below must match the one that the dividers were chosen for.
  const dphy_pll_parameter_map &row = dphy_pll_parameters(target_khz / 500);
  const Mmio &regs = dsi->base;
  // The reference is stored as MHz above 17, so 24 MHz becomes 7. A slower one would go negative
  // and was refused above.
  regs.write(DsiWrapper::pll1, u32{row.hs_freq} << 8 | u32(reference_khz / 1000 - kSlowestReferenceMhz) << 2);
  // Both dividers are stored with an offset: ndiv 81 and idf 6 are written as 79 and 5.
  regs.write(DsiWrapper::pll2, u32(dividers.ndiv - 2) << 4 | u32(dividers.idf - 1));
  regs.write(DsiWrapper::pll3, u32{row.odf} << 28 | u32{row.vco} << 24 | 0x100000 | 0x40 | row.prop);
  regs.write(DsiWrapper::phy_reset, 4);
  regs.set(DsiWrapper::phy_mode, 1);
  // The pulse comes after all three PLL registers are written, and the last two reset bits are set
  // only after it.
  dsi_pulse(regs, DsiWrapper::pll_update);
  regs.set_bits(DsiWrapper::phy_reset, 3);
  return ulong(state->clkp.rate = s64(rate));
}

int txbyte_enable(clk *clock) {
  vexa_txbyte_clk *state = state_of(clock);
  if (state->enable) return 0;
  const Mmio &regs = dsi_of(clock)->base;
  // A PLL that doesn't lock in time is only logged, and the clock is still switched on.
  if (!wait_until([&] { return regs.get(DsiWrapper::pll_locked); }, 200'000))
    dev_err(clock->dev, "!TIMEOUT! waiting PLL, let's continue\n");
  regs.set(DsiWrapper::byte_clock_on, true);
  state->enable = true;
  return 0;
}

int txbyte_disable(clk *clock) {
  dsi_of(clock)->base.set(DsiWrapper::byte_clock_on, false);
  state_of(clock)->enable = false;
  return 0;
}

int vexa_txbyte_probe(udevice *dev) {
  auto *state = priv<vexa_txbyte_clk>(dev);
  state->clkp.dev = dev;
  state->clkp.id = clk_provider_id(dev, 0);
  dev_set_uclass_priv(dev, &state->clkp);
  return 0;
}

constexpr clk_ops txbyte_ops = {
    .get_rate = txbyte_get_rate, .set_rate = txbyte_set_rate, .enable = txbyte_enable, .disable = txbyte_disable};

}  // namespace

void dsi_pulse(const Mmio &regs, const Bit<u32> &bit) {
  regs.set(bit, true);
  udelay(1000);
  regs.set(bit, false);
  udelay(1000);
}

int dsi_pll_get_clkout_khz(int clkin_khz, const DsiPllDividers &dividers) {
  int divisor = dividers.idf * dividers.odf;
  // Rounds to the nearest kHz: 25,000 * 64 / 6 gives 266,667. Empty dividers give 0 instead of a
  // division by zero.
  return divisor ? int((s64{clkin_khz} * dividers.ndiv + divisor / 2) / divisor) : 0;
}

DsiPllDividers dsi_phy_141_pll_get_params(int clkin_khz, int clkout_khz) {
  DsiPllDividers best = {};
  if (clkin_khz <= 0 || clkout_khz <= 0) return best;
  // The table holds an exponent, so 3 means a divider of 8. It is fixed by the lane rate, and only
  // idf and ndiv are searched.
  int odf = 1 << (dphy_pll_parameters(clkout_khz / 500).odf & 3);
  // Dividers that miss by 1 GHz or more aren't accepted. If none come closer, the result is all
  // zeros.
  int smallest_difference = 1'000'000;
  for (int idf = 1; idf <= 16; idf++) {
    for (int ndiv = 64; ndiv <= 625; ndiv++) {
      DsiPllDividers dividers = {idf, ndiv, odf};
      int difference = abs(dsi_pll_get_clkout_khz(clkin_khz, dividers) - clkout_khz);
      if (difference >= smallest_difference) continue;
      smallest_difference = difference;
      best = dividers;
      if (!difference) return best;
    }
  }
  return best;
}

DRIVER(txbyteclk) = {
    .name = "txbyteclk",
    .id = UCLASS_CLK,
    .probe = vexa_txbyte_probe,
    .priv_auto = sizeof(vexa_txbyte_clk),
    .ops = &txbyte_ops,
};

}  // namespace tarn
