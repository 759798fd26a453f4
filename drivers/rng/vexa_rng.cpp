// The SoC's true random-number generator.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/reset/reset.h"
#include "drivers/rng/rng.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Drives the generator from device tree to random bytes. The matched variant picks a row of
// `variants`, which decides the clocks, the configuration and the way to recover from seed errors.
// Probing enables the clocks, pulses the reset and waits for a first word; reading then polls the
// status, takes 32-bit words and copies them out. A word of 0 stands for a seed error throughout,
// and leads to a recovery and another try.
struct Generator {
  static constexpr Reg32 cr{0x00}, sr{0x04}, dr{0x08}, nscr{0x0c}, htcr{0x10};
  static constexpr Bit rngen{cr, 2}, ced{cr, 5}, condrst{cr, 30};
  static constexpr Field clkdiv{cr, 19, 16};
  static constexpr Bit drdy{sr, 0}, secs{sr, 2}, ceis{sr, 5}, seis{sr, 6};
};
// Bits 8 to 15 of `cr` and the low 18 bits of `nscr`: the parts that are taken from the variant's
// row.
constexpr u32 kConfiguration2And3 = 0xff00, kNoiseSourceBits = 0x3ffff;

constexpr ulong kReadyTimeoutUs = 10'000, kConcealTimeoutUs = 100'000;

struct vexa_rng_data {
  ulong max_clock_rate;  // Hz of the noise source's clock
  int nb_clock;          // 2: the noise source's clock and a bus clock
  // The bits of `cr` that come from the row in addition to kConfiguration2And3; the width differs
  // between variants.
  u32 cr_config1_mask;
  u32 cr, nscr, htcr;  // the certified configuration; if `cr` is 0, the reset values are kept
  bool has_cond_reset;
};
// Each value is both the match data in `vexa_rng_match` and the index into `variants`, so a new
// variant needs an entry in all three places.
enum Variant { kVexor25, kVexor21, kVexor13, kVexa };
constexpr vexa_rng_data variants[] = {
    [kVexor25] = {48000000, 2, 0x0ff00000, 0x08f01e00, 0x0002e649, 0x00006688, true},
    [kVexor21] = {8000000, 2, 0x0ff00000, 0x00800d00, 0x000001ff, 0x0000aac7, true},
    [kVexor13] = {48000000, 1, 0x03f00000, 0x00f00d00, 0x0002b5bb, 0x0000969d, true},
    [kVexa] = {48000000, 1, 0, 0, 0, 0, false},
};

// Filled by `vexa_rng_of_to_plat`, which has to run before the probe. `bus_clock` is only looked
// up when the variant has two clocks, so check `nb_clock` before using it.
struct vexa_rng_plat {
  Mmio regs;
  clk clock, bus_clock;
  reset_ctl reset;
  const vexa_rng_data *data;
  bool ced;  // detect errors of the noise source's clock
};

// Recovers from a seed error by discarding the words that it may have affected.
int conceal_by_reading(Mmio regs) {
  constexpr int kTaintedWords = 12;
  // Cleared before the reads, so that finding the flag set afterwards means a new seed error.
  regs.clear_bits(Generator::sr, Generator::seis);
  for (int i = 0; i < kTaintedWords; i++) regs.read(Generator::dr);
  return regs.get(Generator::seis) ? -EINVAL : 0;
}

// Logs the register whose bit did not change in time, and supplies the error code for the caller
// to return.
int report_stuck(Mmio regs, Reg32 reg) {
  log_err(UCLASS_RNG, "%s: timeout %x\n", "vexa_rng_conceal_seed_error_cond_reset", regs.read(reg));
  return -ETIMEDOUT;
}

int conceal_by_reset(Mmio regs) {
  if (!regs.get(Generator::secs)) {  // the generator has recovered by itself
    regs.clear_bits(Generator::sr, Generator::seis);
    return 0;
  }
  // Pulses the conditional reset. The bit goes on reading as 1 until the hardware has finished,
  // hence the wait after it is cleared.
  regs.set(Generator::condrst, true);
  regs.set(Generator::condrst, false);
  if (!wait_until([&] { return !regs.get(Generator::condrst); }, kConcealTimeoutUs))
    return report_stuck(regs, Generator::cr);
  // The reset should have removed the error flag; if it is still set, the recovery has failed.
  // Only then is it worth waiting for the current error status to go away as well.
  if (regs.get(Generator::seis)) return -EINVAL;
  if (!wait_until([&] { return !regs.get(Generator::secs); }, kConcealTimeoutUs))
    return report_stuck(regs, Generator::sr);
  return 0;
}

