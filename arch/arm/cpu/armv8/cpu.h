// The 64-bit Arm core: caches, translation tables, exception levels, the generic timer and the crash dump's frame.
#pragma once

#include "lib/types.h"

namespace tarn {

// Caches and the MMU. The range functions work on whole cache lines: a device's buffer must start and end at a line
// boundary.
constexpr ulong kCacheLine = 64;
void icache_enable();
void icache_disable();
int icache_status();
void invalidate_icache_all();
void dcache_enable();
void dcache_disable();  // also the MMU, as expected by programs that take over the processor
// Switches off only the cache. Without the MMU, all memory would be device memory, where unaligned accesses fault.
void dcache_bypass();
int dcache_status();
void invalidate_dcache_all();
void flush_dcache_all();
void invalidate_dcache_range(ulong start, ulong stop);
void flush_dcache_range(ulong start, ulong stop);
void flush_cache(ulong start, ulong size);

enum dcache_option : u64 {
  DCACHE_OFF = 0 << 2,           // device memory: accesses must be aligned, and are neither merged nor reordered
  DCACHE_WRITETHROUGH = 3 << 2,  // normal memory, not cached
  DCACHE_WRITEBACK = 4 << 2,
  DCACHE_WRITEALLOC = DCACHE_WRITEBACK,
};

// One region of the memory map; the map ends with a region of size 0.
struct mm_region {
  u64 virt, phys, size, attrs;
};
extern mm_region *mem_map;
constexpr int kDramPieces = 33;                    // the map's last entries: DRAM, with up to 32 gaps in it
constexpr u64 kDeviceMemory = 0x0060000000000000;  // never executed
constexpr u64 kNormalMemory = 0x310;               // write-back, inner shareable

u64 get_page_table_size();
void mmu_set_region_dcache_behaviour(phys_addr_t start, size_t size, dcache_option option);
// Whether the translation tables map the whole range. Works even while the MMU is off.
bool mmu_is_mapped(phys_addr_t start, phys_size_t size);

// Exception levels.
uint current_el();
int cleanup_before_linux();
void switch_to_non_secure_mode();
extern "C" {
constexpr u64 ES_TO_AARCH64 = 1, ES_TO_AARCH32 = 0;
[[noreturn]] void armv8_switch_to_el2(u64 arg0, u64 arg1, u64 arg2, u64 arg3, u64 entry_point, u64 state);
[[noreturn]] void armv8_switch_to_el1(u64 arg0, u64 arg1, u64 arg2, u64 arg3, u64 entry_point, u64 state);
}

// The generic timer; it counts from power-on and needs no set-up.
ulong get_tbclk();
unsigned long long get_ticks();
ulong timer_get_boot_us();

[[nodiscard]] int interrupt_init();
void enable_interrupts();
int disable_interrupts();

[[nodiscard]] int arch_reserve_stacks();
[[nodiscard]] int arch_setup_bdinfo();

// The registers that the exception vectors save on the stack.
struct pt_regs {
  ulong spsr, elr, esr;
  ulong regs[31];
};

// Saved execution context: x19 to x29, return address and stack pointer.
struct jump_context {
  u64 registers[13];
};
extern "C" {
[[gnu::returns_twice]] int save_context(jump_context *context);
[[noreturn]] void resume_context(jump_context *context, int result);
}

}  // namespace tarn
