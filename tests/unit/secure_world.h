// A fake secure firmware for unit tests, which define the answers to calls.
#pragma once

#include <functional>

#include "arch/arm/cpu/armv8/smccc.h"

namespace tarn {

// Gets the function's number and three arguments. If this isn't set, all functions are unknown.
using SecureCall = std::function<arm_smccc_res(ulong function, ulong a1, ulong a2, ulong a3)>;
extern SecureCall secure_call;

}  // namespace tarn
