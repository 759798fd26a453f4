// The UEFI programs that are embedded in the loader.
#include "efi/applications/applications.h"

#define EMBEDDED(name) extern "C" [[gnu::visibility("hidden")]] tarn::u8 name##_begin[], name##_end[]
EMBEDDED(__efi_helloworld);
EMBEDDED(__efi_selftest_exit);
EMBEDDED(__efi_selftest_return);
EMBEDDED(__efi_selftest_exception);

namespace tarn {

std::span<u8> efi_hello_world() { return {__efi_helloworld_begin, __efi_helloworld_end}; }

std::span<const u8, kSelfTestProgramSize> efi_selftest_program(SelfTestProgram program) {
  const u8 *start = program == SelfTestProgram::kExits     ? __efi_selftest_exit_begin
                    : program == SelfTestProgram::kReturns ? __efi_selftest_return_begin
                                                           : __efi_selftest_exception_begin;
  return std::span<const u8, kSelfTestProgramSize>{start, kSelfTestProgramSize};
}

}  // namespace tarn
