// Calls into the resident secure firmware by the SMC calling convention.
#pragma once

#include "lib/types.h"

namespace tarn {

struct arm_smccc_res {
  ulong a0, a1, a2, a3;
};

// For firmware that returns one register more than the calling convention defines. Callers that don't need it pass
// null.
struct arm_smccc_quirk {
  int id;
  union {
    ulong a6;
  } state;
};

extern "C" {
void __arm_smccc_smc(ulong a0, ulong a1, ulong a2, ulong a3, ulong a4, ulong a5, ulong a6, ulong a7, arm_smccc_res *res,
                     arm_smccc_quirk *quirk);
void __arm_smccc_hvc(ulong a0, ulong a1, ulong a2, ulong a3, ulong a4, ulong a5, ulong a6, ulong a7, arm_smccc_res *res,
                     arm_smccc_quirk *quirk);
// Passes x0 to x17 in and out of one array.
void arm_smccc_1_2_smc(u64 registers[18]);
}

}  // namespace tarn
