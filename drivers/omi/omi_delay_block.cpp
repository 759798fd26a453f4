// The delay block of an octal memory interface. It delays the transmit and the receive clock by a number of taps each.
// Test transfers show which taps work.
#include <algorithm>
#include <iterator>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "omi.h"

namespace tarn {
namespace {

// Programs the delay block through the system controller's register map, and searches for the taps
// at which test transfers succeed. vexa_omi_calibrate first starts the block, either with a fixed
// bypass delay or by enabling it and waiting for its lock flag. Then vexa_omi_dlyb_find_tap runs a
// TapSearch, which steps through the taps, calls the protocol driver's check_transfer for each RX
// tap, and finally programs taps from the working windows. Each tap change waits for its status
// flag, so a test transfer runs with the tap that it is meant to test.
struct DelayBlock {
  static constexpr Reg32 control{0}, status{4};
  static constexpr Bit enable{control, 0}, bypass{control, 16};
  static constexpr Field rx_tap{control, 6, 1}, tx_tap{control, 12, 7}, bypass_delay{control, 21, 17};
  static constexpr Bit locked{status, 0}, rx_applied{status, 1}, tx_applied{status, 2};
};

// Tap numbers run from 0 to 32, so they need all 6 bits of the tap fields in the control register.
constexpr int kTaps = 33;
constexpr ulong kLockTimeoutMs = 1000;

// The delays of bypass mode, in ascending order because vexa_omi_find_byp_cmd does a binary
// search. The entry at index i belongs to register value i + 1.
constexpr u32 dlybos_delay_ps[] = {2816,  4672,  6272,  7872,  9472,  11104, 12704, 14304, 15904, 17536, 19136, 20736,
                                   22336, 23968, 25568, 27168, 28768, 30400, 32000, 33600, 35232, 36832, 38432, 40032};

bool has_delay_block(const vexa_omi_plat *omi) { return omi->regmap && omi->dlyb_base; }

int update(const vexa_omi_plat *omi, u32 mask, u32 value) {
  return regmap_update_bits(omi->regmap, omi->dlyb_base + DelayBlock::control.offset, mask, value);
}

int wait_for_status(const vexa_omi_plat *omi, const Bit<u32> &flag) {
  ulong start = get_timer(0);
  for (;;) {
    // The time is checked before the register is read, so the flag is read once more after the
    // deadline. Otherwise, a long pause between two reads could be reported as a timeout although
    // the flag is set by then.
    bool late = get_timer(start) > kLockTimeoutMs;
    uint status;
    if (int error = regmap_read(omi->regmap, omi->dlyb_base + DelayBlock::status.offset, &status)) return error;
    if (flag.in(status)) return 0;
    if (late) return -ETIMEDOUT;
    udelay(1);
  }
}

// Consecutive taps that all work. LongestRun finds the longest such window, or the first of several equally long ones.
struct vexa_tap_window {
  u8 end, length;
};
class LongestRun {
 public:
  // Expects one call of works() or fails() per tap, in ascending order. Only a strictly longer run
  // replaces the best one: if taps 3 to 5 and 9 to 11 work, the result stays {5, 3}.
  void works(int tap) {
    if (++current_ > best_.length) best_ = {u8(tap), u8(current_)};
  }
  void fails() { current_ = 0; }
  const vexa_tap_window &best() const { return best_; }

 private:
  int current_ = 0;
  vexa_tap_window best_{};
};

// For taps 10 to 20, this is 20 - 11 / 2 = 15. With an even length, it is the lower of the two
// middle taps: 10 to 19 gives 19 - 10 / 2 = 14.
u8 middle(const vexa_tap_window &window) { return window.end - window.length / 2; }

class TapSearch {
 public:
  TapSearch(udevice *omi_dev, bool rx_only) : dev_{omi_dev}, rx_only_{rx_only} {}

