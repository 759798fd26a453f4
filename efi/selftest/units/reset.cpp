// Restarting the board, before and after the end of the boot services.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

int execute() {
  static char16_t reason[] = u"Reset by selftest";
  efi_st.runtime->reset_system(EFI_RESET_COLD, EFI_SUCCESS, sizeof reason, reason);
  return efi_st_error("Reset failed.\n");
}

}  // namespace

EFI_UNIT_TEST(reset) = {.name = "reset system", .setup = efi_st_nothing_to_do, .execute = execute, .on_request = true};
EFI_UNIT_TEST(resetrt) = {.name = "reset system runtime",
                          .phase = EFI_SETUP_BEFORE_BOOTTIME_EXIT,
                          .setup = efi_st_nothing_to_do,
                          .execute = execute,
                          .on_request = true};

}  // namespace tarn
