// The external bus of the memory controller: its record, registers and the properties of its banks. The first
// generation of the controller is that of the vexor1; the vexor25 has some settings in other registers.
#pragma once

#include <span>

#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "lib/mmio.h"

namespace tarn {

struct vexa_fmc2_ebi_data;

struct vexa_fmc2_ebi {
  tarn::clk clk;
  Mmio io_base;
  const vexa_fmc2_ebi_data *data;
  u8 bank_assigned;     // a bit for each bank
  bool access_granted;  // to the configuration that all banks share

  Mmio bank(int cs) const { return Mmio{io_base.base() + 8 * cs}; }
};

enum vexa_fmc2_ebi_bank { FMC2_EBI1, FMC2_EBI2, FMC2_EBI3, FMC2_EBI4, FMC2_NAND, FMC2_MAX_BANKS };

struct Fmc2Bank {  // offsets from the bank's first register
  static constexpr Reg32 control{0x00};
  static constexpr Bit enabled{control, 0}, multiplexed{control, 1}, flash_access{control, 6}, sync_read{control, 8},
      wait_high{control, 9}, wait_early{control, 11}, write_enabled{control, 12}, wait_enabled{control, 13},
      own_write_timings{control, 14}, async_wait{control, 15}, sync_write{control, 19};
  static constexpr Bit continuous_clock{control, 20};      // first generation; the first bank's bit applies to all
  static constexpr Field longest_select{control, 21, 20};  // vexor25
  static constexpr Field memory_type{control, 3, 2}, bus_width{control, 5, 4}, page_size{control, 18, 16},
      byte_lane_setup{control, 23, 22};
};

// Registers shared by all banks.
struct Fmc2Common {
  static constexpr Reg32 select_counter{0x20};  // first generation
  static constexpr Field longest_select{select_counter, 15, 0};
  static constexpr u32 first_counted_bank = 1 << 16;

  static constexpr Reg32 configuration{0x20};  // vexor25
  static constexpr Field clock_divider{configuration, 19, 16};
  static constexpr Bit continuous_clock{configuration, 20}, enabled{configuration, 31};
};

// Programs a bank from the properties of its node, then enables it.
using vexa_fmc2_props = std::span<const struct vexa_fmc2_prop>;
[[nodiscard]] int vexa_fmc2_ebi_setup_cs(vexa_fmc2_ebi *ebi, ofnode node, int cs, vexa_fmc2_props props);
vexa_fmc2_props vexa_fmc2_child_props();  // first generation
vexa_fmc2_props vexa_fmc2_vexor25_child_props();

}  // namespace tarn