  // A TX tap counts as working if at least one RX tap works with it. With `rx_only_`, the TX tap
  // stays at 0 and only the RX tap is chosen. `window_len` is only written in that case, and only
  // if a window was found.
  int run(u8 *window_len) {
    LongestRun tx;
    for (int tap = 0; tap < (rx_only_ ? 1 : kTaps); tap++) {
      if (int error = vexa_omi_dlyb_set_tap(dev_, u8(tap), false)) return error;
      if (int error = sweep(&windows_[tap])) return error;
      if (windows_[tap].length) tx.works(tap);
      else tx.fails();
    }
    if (!tx.best().length) {
      dev_err(dev_, "Can't find %s phase settings\n", rx_only_ ? "RX" : "TX");
      return -EIO;
    }
    // windows_[0] can't be empty here, because then tx.best() would have been empty, too.
    if (rx_only_) {
      *window_len = windows_[0].length;
      return vexa_omi_dlyb_set_tap(dev_, middle(windows_[0]), true);
    }
    int tap = best_tx_tap(tx.best());
    // The sweeps leave the last tested taps in the register, so both chosen taps must be written
    // again.
    if (int error = vexa_omi_dlyb_set_tap(dev_, middle(windows_[tap]), true)) return error;
    return vexa_omi_dlyb_set_tap(dev_, u8(tap), false);
  }

 private:
  // Finds the longest run of RX taps for the current TX tap. A failed transfer is a result here,
  // not an error: only a tap that can't be set or an unsupported test ends the whole search.
  int sweep(vexa_tap_window *window) {
    LongestRun rx;
    for (int tap = 0; tap < kTaps; tap++) {
      if (int error = vexa_omi_dlyb_set_tap(dev_, u8(tap), true)) return error;
      int result = priv<vexa_omi_priv>(dev_)->check_transfer(dev_);
      if (result == -EOPNOTSUPP) {
        dev_err(dev_, "Calibration can not be done on this device\n");
        return result;
      }
      // No answer: with this TX tap, the chip doesn't even recognise the command.
      if (result == -ETIMEDOUT && !rx_only_) break;
      if (result) rx.fails();
      else rx.works(tap);
    }
    *window = rx.best();
    return 0;
  }

  // Selects a TX tap with a wide RX window, far from both ends of the run.
  int best_tx_tap(const vexa_tap_window &run) const {
    int start = run.end - run.length + 1, best = start;
    u8 best_score = 0;
    for (int tap = start; tap <= run.end; tap++) {
      // In a run from 8 to 20, tap 9 with 14 RX taps scores 14 + 1 = 15, while tap 14 with 10 RX
      // taps scores 10 + 6 = 16 and wins. Equal scores keep the lower tap. The largest possible
      // sum, 33 + 16, fits into a u8.
      u8 score = windows_[tap].length + std::min(run.end - tap, tap - start);
      if (score <= best_score) continue;
      best_score = score;
      best = tap;
    }
    return best;
  }

  udevice *dev_;
  bool rx_only_;
  vexa_tap_window windows_[kTaps]{};
};

}  // namespace

// Returns the settings for bypass mode, with the delay that is closest to half a clock period.
u32 vexa_omi_find_byp_cmd(u32 period_ps) {
  // Twice the first and the last table entry, plus the odd picosecond that halving drops. Between
  // these limits, `half` lies within the table, so the unsigned subtractions below can't wrap
  // around.
  constexpr u32 kShortest = 5632, kLongest = 80065;
  constexpr int kLast = std::size(dlybos_delay_ps) - 1;
  u32 half = period_ps / 2, selection;
  if (period_ps < kShortest) {
    selection = 1;
  } else if (period_ps > kLongest) {
    selection = kLast + 1;
  } else {
    // At 50 MHz, the period is 20000 ps and `half` is 10000. The search stops at 11104, index 5,
    // but 9472 before it is closer, so the selection is 5. A tie takes the longer delay.
    int high = int(std::lower_bound(dlybos_delay_ps + 1, dlybos_delay_ps + kLast, half) - dlybos_delay_ps);
    bool low_is_closer = half - dlybos_delay_ps[high - 1] < dlybos_delay_ps[high] - half;
    selection = low_is_closer ? high : high + 1;
  }
  return DelayBlock::bypass | DelayBlock::bypass_delay(selection);
}

// Bypass mode has no lock to wait for. Without it, `period_ps` is ignored and only the enable bit
// changes: the bypass bit keeps its earlier value until vexa_omi_dlyb_stop clears it.
int vexa_omi_dlyb_configure(udevice *omi_dev, bool bypass_mode, u32 period_ps) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  if (!has_delay_block(omi)) return -EINVAL;
  if (bypass_mode)
    return update(omi, DelayBlock::bypass | DelayBlock::bypass_delay.mask(), vexa_omi_find_byp_cmd(period_ps));
  if (int error = update(omi, DelayBlock::enable, DelayBlock::enable)) return error;
  int error = wait_for_status(omi, DelayBlock::locked);
  if (error) {
    dev_err(omi_dev, "Delay Block lock timeout\n");
    vexa_omi_dlyb_stop(omi_dev);
  }
  return error;
}

