// The SoC's I2C controllers, driven by polling.
#include <algorithm>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "drivers/i2c/i2c.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"
#include "vexa_i2c_timing.h"

namespace tarn {
namespace {

struct Controller {
  static constexpr Reg32 cr1{0x00}, cr2{0x04}, timingr{0x10}, isr{0x18}, icr{0x1c}, rxdr{0x24}, txdr{0x28};

  static constexpr Bit pe{cr1, 0}, anfoff{cr1, 12};
  static constexpr Field dnf{cr1, 11, 8};

  static constexpr Field sadd10{cr2, 9, 0}, sadd7{cr2, 7, 1}, nbytes{cr2, 23, 16};
  static constexpr Bit rd_wrn{cr2, 10}, add10{cr2, 11}, head10r{cr2, 12}, start{cr2, 13}, stop{cr2, 14},
      reload{cr2, 24};

  static constexpr Field presc{timingr, 31, 28}, scldel{timingr, 23, 20}, sdadel{timingr, 19, 16}, sclh{timingr, 15, 8},
      scll{timingr, 7, 0};

  // The flags that `icr` clears have the same positions there.
  static constexpr Bit txe{isr, 0}, txis{isr, 1}, rxne{isr, 2}, nackf{isr, 4}, stopf{isr, 5}, tc{isr, 6}, tcr{isr, 7},
      berr{isr, 8}, arlo{isr, 9}, busy{isr, 15};
  static constexpr u32 failures = nackf | berr | arlo;
};

constexpr ulong kTimeoutUs = 1'000'000;
constexpr uint kLargestChunk = 255;

struct vexa_i2c_data {
  u32 fmp_clr_offset;  // from the register that sets the bits for Fast-mode Plus to the one that clears them
  bool fmp_cr1_bit;    // Fast-mode Plus is a bit in the controller's own `cr1`, which the loader never sets
};
enum Variant { kVexaf7, kVexor15, kVexor13, kVexor25 };
constexpr vexa_i2c_data variants[] = {
    [kVexaf7] = {.fmp_clr_offset = 0x00},
    [kVexor15] = {.fmp_clr_offset = 0x40},
    [kVexor13] = {.fmp_clr_offset = 0x04},
    [kVexor25] = {.fmp_cr1_bit = true},
};

struct vexa_i2c_priv {
  Mmio regs;
  clk clock;
  vexa_i2c_setup setup;
  u32 speed;
  struct regmap *regmap;  // for Fast-mode Plus, or null
  u32 regmap_sreg, regmap_creg, regmap_mask;
};

// A transfer of several messages, with a repeated start between them and a stop at the end.
class Transfer {
 public:
  explicit Transfer(Mmio regs) : regs_{regs} {}

  int run(std::span<i2c_msg> messages) {
    if (regs_.get(Controller::busy)) return -EBUSY;
    int result = transfer(messages);
    // Discards a byte that was written but not sent. Otherwise, the next transfer would begin with it.
    if (result) regs_.write(Controller::isr, Controller::txe);
    if (result == -ETIMEDOUT) restart();
    return result;
  }

 private:
  int transfer(std::span<i2c_msg> messages) {
    for (i2c_msg &message : messages) {
      start(message);
      if (!move(message)) return stop();
    }
    return messages.empty() ? 0 : stop();
  }

  // Resets the controller after a timeout. Otherwise, it might stay in the middle of the transfer and report a busy bus
  // forever.
  void restart() {
    regs_.set(Controller::pe, false);
    regs_.read(Controller::cr1);  // takes time: the controller must stay off for a moment
    regs_.set(Controller::pe, true);
  }

  // Returns those flags of `wanted` that are set, 0 after a timeout.
  u32 wait_for(u32 wanted) {
    u32 seen = 0;
    if (!wait_until([&] { return seen = regs_.read(Controller::isr) & wanted; }, kTimeoutUs)) timed_out_ = true;
    return seen;
  }

  void start(const i2c_msg &message) {
    u32 control = regs_.read(Controller::cr2);
    control &= ~(Controller::rd_wrn | Controller::sadd10.mask() | Controller::add10 | Controller::head10r);
    if (message.flags & I2C_MSG_RD) control |= Controller::rd_wrn;
    control |= message.flags & I2C_MSG_10BIT ? Controller::add10 | Controller::sadd10(message.addr)
                                             : Controller::sadd7(message.addr);
    regs_.write(Controller::cr2, with_count(control, message.len) | Controller::start);
  }

