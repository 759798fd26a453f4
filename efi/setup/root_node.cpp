// Creates the firmware's own handle, with the protocols that exist only once.
#include "efi/collation/collation.h"
#include "efi/device_path/device_path.h"
#include "efi/hii/hii.h"
#include "efi/setup/dt_fixup.h"
#include "efi/setup/members.h"

namespace tarn {
namespace {

// Gives the firmware one handle that carries its device path and the protocols with a single
// instance. The path is a vendor node directly followed by an end node, because readers step
// through it by the length in each header. The system table uses this handle for its consoles, so
// it has to be registered before that table is initialised.
struct RootPath {
  efi_device_path_vendor vendor;
  efi_device_path end;
};
constinit RootPath root_path = {
    {{DEVICE_PATH_TYPE_HARDWARE_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR, sizeof(efi_device_path_vendor)}, efi_q_tarn_guid},
    {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, sizeof(efi_device_path)}};

}  // namespace

efi_status_t efi_root_node_register() {
  // The arguments are pairs of GUID and interface, ended by the null pointer.
  efi_status_t status = efi_install_multiple_protocol_interfaces(
      &efi_root, &efi_guid_device_path, &root_path, &efi_guid_device_path_to_text_protocol, &efi_device_path_to_text,
      &efi_guid_device_path_utilities_protocol, &efi_device_path_utilities, &efi_dt_fixup_protocol_guid,
      &efi_dt_fixup_prot, &efi_guid_unicode_collation_protocol2, &efi_unicode_collation_protocol2,
      &efi_guid_hii_string_protocol, &efi_hii_string, &efi_guid_hii_database_protocol, &efi_hii_database, nullptr);
  if (status == EFI_SUCCESS) efi_root->type = EFI_OBJECT_TYPE_Q_TARN_FIRMWARE;
  return status;
}

}  // namespace tarn