int vexa_omi_dlyb_set_tap(udevice *omi_dev, u8 tap, bool rx_tap) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  if (!has_delay_block(omi)) return -EINVAL;
  const Field<u32> &field = rx_tap ? DelayBlock::rx_tap : DelayBlock::tx_tap;
  if (int error = update(omi, field.mask(), field(tap))) return error;
  int error = wait_for_status(omi, rx_tap ? DelayBlock::rx_applied : DelayBlock::tx_applied);
  if (error == -ETIMEDOUT) dev_err(omi_dev, "%s delay block phase configuration timeout\n", rx_tap ? "RX" : "TX");
  return error;
}

void vexa_omi_dlyb_get_cr(udevice *omi_dev, u32 *dlyb_cr) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  (void)regmap_read(omi->regmap, omi->dlyb_base + DelayBlock::control.offset, dlyb_cr);  // can't fail: within the map
}

int vexa_omi_dlyb_set_cr(udevice *omi_dev, u32 dlyb_cr) {
  if (int error = vexa_omi_dlyb_configure(omi_dev, DelayBlock::bypass.in(dlyb_cr), 0)) return error;
  if (int error = vexa_omi_dlyb_set_tap(omi_dev, u8(DelayBlock::rx_tap.in(dlyb_cr)), true)) return error;
  return vexa_omi_dlyb_set_tap(omi_dev, u8(DelayBlock::tx_tap.in(dlyb_cr)), false);
}

// Clears both taps along with the enable and bypass bits, so the block must be configured and its
// taps set again before further use.
void vexa_omi_dlyb_stop(udevice *omi_dev) {
  auto *omi = plat<vexa_omi_plat>(omi_dev);
  (void)regmap_write(omi->regmap, omi->dlyb_base + DelayBlock::control.offset, 0);  // can't fail: within the map
}

int vexa_omi_dlyb_find_tap(udevice *omi_dev, bool rx_only, u8 *window_len) {
  auto *omi_priv = priv<vexa_omi_priv>(omi_dev);
  omi_priv->is_calibrating = true;
  // The flag must be cleared on every way out, or vexa_ospi_send would stay silent about real
  // errors later.
  ScopeExit done{[&] { omi_priv->is_calibrating = false; }};
  return TapSearch{omi_dev, rx_only}.run(window_len);
}

int vexa_omi_calibrate(udevice *omi_dev, ulong frequency) {
  Mmio regs = omi_regs(omi_dev);
  bool divided = regs.get(Omi::prescaler), bypass = frequency <= kOmiSafeFrequency;
  if (divided) regs.set(Omi::quarter_hold, true);
  if (int error = vexa_omi_dlyb_configure(omi_dev, bypass, bypass ? omi_period_ps(frequency) : 0)) return error;
  u8 window;
  // Only an undivided clock above kOmiSafeFrequency needs the search in both directions, with up
  // to 33 * 33 test transfers. In the other cases, the TX tap stays at 0.
  int error = vexa_omi_dlyb_find_tap(omi_dev, divided || bypass, &window);
  if (!error) return 0;
  dev_err(omi_dev, "Calibration failed\n");
  if (!bypass) vexa_omi_dlyb_stop(omi_dev);
  return error;
}

}  // namespace tarn
