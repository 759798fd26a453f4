// The variables that decide which programs may run: who may change them, and the secure boot mode that results from
// them.
#pragma once

#include <optional>

#include "efi/api/signature.h"

namespace tarn {

enum efi_auth_var_type : int {
  EFI_AUTH_VAR_NONE,
  EFI_AUTH_MODE,
  EFI_AUTH_VAR_PK,  // from here on: signature databases
  EFI_AUTH_VAR_KEK,
  EFI_AUTH_VAR_DB,
  EFI_AUTH_VAR_DBX,
  EFI_AUTH_VAR_DBT,
  EFI_AUTH_VAR_DBR,
  EFI_AUTH_VAR_COUNT,
};

efi_auth_var_type efi_auth_var_get_type(const char16_t *name, const efi_guid_t *guid);
const efi_guid_t *efi_auth_var_get_guid(const char16_t *name);

bool efi_secure_boot_enabled();
// Determines the mode from the variables. Called at the start, and whenever PK has changed.
[[nodiscard]] efi_status_t efi_init_secure_state();
[[nodiscard]] efi_status_t efi_set_secure_state(u8 secure_boot, u8 setup_mode, u8 audit_mode, u8 deployed_mode);

// Returns the new value, which follows its signature in `data`, or nothing if it is rejected. The signature is checked
// only with secure boot. `*time` is the time stamp of the last change, and is set to that of this one.
std::optional<ByteView> efi_variable_authenticate(const char16_t *variable, const efi_guid_t *vendor, u32 attributes,
                                                  ByteView data, u64 *time);

// The time stamps of signed deletions since the start, for each type of variable; 0 if there was none. Only a newer
// change may create the variable again: an older one would restore what its owner has revoked.
extern u64 efi_auth_deletion_times[EFI_AUTH_VAR_COUNT];

}  // namespace tarn
