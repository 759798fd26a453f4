// The SoC's octal memory interfaces. This is what their two protocol drivers share: registers, FIFO transfers, waiting,
// and the delay block that adjusts the sampling point for high speeds.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/regmap.h"
#include "drivers/reset/reset.h"
#include "lib/mmio.h"

namespace tarn {

struct vexa_omi_plat {
  struct regmap *regmap;  // of the system controller, which contains the delay block
  phys_addr_t regs_base;
  phys_addr_t mm_base;
  phys_size_t mm_size;  // 0: not memory-mapped
  struct clk clk;
  reset_ctl_bulk rst_ctl;
  ulong clock_rate;
  u32 dlyb_base;
  bool jedec_flash;  // a HyperFlash that describes itself by SFDP
};

struct vexa_omi_priv {
  int (*check_transfer)(udevice *omi_dev);  // returns 0 if data is read correctly with the current delays
  udevice *dev;                             // the protocol driver's device
  bool is_calibrating;                      // errors are expected, so don't print them
};

enum omi_mode : u32 { kIndirectWrite = 0, kIndirectRead = 1, kMemoryMapped = 3 };

// The highest frequency that works without a calibrated delay block.
constexpr ulong kOmiSafeFrequency = 50'000'000;
constexpr ulong kOmiAbortTimeoutUs = 100'000;
constexpr u32 kOmiServiceInterval = 1 << 20;  // bytes between calls of schedule(), for the watchdog

namespace {

struct Omi {
  static constexpr Reg32 cr{0x00}, dcr1{0x08}, dcr2{0x0c}, sr{0x20}, clear{0x24}, data_length{0x40}, address{0x48},
      ccr{0x100}, tcr{0x108}, instruction{0x110}, hlcr{0x200};
  static constexpr u32 data = 0x50;  // accessed 1, 2 or 4 bytes at a time

  [[maybe_unused]] static constexpr Bit enable{cr, 0}, abort{cr, 1}, chip_select{cr, 24};
  [[maybe_unused]] static constexpr Field fifo_threshold{cr, 13, 8}, mode{cr, 29, 28};
  static constexpr Bit clock_mode{dcr1, 0}, delay_bypass{dcr1, 3};
  static constexpr Field select_high_time{dcr1, 13, 8}, device_size{dcr1, 20, 16}, memory_type{dcr1, 26, 24};
  static constexpr Field prescaler{dcr2, 7, 0};
  static constexpr Bit transfer_error{sr, 0}, complete{sr, 1}, fifo_ready{sr, 2}, busy{sr, 5};
  static constexpr u32 clear_error = 1, clear_complete = 2;
  static constexpr Field dummy_cycles{tcr, 4, 0};
  static constexpr Bit quarter_hold{tcr, 28}, late_sampling{tcr, 30};
};

}  // namespace

inline Mmio omi_regs(udevice *omi_dev) { return Mmio{plat<vexa_omi_plat>(omi_dev)->regs_base}; }

// Enables the interface's clock and resets the interface. `what` is the clock's name in the error message.
[[nodiscard]] int vexa_omi_start(udevice *omi_dev, const char *what);

[[nodiscard]] int vexa_omi_tx_poll(udevice *omi_dev, void *buf, u32 len, bool read);
[[nodiscard]] int vexa_omi_wait_cmd(udevice *omi_dev);
[[nodiscard]] int vexa_omi_wait_for_not_busy(udevice *omi_dev);
int vexa_omi_abort(udevice *omi_dev);  // 0 or -ETIMEDOUT
void vexa_omi_read_fifo(void *val, phys_addr_t fifo, u8 len);
void vexa_omi_write_fifo(void *val, phys_addr_t fifo, u8 len);

[[nodiscard]] int vexa_omi_dlyb_configure(udevice *omi_dev, bool bypass_mode, u32 period_ps);
[[nodiscard]] int vexa_omi_dlyb_set_tap(udevice *omi_dev, u8 tap, bool rx_tap);
[[nodiscard]] int vexa_omi_dlyb_find_tap(udevice *omi_dev, bool rx_only, u8 *window_len);
void vexa_omi_dlyb_get_cr(udevice *omi_dev, u32 *dlyb_cr);
[[nodiscard]] int vexa_omi_dlyb_set_cr(udevice *omi_dev, u32 dlyb_cr);
void vexa_omi_dlyb_stop(udevice *omi_dev);
// Calibrates the sampling point for double data rate.
[[nodiscard]] int vexa_omi_calibrate(udevice *omi_dev, ulong frequency);
u32 vexa_omi_find_byp_cmd(u32 period_ps);

inline u32 omi_period_ps(ulong frequency) { return u32(1'000'000'000 / (frequency / 1000)); }

}  // namespace tarn