int vexa_rng_conceal_seed_error(const vexa_rng_plat *data) {
  return data->data->has_cond_reset ? conceal_by_reset(data->regs) : conceal_by_reading(data->regs);
}

// Reads a random word, which is 0 after a seed error.
int read_word(Mmio regs, u32 *word) {
  u32 status = 0;
  // The assignment is the condition: any status bit ends the wait, so an error is noticed at once
  // instead of after the full timeout.
  if (!wait_until([&] { return status = regs.read(Generator::sr); }, kReadyTimeoutUs)) {
    log_err(UCLASS_RNG, "%s: Timeout RNG no data", "vexa_rng_read");
    return -ETIMEDOUT;
  }
  *word = 0;
  if (status != Generator::drdy) {
    // Success with a word of 0 tells `vexa_rng_read` to start the recovery.
    if (Generator::seis.in(status)) return 0;
    // A clock error alone does not fail the read: the flags are cleared and the data register is
    // still read.
    if (Generator::ceis.in(status)) {
      log_info(UCLASS_RNG, "RNG clock too slow");
      regs.write(Generator::sr, 0);
    }
  }
  *word = regs.read(Generator::dr);
  return 0;
}

int vexa_rng_read(udevice *dev, void *data, size_t len) {
  constexpr int kMostRecoveries = 3;
  auto *rng = plat<vexa_rng_plat>(dev);
  u8 *bytes = static_cast<u8 *>(data);
  int recoveries = 0;
  while (len) {
    u32 word;
    if (int error = read_word(rng->regs, &word)) return error;
    // A 0 from the data register counts as a seed error too, even if the status showed none, so no
    // zero word is ever copied out.
    if (!word) {
      // Counts recoveries in a row, since a good word sets the count back to 0. Three are
      // tolerated; the fourth zero word in succession gives up.
      if (vexa_rng_conceal_seed_error(rng) || ++recoveries > kMostRecoveries) {
        log_err(UCLASS_RNG, "%s: Couldn't recover from seed error", "vexa_rng_read");
        return -ENOTRECOVERABLE;
      }
      continue;
    }
    recoveries = 0;
    // The last word may be used in part: 10 bytes take 4, 4 and 2, and the rest of the third word
    // is dropped.
    size_t size = std::min(len, sizeof(word));
    memcpy(bytes, &word, size);
    bytes += size;
    len -= size;
  }
  return 0;
}

int timed_out() {
  log_err(UCLASS_RNG, "%s: Timeout!", "vexa_rng_init");
  return -ETIMEDOUT;
}

int load_configuration(const vexa_rng_plat *rng, ulong clock_rate) {
  const vexa_rng_data &data = *rng->data;
  // The divider is a power of two. A 64 MHz clock with a limit of 48 MHz gives 1, for 32 MHz; with
  // a limit of 8 MHz it gives 3, for exactly 8 MHz.
  uint divider = 0;
  while (clock_rate >> divider > data.max_clock_rate) divider++;

  u32 control = rng->regs.read(Generator::cr);
  // Old values must be cleared first, because the new ones are only ORed in.
  control &= ~(data.cr_config1_mask | kConfiguration2And3 | Generator::clkdiv.mask() | Generator::ced);
  control |= data.cr & (data.cr_config1_mask | kConfiguration2And3);
  // The `ced` bit has the opposite sense of the field in `rng`: writing 1 switches the clock error
  // detection off.
  control |= Generator::clkdiv(divider) | Generator::ced(!rng->ced) | Generator::condrst;
  // The configuration can only be written while the conditional reset is held.
  rng->regs.write(Generator::cr, control);
  rng->regs.write(Generator::htcr, data.htcr);
  rng->regs.write(Generator::nscr, data.nscr & kNoiseSourceBits);
  // Releases the conditional reset and enables the generator in one write. The bit then reads as 1
  // until the hardware has taken over the configuration.
  rng->regs.write(Generator::cr, (control & ~Generator::condrst) | Generator::rngen);
  return wait_until([&] { return !rng->regs.get(Generator::condrst); }, kReadyTimeoutUs) ? 0 : timed_out();
}

