// Sets up the registers of a bank from the properties of an external memory's device-tree node. The rows of a table are
// applied in order, because the transaction type decides which of the later properties apply.
#include <algorithm>
#include <array>
#include <string_view>

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/memory/vexa_fmc2.h"
#include "drivers/memory/vexa_fmc2_ebi.h"
#include "lib/error_codes.h"

namespace tarn {

// Tells a setter which register a row is about. Rows with FMC2_REG_NONE have setters that know
// their register, or use the read timings.
enum vexa_fmc2_ebi_register_type { FMC2_REG_NONE, FMC2_REG_BCR, FMC2_REG_BTR, FMC2_REG_BWTR, FMC2_REG_CFGR };

// One device-tree property and the way it reaches a register. vexa_fmc2_ebi_parse_prop calls
// `check`, reads the property, converts it with `calculate` and passes it to `set`. The first two
// functions may be null, `set` may not.
struct vexa_fmc2_prop {
  const char *name;
  bool bprop;  // a flag; otherwise a number
  bool mprop;  // mandatory
  vexa_fmc2_ebi_register_type reg_type;
  u32 reg_mask;                                                                // for a flag
  // Goes to `set` without `calculate`, so for a time it is in clock cycles and not in nanoseconds.
  u32 reset_val;                                                               // for a number that is missing
  int (*check)(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs);  // returns 0 if it applies to this bank
  u32 (*calculate)(vexa_fmc2_ebi *ebi, int cs, u32 value);
  int (*set)(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 setup);
};

namespace {

using Bank = Fmc2Bank;
using Common = Fmc2Common;

struct Timings {  // reads and writes have a register each
  static constexpr Reg32 reg{0};
  static constexpr Field address_setup{reg, 3, 0}, address_hold{reg, 7, 4}, data_setup{reg, 15, 8},
      bus_turnaround{reg, 19, 16}, clock_divider{reg, 23, 20}, data_latency{reg, 27, 24}, access_mode{reg, 29, 28},
      data_hold{reg, 31, 30};
};
// Offsets from the bank's first register. Banks are 8 bytes apart, so the write timings of
// FMC2_EBI2 are at 8 + 0x104 = 0x10c from the controller's base.
constexpr u32 kReadTimings = 0x004, kWriteTimings = 0x104;

enum MemoryType : u32 { kSram, kPsram, kNor };
constexpr u32 kAccessModeD = 3;

Mmio read_timings(const vexa_fmc2_ebi *ebi, int cs) { return Mmio{ebi->bank(cs).base() + kReadTimings}; }
Mmio write_timings(const vexa_fmc2_ebi *ebi, int cs) { return Mmio{ebi->bank(cs).base() + kWriteTimings}; }
Mmio timings(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs) {
  // Every other register type, FMC2_REG_NONE included, leads to the read timings.
  return prop->reg_type == FMC2_REG_BWTR ? write_timings(ebi, cs) : read_timings(ebi, cs);
}

// First generation only. The first bank's bit counts for all banks, so `cs` isn't needed.
bool has_continuous_clock(const vexa_fmc2_ebi *ebi) { return ebi->bank(FMC2_EBI1).get(Bank::continuous_clock); }
// Looking at reads is enough: no transaction type has synchronous writes with asynchronous reads.
bool is_synchronous(const vexa_fmc2_ebi *ebi, int cs) { return ebi->bank(cs).get(Bank::sync_read); }
// True in access mode D or on a multiplexed bus. It reads back what the transaction type and the
// mux row have written, so both have to be applied before the address timings.
bool has_address_phase(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs) {
  return timings(ebi, prop, cs).get(Timings::access_mode) == kAccessModeD || ebi->bank(cs).get(Bank::multiplexed);
}

// --- Checks ---

int applies(bool yes) { return yes ? 0 : -EINVAL; }

// Multiplexing isn't offered for SRAM. For the other memory types the flag decides.
int vexa_fmc2_ebi_check_mux(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  return applies(ebi->bank(cs).get(Bank::memory_type) != kSram);
}

int vexa_fmc2_ebi_check_waitcfg(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  return applies(ebi->bank(cs).get(Bank::memory_type) == kNor && is_synchronous(ebi, cs));
}

int vexa_fmc2_ebi_check_sync_trans(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  return applies(is_synchronous(ebi, cs));
}

int vexa_fmc2_ebi_check_async_trans(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  // Asynchronous timings are unnecessary only if both directions are synchronous. With transaction
  // type 9, PSRAM with synchronous reads alone, writes still need them.
  return applies(!is_synchronous(ebi, cs) || !ebi->bank(cs).get(Bank::sync_write));
}

int vexa_fmc2_ebi_check_cpsize(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  return applies(ebi->bank(cs).get(Bank::memory_type) == kPsram && is_synchronous(ebi, cs));
}

int vexa_fmc2_ebi_check_address_hold(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs) {
  // A check returns 0 for "applies", so the `!` turns its result into true.
  return applies(!vexa_fmc2_ebi_check_async_trans(ebi, prop, cs) && has_address_phase(ebi, prop, cs));
}

int vexa_fmc2_ebi_check_clk_period(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  // A continuous clock is derived from the first bank's divider, so the property is skipped for
  // the other banks.
  return applies(is_synchronous(ebi, cs) && (cs == FMC2_EBI1 || !has_continuous_clock(ebi)));
}

int vexa_fmc2_ebi_check_cclk(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  // The continuous clock's bit has its effect in the first bank's register, so the other banks
  // skip the property.
  return applies(cs == FMC2_EBI1 && is_synchronous(ebi, cs));
}

int vexa_fmc2_ebi_vexor25_check_cclk(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  // Any result other than 0 makes the caller skip the property, so missing access to the common
  // register is no failure of the bank's setup.
  return ebi->access_granted ? applies(is_synchronous(ebi, cs)) : -EACCES;
}

int vexa_fmc2_ebi_vexor25_check_clk_period(const vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs) {
  // With a continuous clock the divider is in the common configuration, which we may not write
  // without access. Otherwise it is in the bank's own timings.
  if (ebi->io_base.get(Common::continuous_clock) && !ebi->access_granted) return -EACCES;
  return applies(is_synchronous(ebi, cs));
}

// --- Conversions ---

u32 divided_round_up(u64 value, u64 by) { return u32(std::min<u64>((value + by - 1) / by, ~0u)); }

// Rounds up, so that a time doesn't become shorter than requested: at a period of 5000 ps, 12 ns
// are 12000 / 5000, thus 3 cycles. The product has 64 bits because 32 would overflow above
// 4'294'967 ns. An unusable clock rate gives 0.
u32 vexa_fmc2_ebi_ns_to_clock_cycles(vexa_fmc2_ebi *ebi, int, u32 nanoseconds) {
  u32 period = vexa_fmc2_clock_period(&ebi->clk);
  return period ? divided_round_up(u64{nanoseconds} * 1000, period) : 0;
}

// Converts to periods of the memory's clock. The register contains the divider less one: with 3 in
// it a period has 4 cycles, so 10 cycles become 3 periods. The divider is read from the hardware,
// so the clock period's row must come before the row that uses this.
u32 vexa_fmc2_ebi_ns_to_clk_period(vexa_fmc2_ebi *ebi, int cs, u32 nanoseconds) {
  Mmio source = read_timings(ebi, has_continuous_clock(ebi) ? int{FMC2_EBI1} : cs);
  return divided_round_up(vexa_fmc2_ebi_ns_to_clock_cycles(ebi, cs, nanoseconds),
                          source.get(Timings::clock_divider) + 1);
}

u32 vexa_fmc2_ebi_vexor25_ns_to_clk_period(vexa_fmc2_ebi *ebi, int cs, u32 nanoseconds) {
  // As in the first generation, but a continuous clock has its divider in the common configuration
  // instead of the first bank.
  u32 divider = ebi->io_base.get(Common::continuous_clock) ? ebi->io_base.get(Common::clock_divider)
                                                           : read_timings(ebi, cs).get(Timings::clock_divider);
  return divided_round_up(vexa_fmc2_ebi_ns_to_clock_cycles(ebi, cs, nanoseconds), divider + 1);
}

// --- Setters ---

u32 one_less(u32 value, u32 most) { return value ? std::min(value - 1, most) : 0; }

// `type` is the property's number and indexes kTypes, so the order of the rows there is part of
// the device-tree interface. Numbers from 12 on are refused before a register is touched.
int vexa_fmc2_ebi_set_trans_type(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 type) {
  // The constants combine into values of the control register. kWrite is bit 12, 0x1000; kRam puts
  // 1 into bits 3 and 2, 0x4; so type 1 is 0x1004. kFlash is 0x8 | 0x40, which makes type 4
  // 0x1048.
  constexpr u32 kWrite = Bank::write_enabled, kOwnWrite = kWrite | Bank::own_write_timings,
                kRam = Bank::memory_type(kPsram), kFlash = Bank::memory_type(kNor) | Bank::flash_access,
                kSyncRead = kWrite | Bank::sync_read, kSync = kSyncRead | Bank::sync_write;
  constexpr struct {
    u32 control, access_mode;
  } kTypes[] = {
      {kWrite, 0},              // mode 1, SRAM
      {kWrite | kRam, 0},       // mode 1, PSRAM
      {kOwnWrite, 0},           // mode A, SRAM
      {kOwnWrite | kRam, 0},    // mode A, PSRAM
      {kWrite | kFlash, 0},     // mode 2, NOR
      {kOwnWrite | kFlash, 1},  // mode B, NOR
      {kOwnWrite | kFlash, 2},  // mode C, NOR
      {kOwnWrite | kFlash, kAccessModeD},
      {kSync | kRam, 0},      // PSRAM, synchronous reads and writes
      {kSyncRead | kRam, 0},  // PSRAM, only reads are synchronous
      {kSync | kFlash, 0},    // the same two for NOR
      {kSyncRead | kFlash, 0},
  };
  // The bits that are replaced. Multiplexing and NWAIT for synchronous transfers are among them
  // although no type sets them: their own rows are skipped when their checks fail, and an old
  // setting would then survive.
  constexpr u32 kDecided = Bank::multiplexed | Bank::memory_type.mask() | Bank::flash_access | Bank::sync_read |
                           Bank::write_enabled | Bank::wait_enabled | Bank::own_write_timings | Bank::sync_write;
  if (type >= std::size(kTypes)) return -EINVAL;
  auto &chosen = kTypes[type];
  read_timings(ebi, cs).set(Timings::access_mode, chosen.access_mode);
  // Without timings of their own, writes follow the read timings, and this register can stay as it
  // is.
  if (chosen.control & Bank::own_write_timings) write_timings(ebi, cs).set(Timings::access_mode, chosen.access_mode);
  Mmio bank = ebi->bank(cs);
  // Bits outside kDecided keep their values, for instance bit 31 of the first bank, which enables
  // the first generation's controller.
  bank.write(Bank::control, (bank.read(Bank::control) & ~kDecided) | chosen.control);
  return 0;
}

// A flag that is missing from the node arrives as 0 and clears its bit, so nothing remains from an
// earlier configuration.
int vexa_fmc2_ebi_set_bit_field(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 on) {
  // The common configuration is counted from the controller's base, a control register from the
  // bank's.
  bool common = prop->reg_type == FMC2_REG_CFGR;
  Mmio regs = common ? ebi->io_base : ebi->bank(cs);
  Reg32 reg = common ? Common::configuration : Bank::control;
  if (on) regs.set_bits(reg, prop->reg_mask);
  else regs.clear_bits(reg, prop->reg_mask);
  return 0;
}

// The field contains the index of the value among the possible ones.
int set_choice(Mmio bank, const Field<u32> &field, std::span<const u32> possible, u32 value) {
  auto found = std::ranges::find(possible, value);
  // A value that isn't in the list is an error and isn't rounded to a neighbour: a bus width of 16
  // is stored as 1, but 32 fails.
  if (found == possible.end()) return -EINVAL;
  bank.set(field, u32(found - possible.begin()));
  return 0;
}

int vexa_fmc2_ebi_set_buswidth(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 bits) {
  static constexpr u32 kWidths[] = {8, 16};
  return set_choice(ebi->bank(cs), Bank::bus_width, kWidths, bits);
}

int vexa_fmc2_ebi_set_cpsize(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 bytes) {
  // The 0 in front is the value for a missing property and stands for no page limit in the choice:
  // it is stored as 0, while 512 is stored as 3.
  static constexpr u32 kSizes[] = {0, 128, 256, 512, 1024};
  return set_choice(ebi->bank(cs), Bank::page_size, kSizes, bytes);
}

int vexa_fmc2_ebi_set_bl_setup(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 cycles) {
  // The field has two bits, so longer times are cut to 3.
  ebi->bank(cs).set(Bank::byte_lane_setup, std::min(cycles, 3u));
  return 0;
}

int vexa_fmc2_ebi_set_address_setup(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  // The bool becomes 0 or 1: with an address phase the setup takes at least one cycle, otherwise
  // it may be 0.
  u32 least = has_address_phase(ebi, prop, cs);
  timings(ebi, prop, cs).set(Timings::address_setup, std::clamp(cycles, least, 15u));
  return 0;
}

int vexa_fmc2_ebi_set_address_hold(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  // 0 isn't accepted here: shorter times are raised to one cycle, longer ones cut to what four
  // bits can hold.
  timings(ebi, prop, cs).set(Timings::address_hold, std::clamp(cycles, 1u, 15u));
  return 0;
}

int vexa_fmc2_ebi_set_data_setup(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  // As for the address hold, the least is one cycle; the field's eight bits end at 255.
  timings(ebi, prop, cs).set(Timings::data_setup, std::clamp(cycles, 1u, 255u));
  return 0;
}

int vexa_fmc2_ebi_set_bus_turnaround(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  // The field contains the cycles less one. The default of 16 is stored as 15, the longest
  // turnaround.
  timings(ebi, prop, cs).set(Timings::bus_turnaround, one_less(cycles, 15));
  return 0;
}

int vexa_fmc2_ebi_set_data_hold(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  bool writes = prop->reg_type == FMC2_REG_BWTR;
  // Writes store the cycles less one, reads the cycles themselves: 3 cycles become 2 for a write
  // and 3 for a read.
  timings(ebi, prop, cs).set(Timings::data_hold, writes ? one_less(cycles, 3) : std::min(cycles, 3u));
  return 0;
}

// The register contains the divider less one, and at least 1: 5 cycles are stored as 4, while 0, 1
// and 2 are all stored as 1, a division by two.
u32 clock_divider(u32 cycles) { return std::clamp(one_less(cycles, 15), 1u, 15u); }

int vexa_fmc2_ebi_set_clk_period(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 cycles) {
  // The divider is kept in the read timings, also for a bank whose writes have timings of their
  // own.
  read_timings(ebi, cs).set(Timings::clock_divider, clock_divider(cycles));
  return 0;
}

int vexa_fmc2_ebi_vexor25_set_clk_period(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *prop, int cs, u32 cycles) {
  // Follows the continuous clock's bit, so that row must have been applied before. The check has
  // already made sure that we may write the common register.
  if (!ebi->io_base.get(Common::continuous_clock)) return vexa_fmc2_ebi_set_clk_period(ebi, prop, cs, cycles);
  ebi->io_base.set(Common::clock_divider, clock_divider(cycles));
  return 0;
}

int vexa_fmc2_ebi_set_data_latency(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 periods) {
  // The field counts the periods beyond the first two: 5 periods are stored as 3, and up to 2 as
  // 0.
  read_timings(ebi, cs).set(Timings::data_latency, periods > 2 ? std::min(periods - 2, 15u) : 0);
  return 0;
}

// All banks share the counter that limits how long a memory stays selected, so the shortest limit applies.
int vexa_fmc2_ebi_set_max_low_pulse(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 cycles) {
  // Without the property the bank takes no part in the counting, and the shared limit stays as it
  // is.
  if (!cycles) return 0;
  // The banks' bits start at 16, so FMC2_EBI3 sets bit 18. Bits of other banks are kept.
  ebi->io_base.set_bits(Common::select_counter, Common::first_counted_bank << cs);
  u32 present = ebi->io_base.get(Common::longest_select), wanted = one_less(cycles, 255);
  // A present value of 0 is taken as no limit so far. If one bank has stored 99 and the next asks
  // for 51 cycles, 50 replaces it; a later request for 200 cycles changes nothing.
  if (!present || present > wanted) ebi->io_base.set(Common::longest_select, wanted);
  return 0;
}

int vexa_fmc2_ebi_vexor25_set_max_low_pulse(vexa_fmc2_ebi *ebi, const vexa_fmc2_prop *, int cs, u32 cycles) {
  // Each bank has its own field here, so no other bank's limit is compared. It holds a code: 0 and
  // 1 stand for themselves, 2 to 64 cycles give 2, and more give 3.
  ebi->bank(cs).set(Bank::longest_select, cycles < 2 ? cycles : cycles <= 64 ? 2 : 3);
  return 0;
}

// --- Tables ---

constexpr auto cycles = vexa_fmc2_ebi_ns_to_clock_cycles;

// Besides the transaction type, the continuous clock must precede the clock period, the clock
// period the data latency, and multiplexing the address timings, because the later rows read those
// settings back. Members left out of a row are null, false or 0.
constexpr std::array first_generation = std::to_array<vexa_fmc2_prop>({
    {.name = "zq,fmc2-ebi-cs-transaction-type", .mprop = true, .set = vexa_fmc2_ebi_set_trans_type},
    {.name = "zq,fmc2-ebi-cs-cclk-enable",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::continuous_clock,
     .check = vexa_fmc2_ebi_check_cclk,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-mux-enable",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::multiplexed,
     .check = vexa_fmc2_ebi_check_mux,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-buswidth", .reset_val = 16, .set = vexa_fmc2_ebi_set_buswidth},
    {.name = "zq,fmc2-ebi-cs-waitpol-high",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::wait_high,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-waitcfg-enable",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::wait_early,
     .check = vexa_fmc2_ebi_check_waitcfg,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-wait-enable",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::wait_enabled,
     .check = vexa_fmc2_ebi_check_sync_trans,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-asyncwait-enable",
     .bprop = true,
     .reg_type = FMC2_REG_BCR,
     .reg_mask = Bank::async_wait,
     .check = vexa_fmc2_ebi_check_async_trans,
     .set = vexa_fmc2_ebi_set_bit_field},
    {.name = "zq,fmc2-ebi-cs-cpsize", .check = vexa_fmc2_ebi_check_cpsize, .set = vexa_fmc2_ebi_set_cpsize},
    {.name = "zq,fmc2-ebi-cs-byte-lane-setup-ns", .calculate = cycles, .set = vexa_fmc2_ebi_set_bl_setup},
    {.name = "zq,fmc2-ebi-cs-address-setup-ns",
     .reg_type = FMC2_REG_BTR,
     .reset_val = 15,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_address_setup},
    {.name = "zq,fmc2-ebi-cs-address-hold-ns",
     .reg_type = FMC2_REG_BTR,
     .reset_val = 15,
     .check = vexa_fmc2_ebi_check_address_hold,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_address_hold},
    {.name = "zq,fmc2-ebi-cs-data-setup-ns",
     .reg_type = FMC2_REG_BTR,
     .reset_val = 255,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_data_setup},
    {.name = "zq,fmc2-ebi-cs-bus-turnaround-ns",
     .reg_type = FMC2_REG_BTR,
     .reset_val = 16,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_bus_turnaround},
    {.name = "zq,fmc2-ebi-cs-data-hold-ns",
     .reg_type = FMC2_REG_BTR,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_data_hold},
    {.name = "zq,fmc2-ebi-cs-clk-period-ns",
     .reset_val = 16,
     .check = vexa_fmc2_ebi_check_clk_period,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_clk_period},
    {.name = "zq,fmc2-ebi-cs-data-latency-ns",
     .check = vexa_fmc2_ebi_check_sync_trans,
     .calculate = vexa_fmc2_ebi_ns_to_clk_period,
     .set = vexa_fmc2_ebi_set_data_latency},
    {.name = "zq,fmc2-ebi-cs-write-address-setup-ns",
     .reg_type = FMC2_REG_BWTR,
     .reset_val = 15,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_address_setup},
    {.name = "zq,fmc2-ebi-cs-write-address-hold-ns",
     .reg_type = FMC2_REG_BWTR,
     .reset_val = 15,
     .check = vexa_fmc2_ebi_check_address_hold,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_address_hold},
    {.name = "zq,fmc2-ebi-cs-write-data-setup-ns",
     .reg_type = FMC2_REG_BWTR,
     .reset_val = 255,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_data_setup},
    {.name = "zq,fmc2-ebi-cs-write-bus-turnaround-ns",
     .reg_type = FMC2_REG_BWTR,
     .reset_val = 16,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_bus_turnaround},
    {.name = "zq,fmc2-ebi-cs-write-data-hold-ns",
     .reg_type = FMC2_REG_BWTR,
     .check = vexa_fmc2_ebi_check_async_trans,
     .calculate = cycles,
     .set = vexa_fmc2_ebi_set_data_hold},
    {.name = "zq,fmc2-ebi-cs-max-low-pulse-ns", .calculate = cycles, .set = vexa_fmc2_ebi_set_max_low_pulse},
});

// On the vexor25, the settings of the clock and the select counters are in other registers.
constexpr auto vexor25 = [] {
  // Works on a copy, so the first generation's table is unchanged. Rows keep their places, and
  // with them the order that the checks depend on.
  auto props = first_generation;
  auto row = [&](std::string_view name) -> vexa_fmc2_prop & {
    // This is evaluated at compile time, so a name that isn't in the table is a compile error and
    // not a stray access at run time.
    return *std::ranges::find_if(props, [&](const vexa_fmc2_prop &prop) { return prop.name == name; });
  };
  auto &continuous = row("zq,fmc2-ebi-cs-cclk-enable");
  // This type makes vexa_fmc2_ebi_set_bit_field, which the row keeps as its setter, write to the
  // common configuration.
  continuous.reg_type = FMC2_REG_CFGR;
  continuous.reg_mask = Common::continuous_clock;
  continuous.check = vexa_fmc2_ebi_vexor25_check_cclk;
  auto &period = row("zq,fmc2-ebi-cs-clk-period-ns");
  period.check = vexa_fmc2_ebi_vexor25_check_clk_period;
  period.set = vexa_fmc2_ebi_vexor25_set_clk_period;
  row("zq,fmc2-ebi-cs-data-latency-ns").calculate = vexa_fmc2_ebi_vexor25_ns_to_clk_period;
  row("zq,fmc2-ebi-cs-max-low-pulse-ns").set = vexa_fmc2_ebi_vexor25_set_max_low_pulse;
  return props;
}();

int vexa_fmc2_ebi_parse_prop(vexa_fmc2_ebi *ebi, ofnode node, const vexa_fmc2_prop *prop, int cs) {
  // Skips the property whatever the check's error is, even if it is mandatory or present in the
  // node. The register then keeps what it had.
  if (prop->check && prop->check(ebi, prop, cs)) return 0;
  u32 value = prop->reset_val;
  // For a number, `value` is expected to keep the reset value if the read fails.
  bool found = prop->bprop ? ofnode_read_bool(node, prop->name) : !ofnode_read_u32(node, prop->name, &value);
  if (!found && prop->mprop) {
    log_err(UCLASS_NOP, "mandatory property %s not defined in the device tree\n", prop->name);
    return -EINVAL;
  }
  // A flag passes on whether it was found. A number is converted only if it came from the node,
  // since the reset value is already in the register's unit.
  if (prop->bprop) value = found;
  else if (found && prop->calculate) value = prop->calculate(ebi, cs, value);
  return prop->set(ebi, prop, cs, value);
}

}  // namespace

int vexa_fmc2_ebi_setup_cs(vexa_fmc2_ebi *ebi, ofnode node, int cs, vexa_fmc2_props props) {
  // The bank is off while its settings change. After an error it stays off, because the function
  // returns before enabling it.
  ebi->bank(cs).set(Bank::enabled, false);
  for (const vexa_fmc2_prop &prop : props) {
    if (int error = vexa_fmc2_ebi_parse_prop(ebi, node, &prop, cs)) {
      log_err(UCLASS_NOP, "property %s could not be set: %d\n", prop.name, error);
      return error;
    }
  }
  ebi->bank(cs).set(Bank::enabled, true);
  return 0;
}

// The tables have static storage, so the spans returned here stay valid while the program runs.
vexa_fmc2_props vexa_fmc2_child_props() { return first_generation; }
vexa_fmc2_props vexa_fmc2_vexor25_child_props() { return vexor25; }

}  // namespace tarn