  static u32 with_count(u32 control, uint left) {
    control &= ~(Controller::nbytes.mask() | Controller::reload);
    return control | Controller::nbytes(std::min(left, kLargestChunk)) | Controller::reload(left > kLargestChunk);
  }

  // Transfers the message's data. Returns false after an error.
  bool move(const i2c_msg &message) {
    bool is_read = message.flags & I2C_MSG_RD;
    for (uint done = 0; done < message.len; done++) {
      if (done && done % kLargestChunk == 0 && !next_chunk(message.len - done)) return false;
      u32 seen = wait_for((is_read ? Controller::rxne : Controller::txis) | Controller::failures);
      if (!seen || seen & Controller::failures) return false;
      if (is_read) message.buf[done] = regs_.read(Controller::rxdr);
      else regs_.write(Controller::txdr, message.buf[done]);
    }
    // Also detects whether the chip rejected the address of an empty message, or the last byte.
    u32 seen = wait_for(Controller::tc | Controller::failures);
    return seen && !(seen & Controller::failures);
  }

  bool next_chunk(uint left) {
    u32 seen = wait_for(Controller::tcr | Controller::failures);
    if (!(seen & Controller::tcr)) return false;
    regs_.write(Controller::cr2, with_count(regs_.read(Controller::cr2), left));
    schedule();
    return true;
  }

  int stop() {
    // If the chip didn't acknowledge, the controller ends the transfer by itself.
    if (!regs_.get(Controller::nackf)) regs_.set(Controller::stop, true);
    u32 seen = wait_for(Controller::stopf | Controller::failures);
    int result = timed_out_ ? -ETIMEDOUT : 0;
    if (seen & Controller::nackf) {
      regs_.write(Controller::icr, Controller::nackf);
      if (!(wait_for(Controller::stopf))) return -ETIMEDOUT;
      result = -EIO;
    } else if (seen & Controller::berr) {
      regs_.write(Controller::icr, Controller::berr);
      return -EIO;
    } else if (seen & Controller::arlo) {
      regs_.write(Controller::icr, Controller::arlo);
      return -EAGAIN;
    } else if (!seen) {
      return -ETIMEDOUT;
    }
    regs_.write(Controller::icr, Controller::stopf);
    regs_.clear_bits(Controller::cr2, Controller::sadd7.mask() | Controller::rd_wrn | Controller::head10r |
                                          Controller::nbytes.mask() | Controller::reload);
    return result;
  }

