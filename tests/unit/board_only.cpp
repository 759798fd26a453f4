// Replaces what needs the board's hardware: registers, memory at fixed addresses, caches, exception levels. If a test
// needs a function to do more than it does here, the test defines it itself, which replaces this definition.
#include <cstdlib>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/arm/cpu/armv8/smccc.h"
#include "board/board.h"
#include "board/environment_location.h"
#include "boot/start_image.h"
#include "common/heap/heap.h"
#include "common/panic/panic.h"
#include "drivers/soc/soc.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"
#include "startup/run_steps.h"

namespace tarn {

int do_reset(const cmd_tbl *, int, int, char *const[]) { return 0; }
void hang() { abort(); }
void panic_str(const char *text) { panic("%s", text); }
int initf_malloc() { return 0; }

u32 get_bootmode() { return 0; }
env_location env_get_location(env_operation, int prio) { return prio ? ENVL_UNKNOWN : ENVL_NOWHERE; }
int is_flash_available() { return 0; }

void arch_lmb_reserve(lmb *) {}
phys_size_t memory_at(phys_addr_t start) {
  const phys_addr_t ram_end = gd->ram_base + gd->ram_size;  // 0 unless a test limits the RAM
  return !start ? 0 : start < ram_end ? ram_end - start : ~start;
}
phys_size_t mapped_at(phys_addr_t start) { return memory_at(start); }
phys_size_t writable_memory_at(phys_addr_t start) { return memory_at(start); }
phys_size_t free_ram_at(phys_addr_t start) { return memory_at(start); }

int start_image(const ImageRequest &) { return 1; }
int start_arm64_kernel(const ImageRequest &) { return 1; }

void icache_enable() {}
void icache_disable() {}
int icache_status() { return 1; }
void dcache_enable() {}
void dcache_disable() {}
void dcache_bypass() {}
int dcache_status() { return 1; }
void invalidate_dcache_all() {}
void flush_dcache_all() {}
u64 get_page_table_size() { return 0; }
void mmu_set_region_dcache_behaviour(phys_addr_t, size_t, dcache_option) {}
bool mmu_is_mapped(phys_addr_t, phys_size_t) { return true; }

uint current_el() { return 2; }
extern "C" {
int unmask_serrors() { return 0; }
void armv8_switch_to_el2(u64, u64, u64, u64, u64, u64) { abort(); }
void armv8_switch_to_el1(u64, u64, u64, u64, u64, u64) { abort(); }
int save_context(jump_context *) { return 0; }
void resume_context(jump_context *, int) { abort(); }
void __arm_smccc_hvc(ulong, ulong, ulong, ulong, ulong, ulong, ulong, ulong, arm_smccc_res *, arm_smccc_quirk *) {
  abort();
}
}

}  // namespace tarn
