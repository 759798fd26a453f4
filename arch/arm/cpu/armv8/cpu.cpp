// The processor's part of starting an operating system, and small functions that start-up needs.
#include "arch/arm/cpu/armv8/cpu.h"

#include "arch/global_data.h"

namespace tarn {

int interrupt_init() { return 0; }
void enable_interrupts() {}
int disable_interrupts() { return 0; }

int cleanup_before_linux() {
  disable_interrupts();
  icache_disable();
  invalidate_icache_all();
  dcache_disable();  // leaves nothing in the caches
  return 0;
}

// switch_to_non_secure_mode() continues here at EL2. Resuming the saved context makes it return to its caller.
extern "C" [[noreturn]] void entry_non_secure(jump_context *context) {
  dcache_enable();
  resume_context(context, 1);
}

void switch_to_non_secure_mode() {
  if (current_el() != 3) return;
  jump_context context;
  if (save_context(&context)) return;
  dcache_disable();
  armv8_switch_to_el2(u64(&context), 0, 0, 0, u64(&entry_non_secure), ES_TO_AARCH64);
}

int arch_reserve_stacks() {
  gd->irq_sp = gd->start_addr_sp;
  return 0;
}

int arch_setup_bdinfo() { return 0; }

}  // namespace tarn
