// The standard timings of NAND chips, for the asynchronous modes.
#pragma once

#include "lib/types.h"

namespace tarn {

struct nand_chip;

constexpr int kNandTimingModes = 6;

struct nand_sdr_timings {  // in picoseconds
  u64 tBERS_max;
  u32 tCCS_min;
  u64 tPROG_max, tR_max;
  u32 tALH_min, tADL_min, tALS_min, tAR_min, tCEA_max, tCEH_min, tCH_min, tCHZ_max, tCLH_min, tCLR_min, tCLS_min;
  u32 tCOH_min, tCS_min, tDH_min, tDS_min, tFEAT_max, tIR_min, tITC_max, tRC_min, tREA_max, tREH_min, tRHOH_min;
  u32 tRHW_min, tRHZ_max, tRLOH_min, tRP_min, tRR_min;
  u64 tRST_max;
  u32 tWB_max, tWC_min, tWH_min, tWHR_min, tWP_min, tWW_min;
};

enum nand_data_interface_type { NAND_SDR_IFACE = 0 };

struct nand_data_interface {
  nand_data_interface_type type;
  nand_sdr_timings sdr;
};

const nand_data_interface *nand_get_default_data_interface();  // mode 0, which every chip understands after a reset
[[nodiscard]] int onfi_init_data_interface(const nand_chip *chip, nand_data_interface *iface,
                                           nand_data_interface_type type, int timing_mode);

}  // namespace tarn
