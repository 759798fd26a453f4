// The secure firmware as a native test plays it: what a call into it answers.
#pragma once

#include <functional>

#include "arch/arm/cpu/armv8/smccc.h"

namespace tarn {

// Function and three arguments; without a handler every function is unknown.
using SecureCall = std::function<arm_smccc_res(ulong function, ulong a1, ulong a2, ulong a3)>;
extern SecureCall secure_call;

}  // namespace tarn