  Mmio regs_;
  bool timed_out_ = false;
};

int vexa_i2c_xfer(udevice *bus, i2c_msg *msgs, int nmsgs) {
  return Transfer{priv<vexa_i2c_priv>(bus)->regs}.run({msgs, size_t(nmsgs)});
}

int set_fast_mode_plus(const vexa_i2c_priv *data, bool on) {
  if (!data->regmap) return 0;
  if (data->regmap_sreg == data->regmap_creg)
    return regmap_update_bits(data->regmap, data->regmap_sreg, data->regmap_mask, on ? data->regmap_mask : 0);
  return regmap_write(data->regmap, on ? data->regmap_sreg : data->regmap_creg, data->regmap_mask);
}

// If the speed can't be reached, falls back to the next lower standard one.
int compute_timing(vexa_i2c_setup *setup, vexa_i2c_timings *timings) {
  for (;;) {
    int error = vexa_i2c_compute_timing(*setup, timings);
    if (!error) return 0;
    if (setup->speed_freq <= I2C_SPEED_STANDARD_RATE) {
      log_err(UCLASS_I2C, "impossible to compute I2C timings.\n");
      return error;
    }
    setup->speed_freq = setup->speed_freq > I2C_SPEED_FAST_RATE ? I2C_SPEED_FAST_RATE : I2C_SPEED_STANDARD_RATE;
  }
}

int vexa_i2c_set_bus_speed(udevice *bus, uint speed) {
  if (!speed || speed > I2C_SPEED_FAST_PLUS_RATE) return -EINVAL;
  auto *data = priv<vexa_i2c_priv>(bus);
  ulong rate = clk_get_rate(&data->clock);
  if (clk_rate_is_error(rate)) return int(rate);
  if (!rate) {
    log_err(UCLASS_I2C, "clock rate is 0\n");
    return -EINVAL;
  }
  data->setup.speed_freq = speed;
  data->setup.clock_src = rate;
  vexa_i2c_timings timings;
  if (int error = compute_timing(&data->setup, &timings)) return error;
  data->speed = data->setup.speed_freq;

  // Timing and filters can only be changed while the controller is off.
  Mmio regs = data->regs;
  regs.set(Controller::pe, false);
  if (int error = set_fast_mode_plus(data, data->speed > I2C_SPEED_FAST_RATE)) return error;
  regs.write(Controller::timingr, Controller::presc(timings.presc) | Controller::scldel(timings.scldel) |
                                      Controller::sdadel(timings.sdadel) | Controller::sclh(timings.sclh) |
                                      Controller::scll(timings.scll));
  regs.set(Controller::anfoff, !data->setup.analog_filter);
  regs.set(Controller::dnf, timings.dnf);
  regs.set(Controller::pe, true);
  return 0;
}

int read_fast_mode_plus(udevice *bus, const vexa_i2c_data &variant) {
  constexpr const char *kProperty = "zq,syscfg-fmp";  // system controller, register, bits
  if (variant.fmp_cr1_bit) return 0;
  struct regmap *map = syscon_regmap_lookup_by_phandle(bus, kProperty);
  if (is_error(map)) return 0;
  u32 cells[3];
  if (int error = dev_read_u32_array(bus, kProperty, cells, std::size(cells))) return error;
  auto *data = priv<vexa_i2c_priv>(bus);
  data->regmap = map;
  data->regmap_sreg = cells[1];
  data->regmap_creg = cells[1] + variant.fmp_clr_offset;
  data->regmap_mask = cells[2];
  return 0;
}

int vexa_of_to_plat(udevice *bus) {
  bool digital_filter = dev_read_bool(bus, "i2c-digital-filter");
  priv<vexa_i2c_priv>(bus)->setup = {
      .rise_time = dev_read_u32_default(bus, "i2c-scl-rising-time-ns", 25),
      .fall_time = dev_read_u32_default(bus, "i2c-scl-falling-time-ns", 10),
      .dnf_ns = digital_filter ? dev_read_u32_default(bus, "i2c-digital-filter-width-ns", 0) : 0,
      .analog_filter = dev_read_bool(bus, "i2c-analog-filter"),
  };
  return read_fast_mode_plus(bus, variants[dev_get_driver_data(bus)]);
}

int vexa_i2c_probe(udevice *bus) {
  auto *data = priv<vexa_i2c_priv>(bus);
  fdt_addr_t base = dev_read_addr(bus);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  data->regs = Mmio{base};

  if (int error = clk_get_by_index(bus, 0, &data->clock)) return error;
  ScopeExit free_clock{[&] { clk_free(&data->clock); }};
  if (int error = clk_enable(&data->clock)) return error;
  reset_ctl reset;
  int error = reset_get_by_index(bus, 0, &reset);
  if (!error) error = reset_pulse(&reset);
  if (error) clk_disable(&data->clock);
  else free_clock.dismiss();
  return error;
}

constexpr dm_i2c_ops vexa_i2c_ops = {.xfer = vexa_i2c_xfer, .set_bus_speed = vexa_i2c_set_bus_speed};

constexpr udevice_id vexa_i2c_of_match[] = {
    {"zq,vexaf7-i2c", kVexaf7},
    {"zq,vexor15-i2c", kVexor15},
    {"zq,vexor13-i2c", kVexor13},
    {"zq,vexor25-i2c", kVexor25},
    {},
};

}  // namespace

DRIVER(vexaf7_i2c) = {
    .name = "vexaf7-i2c",
    .id = UCLASS_I2C,
    .of_match = vexa_i2c_of_match,
    .probe = vexa_i2c_probe,
    .of_to_plat = vexa_of_to_plat,
    .priv_auto = sizeof(vexa_i2c_priv),
    .ops = &vexa_i2c_ops,
};

}  // namespace tarn
