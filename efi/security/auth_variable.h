// Variables that decide what may run: who may change them, and the mode that follows from them.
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
// Derives the mode from the variables: at the start and whenever PK has changed.
[[nodiscard]] efi_status_t efi_init_secure_state();
[[nodiscard]] efi_status_t efi_set_secure_state(u8 secure_boot, u8 setup_mode, u8 audit_mode, u8 deployed_mode);

// Checks the signature in front of a new value; `time` is that of the last change and becomes that of this one. Returns
// the value itself, nothing when the change is refused.
std::optional<ByteView> efi_variable_authenticate(const char16_t *variable, const efi_guid_t *vendor, u32 attributes,
                                                  ByteView data, u64 *time);

// When each kind of variable was deleted by a signed change, since the start; 0 if it wasn't. Only younger changes may
// make it anew: an old one would bring back what its owner has revoked.
extern u64 efi_auth_deletion_times[EFI_AUTH_VAR_COUNT];

}  // namespace tarn
