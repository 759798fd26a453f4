// The Arm generic timer: counts from power-on, at a rate that the earlier boot stage has stored in a register.
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "system_registers.h"

namespace tarn {

ulong get_tbclk() { return READ_SYSREG(cntfrq_el0); }

unsigned long long get_ticks() {
  instruction_barrier();
  u64 ticks = READ_SYSREG(cntpct_el0);
  gd->arch.tbl = uint(ticks);
  return ticks;
}

// Converts whole seconds and the rest separately: the product of all ticks would overflow after some days.
ulong timer_get_boot_us() {
  u64 ticks = get_ticks(), rate = get_tbclk();
  return ticks / rate * 1000000 + ticks % rate * 1000000 / rate;
}

}  // namespace tarn