void start_with_reset_values(const vexa_rng_plat *rng) {
  // Without a conditional reset the mask is 0, so neither write below changes that bit.
  u32 condrst = rng->data->has_cond_reset ? u32{Generator::condrst} : 0;
  u32 control = (rng->regs.read(Generator::cr) & ~Generator::ced) | Generator::ced(!rng->ced);
  rng->regs.write(Generator::cr, control | condrst);
  rng->regs.write(Generator::cr, (control & ~condrst) | Generator::rngen);
}

int vexa_rng_init(vexa_rng_plat *rng) {
  if (rng->data->has_cond_reset && rng->data->cr) {
    ulong rate = clk_get_rate(&rng->clock);
    // Errors come back inside the unsigned rate; the cast recovers the negative code.
    if (clk_rate_is_error(rate)) return int(rate);
    if (int error = load_configuration(rng, rate)) return error;
  } else {
    start_with_reset_values(rng);
  }
  // Drops error flags raised during the start, before waiting for the first word. A generator that
  // never delivers one fails the probe.
  rng->regs.write(Generator::sr, 0);
  return wait_until([&] { return rng->regs.get(Generator::drdy); }, kReadyTimeoutUs) ? 0 : timed_out();
}

int disable_clocks(vexa_rng_plat *rng) {
  if (rng->data->nb_clock > 1)
    if (int error = clk_disable(&rng->bus_clock)) return error;
  return clk_disable(&rng->clock);
}

int vexa_rng_probe(udevice *dev) {
  auto *rng = plat<vexa_rng_plat>(dev);
  if (int error = clk_enable(&rng->clock)) return error;
  if (rng->data->nb_clock > 1) {
    if (int error = clk_enable(&rng->bus_clock)) {
      // The caller gets the bus clock's error, so the result of this cleanup is ignored.
      clk_disable(&rng->clock);
      return error;
    }
  }
  // The clocks have to run before the reset and the first register access.
  int error = reset_pulse(&rng->reset, 20);
  if (!error) error = vexa_rng_init(rng);
  if (error) disable_clocks(rng);
  return error;
}

int vexa_rng_remove(udevice *dev) {
  auto *rng = plat<vexa_rng_plat>(dev);
  // Stops the generator while its clocks still run; after `disable_clocks` the registers may be
  // out of reach.
  rng->regs.write(Generator::cr, 0);
  return disable_clocks(rng);
}

int vexa_rng_of_to_plat(udevice *dev) {
  auto *rng = plat<vexa_rng_plat>(dev);
  ulong base = reinterpret_cast<ulong>(dev_read_addr_ptr(dev));
  if (!base) return -ENOMEM;
  rng->regs = Mmio{base};
  rng->data = &variants[dev_get_driver_data(dev)];
  rng->ced = dev_read_bool(dev, "clock-error-detect");
  // With two clocks the names tell them apart; a single clock is taken by its position, so it
  // needs no name.
  if (rng->data->nb_clock > 1) {
    if (int error = clk_get_by_name(dev, "rng_clk", &rng->clock)) return error;
    if (int error = clk_get_by_name(dev, "rng_hclk", &rng->bus_clock)) return error;
  } else if (int error = clk_get_by_index(dev, 0, &rng->clock)) {
    return error;
  }
  return reset_get_by_index(dev, 0, &rng->reset);
}

constexpr dm_rng_ops vexa_rng_ops = {.read = vexa_rng_read};

constexpr udevice_id vexa_rng_match[] = {
    {"zq,vexor25-rng", kVexor25},
    {"zq,vexor21-rng", kVexor21},
    {"zq,vexor13-rng", kVexor13},
    {"zq,vexa-rng", kVexa},
    {},
};

}  // namespace

DRIVER(vexa_rng) = {
    .name = "vexa-rng",
    .id = UCLASS_RNG,
    .of_match = vexa_rng_match,
    .probe = vexa_rng_probe,
    .remove = vexa_rng_remove,
    .of_to_plat = vexa_rng_of_to_plat,
    .plat_auto = sizeof(vexa_rng_plat),
    .ops = &vexa_rng_ops,
};

}  // namespace tarn
