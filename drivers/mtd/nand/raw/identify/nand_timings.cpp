#include "drivers/mtd/nand/raw/identify/nand_timings.h"

#include <array>

#include "drivers/mtd/nand/raw/nand_chip.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kPicoseconds = 1000;  // in a nanosecond

struct Timing {
  u32 nand_sdr_timings::*value;
  u32 nanoseconds[kNandTimingModes];
};

constexpr Timing kTimings[] = {
    {&nand_sdr_timings::tCCS_min, {500, 500, 500, 500, 500, 500}},
    {&nand_sdr_timings::tALH_min, {20, 10, 10, 5, 5, 5}},
    {&nand_sdr_timings::tADL_min, {400, 400, 400, 400, 400, 400}},
    {&nand_sdr_timings::tALS_min, {50, 25, 15, 10, 10, 10}},
    {&nand_sdr_timings::tAR_min, {25, 10, 10, 10, 10, 10}},
    {&nand_sdr_timings::tCEA_max, {100, 45, 30, 25, 25, 25}},
    {&nand_sdr_timings::tCEH_min, {20, 20, 20, 20, 20, 20}},
    {&nand_sdr_timings::tCH_min, {20, 10, 10, 5, 5, 5}},
    {&nand_sdr_timings::tCHZ_max, {100, 50, 50, 50, 30, 30}},
    {&nand_sdr_timings::tCLH_min, {20, 10, 10, 5, 5, 5}},
    {&nand_sdr_timings::tCLR_min, {20, 10, 10, 10, 10, 10}},
    {&nand_sdr_timings::tCLS_min, {50, 25, 15, 10, 10, 10}},
    {&nand_sdr_timings::tCOH_min, {0, 15, 15, 15, 15, 15}},
    {&nand_sdr_timings::tCS_min, {70, 35, 25, 25, 20, 15}},
    {&nand_sdr_timings::tDH_min, {20, 10, 5, 5, 5, 5}},
    {&nand_sdr_timings::tDS_min, {40, 20, 15, 10, 10, 7}},
    {&nand_sdr_timings::tFEAT_max, {1000, 1000, 1000, 1000, 1000, 1000}},
    {&nand_sdr_timings::tIR_min, {10, 0, 0, 0, 0, 0}},
    {&nand_sdr_timings::tITC_max, {1000, 1000, 1000, 1000, 1000, 1000}},
    {&nand_sdr_timings::tRC_min, {100, 50, 35, 30, 25, 20}},
    {&nand_sdr_timings::tREA_max, {40, 30, 25, 20, 20, 16}},
    {&nand_sdr_timings::tREH_min, {30, 15, 15, 10, 10, 7}},
    {&nand_sdr_timings::tRHOH_min, {0, 15, 15, 15, 15, 15}},
    {&nand_sdr_timings::tRHW_min, {200, 100, 100, 100, 100, 100}},
    {&nand_sdr_timings::tRHZ_max, {200, 100, 100, 100, 100, 100}},
    {&nand_sdr_timings::tRLOH_min, {0, 0, 0, 0, 5, 5}},
    {&nand_sdr_timings::tRP_min, {50, 25, 17, 15, 12, 10}},
    {&nand_sdr_timings::tRR_min, {40, 20, 20, 20, 20, 20}},
    {&nand_sdr_timings::tWB_max, {200, 100, 100, 100, 100, 100}},
    {&nand_sdr_timings::tWC_min, {100, 45, 35, 30, 25, 20}},
    {&nand_sdr_timings::tWH_min, {30, 15, 15, 10, 10, 7}},
    {&nand_sdr_timings::tWHR_min, {120, 80, 80, 80, 80, 80}},
    {&nand_sdr_timings::tWP_min, {50, 25, 17, 15, 12, 10}},
    {&nand_sdr_timings::tWW_min, {100, 100, 100, 100, 100, 100}},
};

constexpr nand_data_interface timing_mode(int mode) {
  nand_data_interface result = {.type = NAND_SDR_IFACE};
  for (const Timing &timing : kTimings) result.sdr.*timing.value = timing.nanoseconds[mode] * kPicoseconds;
  result.sdr.tR_max = 200'000ull * kPicoseconds;
  result.sdr.tRST_max = (mode ? 500'000ull : 250'000'000ull) * kPicoseconds;
  return result;
}

constexpr std::array<nand_data_interface, kNandTimingModes> onfi_sdr_timings = {
    timing_mode(0), timing_mode(1), timing_mode(2), timing_mode(3), timing_mode(4), timing_mode(5)};

}  // namespace

const nand_data_interface *nand_get_default_data_interface() { return &onfi_sdr_timings[0]; }

int onfi_init_data_interface(const nand_chip *chip, nand_data_interface *iface, nand_data_interface_type type,
                             int timing_mode) {
  if (type != NAND_SDR_IFACE || timing_mode < 0 || timing_mode >= kNandTimingModes) return -EINVAL;
  *iface = onfi_sdr_timings[timing_mode];
  if (!chip->onfi_version) return 0;
  const nand_onfi_params &params = chip->onfi_params;
  constexpr u64 kMicrosecond = 1000 * kPicoseconds;
  iface->sdr.tPROG_max = params.t_prog * kMicrosecond;
  iface->sdr.tBERS_max = params.t_bers * kMicrosecond;
  iface->sdr.tR_max = params.t_r * kMicrosecond;
  iface->sdr.tCCS_min = params.t_ccs * kPicoseconds;
  return 0;
}

}  // namespace tarn
