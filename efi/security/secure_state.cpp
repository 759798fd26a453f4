// The modes of secure boot, and the variables that show them to programs.
#include <algorithm>

#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Derives the secure boot mode from the presence of the PK variable and shows it in variables that
// programs can read. With a key, secure boot is on; without one, the system is in setup mode. The
// result is also kept in a flag, so efi_secure_boot_enabled() reflects the last mode set and
// doesn't read a variable. A table of names serves both directions of lookup: from name and GUID
// to a type, and from a name to its GUID.
constexpr u32 kWritable = EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS;
constexpr u32 kReadOnly = kWritable | EFI_VARIABLE_READ_ONLY;

struct efi_auth_var_name_type {
  const char16_t *name;
  efi_guid_t guid;
  efi_auth_var_type type;
};
constexpr efi_auth_var_name_type name_type[] = {
    {u"PK", efi_global_variable_guid, EFI_AUTH_VAR_PK},
    {u"KEK", efi_global_variable_guid, EFI_AUTH_VAR_KEK},
    {u"db", efi_guid_image_security_database, EFI_AUTH_VAR_DB},
    {u"dbx", efi_guid_image_security_database, EFI_AUTH_VAR_DBX},
    {u"dbt", efi_guid_image_security_database, EFI_AUTH_VAR_DBT},
    {u"dbr", efi_guid_image_security_database, EFI_AUTH_VAR_DBR},
    {u"AuditMode", efi_global_variable_guid, EFI_AUTH_MODE},
    {u"DeployedMode", efi_global_variable_guid, EFI_AUTH_MODE},
};

bool efi_secure_boot = false;

// A variable that is missing, can't be read or doesn't fit in one byte counts as 0, so the mode is
// off.
u8 read_mode(const char16_t *name) {
  u8 mode = 0;
  size_t size = sizeof mode;
  return efi_get_variable_int(name, &efi_global_variable_guid, nullptr, &size, &mode, nullptr) == EFI_SUCCESS ? mode
                                                                                                              : 0;
}

efi_status_t write_mode(const char16_t *name, u8 value, u32 attributes) {
  return efi_set_variable_int(name, &efi_global_variable_guid, attributes, sizeof value, &value, false);
}

efi_status_t transition_to(u8 secure_boot, u8 setup_mode, u8 deployed_mode) {
  if (efi_status_t status = efi_set_secure_state(secure_boot, setup_mode, 0, deployed_mode); status != EFI_SUCCESS) {
    printf("ERROR: Secure state transition failed\n");
    return status;
  }
  // Written only after the four mode variables have been stored successfully.
  return write_mode(u"VendorKeys", 0, kReadOnly);
}

}  // namespace

// Both name and GUID must match: "db" under the global GUID is EFI_AUTH_VAR_NONE, an ordinary
// variable.
efi_auth_var_type efi_auth_var_get_type(const char16_t *name, const efi_guid_t *guid) {
  for (const auto &row : name_type)
    if (row.guid == *guid && !u16_strcmp(row.name, name)) return row.type;
  return EFI_AUTH_VAR_NONE;
}

// The name alone is enough because no name occurs twice in the table. Unknown names get the global
// GUID.
const efi_guid_t *efi_auth_var_get_guid(const char16_t *name) {
  for (const auto &row : name_type)
    if (!u16_strcmp(row.name, name)) return &row.guid;
  return &efi_global_variable_guid;
}

bool efi_secure_boot_enabled() { return efi_secure_boot; }

efi_status_t efi_set_secure_state(u8 secure_boot, u8 setup_mode, u8 audit_mode, u8 deployed_mode) {
  efi_secure_boot = secure_boot;
  struct {
    const char16_t *name;
    u8 value;
    // Whether programs are kept from writing the variable. In setup mode this holds for all four.
    // With a key but neither audit nor deployed mode, AuditMode and DeployedMode stay writable, so
    // that a program can request them.
    bool fixed;
  } const modes[] = {
      {u"SecureBoot", secure_boot, true},
      {u"SetupMode", setup_mode, true},
      {u"AuditMode", audit_mode, audit_mode || setup_mode},
      {u"DeployedMode", deployed_mode, deployed_mode || audit_mode || setup_mode},
  };
  // Stops at the first failure; the variables after it keep their previous values.
  for (const auto &mode : modes) {
    efi_status_t status = write_mode(mode.name, mode.value, mode.fixed ? kReadOnly : kWritable);
    if (status != EFI_SUCCESS) return status;
  }
  return EFI_SUCCESS;
}

efi_status_t efi_init_secure_state() {
  // With a size of 0, a variable that has content is reported as too large for the buffer. This
  // shows that PK exists without reading it; any other status counts as no key.
  size_t size = 0;
  bool has_key =
      efi_get_variable_int(u"PK", &efi_global_variable_guid, nullptr, &size, nullptr, nullptr) == EFI_BUFFER_TOO_SMALL;
  // Deployed mode is carried over only if the variable is exactly 1.
  if (has_key) return transition_to(1, 0, read_mode(u"DeployedMode") == 1);
  // This function also runs after PK was deleted. By then, an application may have requested audit mode, which this
  // firmware doesn't support: the secure state then stays as it is until the reset.
  if (read_mode(u"AuditMode")) {
    printf("ERROR: Secure state transition failed\n");
    return EFI_NOT_FOUND;
  }
  return transition_to(0, 1, 0);
}

}  // namespace tarn
