// The NAND part of the memory controller: its data, and the functions that its files share.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/gpio/gpio.h"
#include "drivers/mtd/nand/raw/nand_chip.h"
#include "lib/mmio.h"

namespace tarn {

constexpr int FMC2_MAX_CE = 4;

struct vexa_fmc2_timings {  // in clock cycles
  u8 tclr, tar, thiz, twait, thold_mem, tset_mem, thold_att, tset_att;
};

struct vexa_fmc2_nand {
  nand_chip chip;
  vexa_fmc2_timings timings;
  gpio_desc wp_gpio;
  int ncs;
  int cs_used[FMC2_MAX_CE];  // for each die
};

struct vexa_fmc2_nfc {
  nand_hw_control base;
  vexa_fmc2_nand nand;
  nand_ecclayout ecclayout;
  Mmio io_base;
  ulong data_base[FMC2_MAX_CE], cmd_base[FMC2_MAX_CE], addr_base[FMC2_MAX_CE];  // for each chip select
  tarn::clk clk;
  u8 cs_assigned;  // one bit for each chip select
  int cs_sel;      // the one that the registers are set for; -1: none
};

inline vexa_fmc2_nfc *nand_to_nfc(const nand_chip *chip) { return static_cast<vexa_fmc2_nfc *>(chip->priv); }

struct Fmc2Nand {
  static constexpr Reg32 control{0x80};
  static constexpr Bit wait_enabled{control, 1}, enabled{control, 2}, ecc_enabled{control, 6}, bch{control, 8},
      bch8{control, 24}, encodes{control, 25};
  static constexpr Field bus_width{control, 5, 4}, tclr{control, 12, 9}, tar{control, 16, 13},
      ecc_sector{control, 19, 17};
  static constexpr u32 ecc_sector_512 = 1, ecc_sector_after_reset = 3;
};

enum vexa_fmc2_ecc { FMC2_ECC_HAM = 1, FMC2_ECC_BCH4 = 4, FMC2_ECC_BCH8 = 8 };  // correctable bits
constexpr int FMC2_ECC_STEP_SIZE = 512;

// Installs the functions of the ECC engine. The chip's `ecc.strength` must already be set.
void vexa_fmc2_nfc_nand_callbacks_setup(nand_chip *chip);

// Timings of the chip's bus.
[[nodiscard]] int vexa_fmc2_nfc_setup_interface(nand_chip *chip, int chipnr, const nand_data_interface *conf);
void vexa_fmc2_nfc_timings_init(nand_chip *chip);

}  // namespace tarn
