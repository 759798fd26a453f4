// Initialises UEFI in two steps: what drivers need during start-up, and everything else when efi_init_obj_list() is
// first called, usually by the main loop to apply firmware updates.
#include "efi/setup/setup.h"

#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/api/capsule.h"
#include "efi/api/signature.h"
#include "efi/capsule/capsule.h"
#include "efi/console/console.h"
#include "efi/disk/disk.h"
#include "efi/driver/driver.h"
#include "efi/graphics/graphics.h"
#include "efi/network/network.h"
#include "efi/rng/rng.h"
#include "efi/runtime/runtime.h"
#include "efi/setup/members.h"
#include "efi/smbios/smbios.h"
#include "efi/variable/store.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr efi_status_t kNotYet = 1;
constinit efi_status_t efi_obj_list_initialized = kNotYet;

constexpr u32 kForAll = EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS;

efi_status_t set_read_only(const char16_t *name, const efi_guid_t &vendor, const void *data, size_t size) {
  return efi_set_variable_int(name, &vendor, EFI_VARIABLE_READ_ONLY | kForAll, size, data, false);
}

efi_status_t explained(efi_status_t status, const char *message) {
  if (status != EFI_SUCCESS) printf("%s", message);
  return status;
}

// Sets the default language only if there is none yet, because the user may have chosen another one.
efi_status_t set_languages() {
  constexpr char kCodes[] = "en-US";
  constexpr char16_t kLanguage[] = u"PlatformLang";
  efi_status_t status = set_read_only(u"PlatformLangCodes", efi_global_variable_guid, kCodes, sizeof kCodes);
  if (status != EFI_SUCCESS) return status;
  size_t size = 0;
  if (efi_get_variable_int(kLanguage, &efi_global_variable_guid, nullptr, &size, nullptr, nullptr) ==
      EFI_BUFFER_TOO_SMALL)
    return EFI_SUCCESS;
  // The default is only added in memory, because booting must not write to the card. It is saved with the next change
  // of a variable.
  return efi_var_mem_ins(kLanguage, &efi_global_variable_guid, EFI_VARIABLE_NON_VOLATILE | kForAll, sizeof kCodes,
                         kCodes, 0, nullptr, 0, kOwnVariablesEnd);
}

efi_status_t init_languages() {
  return explained(set_languages(), "EFI: cannot initialize platform language settings\n");
}

efi_status_t init_os_indications() {
  constexpr u64 kSupported = EFI_OS_INDICATIONS_FILE_CAPSULE_DELIVERY_SUPPORTED |
                             EFI_OS_INDICATIONS_FMP_CAPSULE_SUPPORTED | EFI_OS_INDICATIONS_CAPSULE_RESULT_VAR_SUPPORTED;
  return set_read_only(u"OsIndicationsSupported", efi_global_variable_guid, &kSupported, sizeof kSupported);
}

efi_status_t init_signature_support() {
  constexpr efi_guid_t kSupported[] = {efi_guid_sha256, efi_guid_cert_x509};
  return explained(set_read_only(u"SignatureSupport", efi_global_variable_guid, kSupported, sizeof kSupported),
                   "EFI: cannot initialize SignatureSupport variable\n");
}

efi_status_t init_capsule_max() {
  constexpr char16_t kLast[] = u"Capsule000F";
  return explained(set_read_only(u"CapsuleMax", efi_guid_capsule_report, kLast, sizeof kLast - sizeof *kLast),
                   "EFI: cannot initialize CapsuleMax variable\n");
}

// The order matters: the variables need the disks, and later steps need the variables. Steps whose hardware is missing
// succeed.
constexpr efi_status_t (*kMembers[])() = {
    efi_disks_register,
    efi_init_variables,
    init_languages,
    init_os_indications,
    efi_initialize_system_table,
    efi_ecpt_register,
    efi_esrt_register,
    efi_rng_register,
    init_signature_support,
    efi_init_runtime_supported,
    efi_load_capsule_drivers,
    efi_gop_register,
    efi_net_register,
    efi_smbios_register,
    efi_watchdog_register,
    init_capsule_max,
    efi_reset_system_init,
};

constexpr efi_status_t (*kEarlyMembers[])() = {efi_root_node_register, efi_console_register, efi_driver_init};

efi_status_t run(std::span<efi_status_t (*const)()> members) {
  for (auto member : members) {
    if (efi_status_t status = member()) return status;
  }
  return EFI_SUCCESS;
}

}  // namespace

int efi_init_early() {
  efi_status_t status = run(kEarlyMembers);
  if (status == EFI_SUCCESS) return 0;
  efi_obj_list_initialized = status;
  return -1;
}

efi_status_t efi_init_obj_list() {
  if (efi_obj_list_initialized == EFI_SUCCESS) efi_disks_try_again();
  if (efi_obj_list_initialized != kNotYet) return efi_obj_list_initialized;
  return efi_obj_list_initialized = run(kMembers);
}

}  // namespace tarn
