// Access to the registers that exist once for each exception level.
#pragma once

#include "arch/arm/cpu/armv8/cpu.h"

#define READ_SYSREG(name)                         \
  ([] {                                           \
    ::tarn::u64 value;                            \
    asm volatile("mrs %0, " #name : "=r"(value)); \
    return value;                                 \
  }())
#define WRITE_SYSREG(name, value) asm volatile("msr " #name ", %0" ::"r"(::tarn::u64(value)) : "memory")

// The register of the current level: READ_LEVEL(sctlr) reads SCTLR_EL1, _EL2 or _EL3.
#define READ_LEVEL(name)                                 \
  (::tarn::current_el() == 3   ? READ_SYSREG(name##_el3) \
   : ::tarn::current_el() == 2 ? READ_SYSREG(name##_el2) \
                               : READ_SYSREG(name##_el1))
#define WRITE_LEVEL(name, value)                      \
  do {                                                \
    switch (::tarn::current_el()) {                   \
      case 3: WRITE_SYSREG(name##_el3, value); break; \
      case 2: WRITE_SYSREG(name##_el2, value); break; \
      default: WRITE_SYSREG(name##_el1, value);       \
    }                                                 \
  } while (0)

namespace tarn {

inline void data_barrier() { asm volatile("dsb sy" ::: "memory"); }
inline void instruction_barrier() { asm volatile("isb" ::: "memory"); }

constexpr u64 SCTLR_M = 1 << 0, SCTLR_C = 1 << 2, SCTLR_I = 1 << 12;

}  // namespace tarn
