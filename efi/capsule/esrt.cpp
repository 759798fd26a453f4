// The EFI System Resource Table (ESRT), which tells operating systems what firmware is installed, and in which version.
#include <algorithm>

#include "common/console/log.h"
#include "efi/capsule/capsule.h"
#include "efi/capsule/firmware_images.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/core/protocol_notify.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

// The table that is currently installed, owned here; null until the first one is installed.
efi_system_resource_table *esrt;

// Installs an empty table with room for `num_entries` and makes it the current one. The old table
// is freed only after the new one has replaced it, so the system table doesn't point to freed
// memory. If installing fails, the new table is freed and the old one stays.
efi_status_t efi_esrt_allocate_install(u32 num_entries) {
  void *memory;
  size_t size = sizeof(efi_system_resource_table) + num_entries * sizeof(efi_system_resource_entry);
  efi_status_t status = efi_allocate_pool(EFI_BOOT_SERVICES_DATA, size, &memory);
  if (status != EFI_SUCCESS) return status;
  PoolPtr<efi_system_resource_table> table{static_cast<efi_system_resource_table *>(memory)};
  memset(memory, 0, size);
  table->fw_resource_count_max = num_entries;
  table->fw_resource_version = 1;
  status = efi_install_configuration_table(&efi_esrt_guid, table.get());
  if (status != EFI_SUCCESS) return status;
  if (esrt) efi_free_pool(esrt);
  esrt = table.release();
  return EFI_SUCCESS;
}

// Adds or replaces the entry for this type of firmware. If the table is full, the image has appeared after the images
// were counted, and is left out.
void add_image(const efi_firmware_image_descriptor &image, u32 version) {
  // The image type is the key: two images with the same type share one entry, and the later one
  // wins.
  efi_system_resource_entry *end = esrt->entries + esrt->fw_resource_count;
  efi_system_resource_entry *entry =
      std::find_if(esrt->entries, end, [&](const auto &other) { return other.fw_class == image.image_type_id; });
  if (entry == end) {
    if (esrt->fw_resource_count == esrt->fw_resource_count_max) return;
    esrt->fw_resource_count++;
  }
  *entry = {.fw_class = image.image_type_id,
            .fw_version = image.version,
            .lowest_supported_fw_version = version >= 2 ? image.lowest_supported_image_version : 0,
            .last_attempt_version = version >= 3 ? image.last_attempt_version : 0,
            .last_attempt_status = version >= 3 ? image.last_attempt_status : 0};
}

// An event has no caller to report to, so a failure is only logged.
void efi_esrt_new_fmp_notify(efi_event *, void *) {
  if (efi_esrt_populate() != EFI_SUCCESS) log_warning(LOGC_EFI, "ESRT update failed\n");
}

}  // namespace

// Works in two passes, since the table can't grow: the first counts the images, the second fills
// the entries. An error while counting returns before anything is installed, so the previous table
// remains.
efi_status_t efi_esrt_populate() {
  PoolPtr<efi_handle_t> handles;
  size_t count = 0;
  if (efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_guid_firmware_management_protocol, nullptr, &count,
                                   handles.out()) != EFI_SUCCESS)
    return efi_esrt_allocate_install(0);
  auto protocol = [&](size_t i) {
    return efi_interface<efi_firmware_management_protocol>(handles[i], efi_guid_firmware_management_protocol);
  };
  u32 entries = 0;
  for (size_t i = 0; i < count; i++) {
    FirmwareImages images;
    auto *fmp = protocol(i);
    efi_status_t status = fmp ? images.read(fmp) : EFI_NOT_FOUND;
    if (status != EFI_SUCCESS) return status;
    // An upper limit: with shared image types, some of the room stays unused.
    entries += u32(images.count());
  }
  if (efi_status_t status = efi_esrt_allocate_install(entries); status != EFI_SUCCESS) return status;
  // The new table is installed by now, so trouble with an instance only costs entries. One that
  // can't be read is skipped, and one that is gone ends the pass.
  for (size_t i = 0; i < count; i++) {
    FirmwareImages images;
    auto *fmp = protocol(i);
    if (!fmp) break;
    if (images.read(fmp) != EFI_SUCCESS) continue;
    for (size_t image = 0; image < images.count(); image++) add_image(images[image], images.version());
  }
  return EFI_SUCCESS;
}

efi_status_t efi_esrt_register() {
  if (efi_status_t status = efi_esrt_populate(); status != EFI_SUCCESS) return status;
  efi_event *event;
  efi_status_t status =
      efi_create_event(EVT_NOTIFY_SIGNAL, TPL_CALLBACK, efi_service<efi_esrt_new_fmp_notify>, nullptr, nullptr, &event);
  if (status != EFI_SUCCESS) return status;
  // The key is dropped, because the handler goes through all instances again instead of asking
  // which one is new.
  void *registration;
  return efi_register_protocol_notify(&efi_guid_firmware_management_protocol, event, &registration);
}

}  // namespace tarn
