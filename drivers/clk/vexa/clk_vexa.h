// How a clock controller of this SoC family is described: tables of clocks, gates and multiplexers.
#pragma once

#include <span>

#include "drivers/clk/clk_provider.h"

namespace tarn {

// A parent by name, or else by its position in the "clocks" list of the controller's node.
struct clk_parent_data {
  const char *name;
  int index;
};

struct vexa_gate_cfg {
  u16 reg_off;
  u8 bit_idx;
};

struct vexa_mux_cfg {
  std::span<const clk_parent_data> parent_data;
  u16 reg_off;
  u8 shift, width;
};

constexpr uint kRifPeripheral = 1u << 31;

// A gated clock. Its parent is given by `parent_data` or, if `mux_id` isn't -1, chosen by a multiplexer.
struct clock_config {
  uint id;
  const char *name;
  clk_parent_data parent_data;
  u32 flags;
  int sec_id;  // access check: kRifPeripheral | number in the firewall, or a resource of the controller; -1: none
  int gate_id;
  int mux_id;
};

struct vexa_clock_match_data {
  std::span<const clock_config> tab_clocks;
  std::span<const vexa_gate_cfg> gates;
  std::span<const vexa_mux_cfg> muxes;
};

struct vexor_rcc_priv {
  ulong base;
  u8 *gate_cpt;  // how many clocks are using each gate
  const vexa_clock_match_data *match_data;
};

// Registers all clocks of the controller that we may use.
[[nodiscard]] int vexa_rcc_init(udevice *dev, const vexa_clock_match_data *data);
extern const clk_ops vexa_clk_ops;

}  // namespace tarn
