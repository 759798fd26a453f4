// Checks which standards the firmware claims to conform to.
#include <algorithm>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Looks up the conformance profile table among the configuration tables and passes only if it has
// version 1 and lists the EBBR 2.1 profile and nothing else.
int execute() {
  auto *table = static_cast<const efi_conformance_profiles_table *>(efi_st_get_config_table(efi_ecpt_guid));
  if (!table) return efi_st_error("Missing EFI Conformance Profile Table\n");
  if (table->version != 1) return efi_st_error("Wrong table version\n");
  std::span profiles{table->conformance_profiles, table->number_of_profiles};
  if (std::ranges::find(profiles, efi_ebbr_2_1_guid) == profiles.end())
    return efi_st_error("GUID %pU not found\n", &efi_ebbr_2_1_guid);
  // The profile was found above, so a size of 1 rules out further entries.
  if (profiles.size() != 1) return efi_st_error("Expected %d entries, found %d\n", 1, int(profiles.size()));
  return 0;
}

}  // namespace

EFI_UNIT_TEST(ecpt) = {.name = "conformance profile table", .execute = execute};

}  // namespace tarn
