// Clocks: consumers get handles through their device-tree node, to switch clocks and to read and set their rates;
// providers are devices of class "clk". A clock that is a device of its own has one registered record, shared by all
// handles with its id.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

struct ofnode_phandle_args;

enum clk_flags : u32 {
  CLK_RATE_FROM_PARENT = 0x4,
  CLK_RATE_UNCACHED = 0x40,
  CLK_CRITICAL = 0x800,
};

struct clk {
  udevice *dev;
  s64 rate;  // 0: not read yet
  u32 flags;
  int enable_count;
  ulong id;  // the clock's number in the low 24 bits, its provider's sequence number + 1 above them
  ulong data;
};

struct clk_bulk {
  clk *clks;
  uint count;
};

// For a registered clock, all functions except of_xlate, request and rfree get its record, not the caller's handle.
// Rates are in Hz; an error is returned as a negative number in the same type.
struct clk_ops {
  int (*of_xlate)(clk *clock, ofnode_phandle_args *args);
  int (*request)(clk *clock);
  int (*rfree)(clk *clock);
  ulong (*round_rate)(clk *clock, ulong rate);
  ulong (*get_rate)(clk *clock);
  ulong (*set_rate)(clk *clock, ulong rate);
  int (*set_parent)(clk *clock, clk *parent);
  int (*enable)(clk *clock);
  int (*disable)(clk *clock);
};

enum clk_defaults_stage {
  CLK_DEFAULTS_PRE,         // before a device's probe
  CLK_DEFAULTS_POST,        // after the probe of a clock provider
  CLK_DEFAULTS_POST_FORCE,  // the same, also before relocation
};

constexpr ulong kClockNumberMask = 0xffffff;

// The id under which clock `number` of a provider is known.
inline ulong clk_provider_id(const udevice *provider, ulong number) {
  return ulong(dev_seq(provider) + 1) << 24 | (number & kClockNumberMask);
}

inline bool clk_valid(const clk *clock) { return clock && clock->dev; }
inline bool clk_rate_is_error(ulong rate) { return long(rate) < 0; }

[[nodiscard]] int clk_get_by_index(udevice *dev, int index, clk *clock);
[[nodiscard]] int clk_get_by_index_nodev(ofnode node, int index, clk *clock);
[[nodiscard]] int clk_get_by_name(udevice *dev, const char *name, clk *clock);
[[nodiscard]] int clk_get_by_name_nodev(ofnode node, const char *name, clk *clock);
[[nodiscard]] int clk_get_by_indexed_prop(udevice *dev, const char *prop_name, int index, clk *clock);
[[nodiscard]] int clk_get_bulk(udevice *dev, clk_bulk *bulk);
clk *devm_clk_get(udevice *dev, const char *id);
[[nodiscard]] int clk_get_by_id(ulong id, clk **clkp);
[[nodiscard]] int clk_request(udevice *dev, clk *clock);
int clk_free(clk *clock);
clk *dev_get_clk_ptr(udevice *dev);
inline ulong clk_get_id(const clk *clock) { return clock->id & kClockNumberMask; }

ulong clk_get_rate(clk *clock);
clk *clk_get_parent(clk *clock);
s64 clk_get_parent_rate(clk *clock);
ulong clk_set_rate(clk *clock, ulong rate);
[[nodiscard]] int clk_set_parent(clk *clock, clk *parent);
[[nodiscard]] int clk_enable(clk *clock);
int clk_disable(clk *clock);
[[nodiscard]] int clk_enable_bulk(clk_bulk *bulk);
int clk_release_all(clk *clks, int count);
[[nodiscard]] int clk_set_defaults(udevice *dev, clk_defaults_stage stage);
ulong clk_generic_get_rate(clk *clock);

// Clocks that are devices of their own: `clock` is embedded in the caller's record, which lives as long as the device.
[[nodiscard]] int clk_register(clk *clock, const char *drv_name, const char *name, const char *parent_name);
const char *clk_hw_get_name(const clk *clock);
bool clk_dev_binded(const clk *clock);

struct clk_fixed_rate {
  clk clock;
  ulong fixed_rate;
};

// A registered clock that runs at its parent's rate times `mult` / `div`.
struct clk_fixed_factor {
  clk clock;
  uint mult, div;
};
extern const clk_ops ccf_clk_fixed_factor_ops;

}  // namespace tarn
