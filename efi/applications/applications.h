// The UEFI programs that are embedded in the loader.
#pragma once

#include <span>

#include "efi/api/types.h"

namespace tarn {

std::span<u8> efi_hello_world();

// The self-test's programs, distinguished by how they end.
enum class SelfTestProgram { kExits, kReturns, kCrashes };
constexpr size_t kSelfTestProgramSize = 12720;
std::span<const u8, kSelfTestProgramSize> efi_selftest_program(SelfTestProgram program);

}  // namespace tarn
