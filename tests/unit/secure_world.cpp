/*
 * Answers secure monitor calls through the test's secure_call, or with -1 for an unknown function
 * if that is empty.
 */
#include "secure_world.h"

namespace tarn {

SecureCall secure_call;

extern "C" void __arm_smccc_smc(ulong function, ulong a1, ulong a2, ulong a3, ulong, ulong, ulong, ulong,
                                arm_smccc_res *res, arm_smccc_quirk *) {
  *res = secure_call ? secure_call(function, a1, a2, a3) : arm_smccc_res{-1ul, 0, 0, 0};
}

}  // namespace tarn
