// Converts a NAND chip's timings to those of the memory controller.
#include <algorithm>

#include "drivers/memory/vexa_fmc2.h"
#include "drivers/mtd/nand/raw/vexa_fmc2/vexa_fmc2_nand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns the times that the NAND core gives in picoseconds into clock cycles, keeps them in
// `nfc->nand.timings` and writes them to the registers. The stored copy lets the start-up and the
// selection of a die write them again without a new calculation. Later phases are computed from
// earlier ones, because many of the chip's limits apply to sums of phases, so the order of the
// steps matters.
struct Timings {
  static constexpr Reg32 common{0x88}, attribute{0x8c};
};

// Picoseconds, like all times here.
constexpr u64 kIoDelay = 8000, kSyncDelay = 3000, kShortestReadCycle = 30000;

// Extends `value` if necessary, so that `value` + `passes` is at least `required`.
void extend(u64 &value, u64 required, u64 passes) {
  // The test also keeps the unsigned difference from wrapping. With 20000 required and 15000
  // passed, `value` becomes at least 5000.
  if (required > passes) value = std::max(value, required - passes);
}

vexa_fmc2_timings vexa_fmc2_nfc_calc_timings(const nand_sdr_timings &sdr, u64 period) {
  // Rounds up, since a phase may be longer but not shorter than the chip needs: 12000 with a
  // period of 5000 gives 3.
  auto cycles = [period](u64 time) { return (time + period - 1) / period; };
  auto field = [&](u64 time) { return u8(std::min<u64>(cycles(time), 255)); };
  constexpr u64 kHighImpedanceCycles = 1;
  const u64 thiz = (kHighImpedanceCycles + 1) * period;

  u64 twait = std::max({period, u64{sdr.tRP_min}, u64{sdr.tWP_min}, sdr.tREA_max + kIoDelay});
  // The data is driven from `thiz` after the start of the set-up until the wait ends, so set-up +
  // `twait` - `thiz` must reach `tDS_min`.
  auto keep_data_valid = [&](u64 &setup) {
    if (twait > thiz) extend(setup, sdr.tDS_min, twait - thiz);
  };

  u64 tset_mem = period;
  for (u64 required : {sdr.tCS_min, sdr.tALS_min}) extend(tset_mem, required, twait);
  keep_data_valid(tset_mem);

  u64 thold_mem = std::max(period, u64{sdr.tCH_min});
  extend(thold_mem, sdr.tREH_min, tset_mem);
  for (u64 required : {sdr.tRC_min, sdr.tWC_min}) extend(thold_mem, required, tset_mem + twait);

  u64 tset_att = period;
  for (u64 required : {sdr.tCS_min, sdr.tCLS_min, sdr.tALS_min}) extend(tset_att, required, twait);
  extend(tset_att, sdr.tRHW_min, thold_mem);
  keep_data_valid(tset_att);

  u64 thold_att =
      std::max({period, u64{sdr.tALH_min}, u64{sdr.tCH_min}, u64{sdr.tCLH_min}, u64{sdr.tCOH_min}, u64{sdr.tDH_min}});
  // The next access begins with its own set-up, which counts towards these gaps.
  for (u64 required : {sdr.tWB_max + kIoDelay + kSyncDelay, u64{sdr.tADL_min}, u64{sdr.tWH_min}, u64{sdr.tWHR_min}})
    extend(thold_att, required, tset_mem);
  for (u64 required : {sdr.tRC_min, sdr.tWC_min}) extend(thold_att, required, tset_att + twait);

  // These registers hold one cycle less than they mean, in 4 bits. At least one period is taken,
  // so the subtraction can't wrap.
  auto short_field = [&](u64 time) { return u8(std::min<u64>(cycles(std::max(period, time)) - 1, 15)); };
  return {.tclr = short_field(sdr.tCLR_min),
          .tar = short_field(sdr.tAR_min),
          .thiz = kHighImpedanceCycles,
          .twait = field(twait),
          .thold_mem = field(thold_mem),
          .tset_mem = field(tset_mem),
          .thold_att = field(thold_att),
          .tset_att = field(tset_att)};
}

}  // namespace

void vexa_fmc2_nfc_timings_init(nand_chip *chip) {
  vexa_fmc2_nfc *nfc = nand_to_nfc(chip);
  const vexa_fmc2_timings &t = nfc->nand.timings;
  Mmio regs = nfc->io_base;
  u32 control = regs.read(Fmc2Nand::control) & ~(Fmc2Nand::tclr.mask() | Fmc2Nand::tar.mask());
  regs.write(Fmc2Nand::control, control | Fmc2Nand::tclr(t.tclr) | Fmc2Nand::tar(t.tar));
  // For set-up 2, wait 4, hold 3 and `thiz` 1, this is 0x01030402.
  auto word = [&](u8 set, u8 hold) { return set | u32{t.twait} << 8 | u32{hold} << 16 | u32{t.thiz} << 24; };
  regs.write(Timings::common, word(t.tset_mem, t.thold_mem));
  regs.write(Timings::attribute, word(t.tset_att, t.thold_att));
}

int vexa_fmc2_nfc_setup_interface(nand_chip *chip, int chipnr, const nand_data_interface *conf) {
  if (conf->type != NAND_SDR_IFACE) return -EINVAL;
  if (conf->sdr.tRC_min < kShortestReadCycle) return -EOPNOTSUPP;
  // A negative number just asks whether the timings are possible, so nothing is stored or written.
  if (chipnr < 0) return 0;
  vexa_fmc2_nfc *nfc = nand_to_nfc(chip);
  u32 period = vexa_fmc2_clock_period(&nfc->clk);
  // Zero would be the divisor in the calculation.
  if (!period) return -EINVAL;
  nfc->nand.timings = vexa_fmc2_nfc_calc_timings(conf->sdr, period);
  vexa_fmc2_nfc_timings_init(chip);
  return 0;
}

}  // namespace tarn
