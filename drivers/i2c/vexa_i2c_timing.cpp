// See vexa_i2c_timing.h. All times are in nanoseconds.
#include "vexa_i2c_timing.h"

#include <algorithm>

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr s64 kSecond = 1'000'000'000;
constexpr s64 kAnalogFilterMin = 50, kAnalogFilterMax = 260;
constexpr int kDnfMax = 15;
constexpr int kPrescalers = 16, kDelays = 16, kPeriods = 256;

struct vexa_i2c_spec {
  u32 rate, rate_min, rate_max;
  u32 fall_max, rise_max;
  s64 hddat_min, vddat_max, sudat_min;  // data hold, data valid, data set-up
  s64 l_min, h_min;                     // clock low and high
};
constexpr vexa_i2c_spec i2c_specs[] = {
    {100000, 8000, 120000, 300, 1000, 0, 3450, 250, 4700, 4000},
    {400000, 320000, 480000, 300, 300, 0, 900, 100, 1300, 600},
    {1000000, 800000, 1200000, 100, 120, 0, 450, 50, 500, 260},
};

const vexa_i2c_spec &spec_for(u32 speed) {
  return *std::ranges::find_if(i2c_specs, [&](const vexa_i2c_spec &spec) { return speed <= spec.rate; });
}

constexpr s64 divide_rounded(s64 dividend, s64 divisor) { return (dividend + divisor / 2) / divisor; }
constexpr s64 divide_up(s64 dividend, s64 divisor) { return dividend <= 0 ? 0 : (dividend + divisor - 1) / divisor; }

class Search {
 public:
  Search(const vexa_i2c_setup &setup, const vexa_i2c_spec &spec, s64 i2cclk, int dnf)
      : setup_{setup},
        spec_{spec},
        i2cclk_{i2cclk},
        dnf_{dnf},
        filter_min_{setup.analog_filter ? kAnalogFilterMin : 0} {}

  int run(vexa_i2c_timings *result) {
    bool any_prescaler = false;
    for (int presc = 0; presc < kPrescalers; presc++) {
      vexa_i2c_timings candidate{.presc = u8(presc), .dnf = u8(dnf_)};
      if (!find_delays(&candidate)) continue;
      any_prescaler = true;
      find_periods(candidate, result);
    }
    if (!any_prescaler) log_err(UCLASS_I2C, "no Prescaler solution\n");
    else if (!found_) log_err(UCLASS_I2C, "no solution at all\n");
    return found_ ? 0 : -EPERM;
  }

 private:
  s64 tick(const vexa_i2c_timings &timings) const { return (timings.presc + 1) * i2cclk_; }

  // The shortest data set-up and hold delays that the bus allows.
  bool find_delays(vexa_i2c_timings *timings) const {
    s64 filter_max = setup_.analog_filter ? kAnalogFilterMax : 0;
    s64 sdadel_min = spec_.hddat_min + setup_.fall_time - filter_min_ - (dnf_ + 3) * i2cclk_;
    s64 sdadel_max = spec_.vddat_max - setup_.rise_time - filter_max - (dnf_ + 4) * i2cclk_;
    s64 scldel_min = setup_.rise_time + spec_.sudat_min;

    s64 scldel = std::max<s64>(divide_up(scldel_min, tick(*timings)) - 1, 0);
    s64 sdadel = divide_up(std::max<s64>(sdadel_min, 0) - i2cclk_, tick(*timings));
    if (scldel >= kDelays || sdadel >= kDelays) return false;
    if (sdadel * tick(*timings) + i2cclk_ > std::max<s64>(sdadel_max, 0)) return false;
    timings->scldel = scldel;
    timings->sdadel = sdadel;
    return true;
  }

  // Finds the low and high periods whose sum is closest to the period of the bus clock. Of equally close ones, the
  // first found is kept.
  void find_periods(vexa_i2c_timings candidate, vexa_i2c_timings *result) {
    s64 synchronisation = filter_min_ + (dnf_ + 2) * i2cclk_;
    for (int scll = 0; scll < kPeriods; scll++) {
      s64 low = (scll + 1) * tick(candidate) + synchronisation;
      if (low < spec_.l_min || i2cclk_ >= (low - filter_min_ - dnf_ * i2cclk_) / 4) continue;
      candidate.scll = scll;
      try_high_periods(candidate, low + setup_.rise_time + setup_.fall_time, synchronisation, result);
    }
  }

  // `rest` is the bus period without its high part. The sum grows with the high period, so only the two values around
  // the wanted sum can be the best.
  void try_high_periods(vexa_i2c_timings candidate, s64 rest, s64 synchronisation, vexa_i2c_timings *result) {
    s64 shortest = std::max({spec_.h_min, i2cclk_ + 1, kSecond / spec_.rate_max - rest}) - synchronisation;
    s64 longest = kSecond / spec_.rate_min - rest - synchronisation;
    s64 first = std::max<s64>(divide_up(shortest, tick(candidate)) - 1, 0);
    s64 last = std::min<s64>(longest / tick(candidate) - 1, kPeriods - 1);
    s64 wanted = (bus_period() - rest - synchronisation) / tick(candidate) - 1;
    for (s64 sclh :
         {std::clamp(wanted, first, std::max(first, last)), std::clamp(wanted + 1, first, std::max(first, last))}) {
      if (sclh > last) return;
      s64 error = rest + (sclh + 1) * tick(candidate) + synchronisation - bus_period();
      if (error < 0) error = -error;
      if (error >= best_error_) continue;
      best_error_ = error;
      candidate.sclh = sclh;
      *result = candidate;
      found_ = true;
    }
  }

  s64 bus_period() const { return divide_rounded(kSecond, setup_.speed_freq); }

  const vexa_i2c_setup &setup_;
  const vexa_i2c_spec &spec_;
  const s64 i2cclk_;
  const int dnf_;
  const s64 filter_min_;
  s64 best_error_ = bus_period();
  bool found_ = false;
};

}  // namespace

int vexa_i2c_compute_timing(const vexa_i2c_setup &setup, vexa_i2c_timings *result) {
  const vexa_i2c_spec &spec = spec_for(setup.speed_freq);
  if (setup.rise_time > spec.rise_max || setup.fall_time > spec.fall_max) {
    log_err(UCLASS_I2C, "timings out of bound Rise{%d>%d}/Fall{%d>%d}\n", setup.rise_time, spec.rise_max,
            setup.fall_time, spec.fall_max);
    return -EINVAL;
  }
  s64 i2cclk = divide_rounded(kSecond, setup.clock_src);
  s64 dnf = divide_rounded(setup.dnf_ns, i2cclk);
  if (dnf > kDnfMax) {
    log_err(UCLASS_I2C, "DNF out of bound %d/%d\n", int(dnf), kDnfMax);
    return -EINVAL;
  }
  return Search{setup, spec, i2cclk, int(dnf)}.run(result);
}

}  // namespace tarn
