// The configuration tables, and the initialisation of the system table.
#include <algorithm>
#include <span>

#include "common/console/log.h"
#include "efi/console/console.h"
#include "efi/core/boot_services.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/memory/given_up.h"
#include "efi/memory/memory.h"
#include "efi/runtime/runtime.h"
#include "efi/setup/members.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

// Keeps the list of configuration tables that the system table offers to applications, each a GUID
// with a pointer. The array has a fixed capacity and is allocated during initialisation, which
// must come before the first installation. Adding, replacing and removing go through one function,
// so that the checksum is updated and the event group of the GUID is signalled after each change.
constexpr size_t kMostTables = 16;

std::span<efi_configuration_table> tables() { return {systab.tables, systab.nr_tables}; }

// The result points into the array, so it is only good until a removal moves the entries.
efi_configuration_table *find_table(const efi_guid_t &guid) {
  auto found = std::ranges::find_if(tables(), [&](auto &table) { return table.guid == guid; });
  return found == tables().end() ? nullptr : &*found;
}

}  // namespace

efi_status_t efi_initialize_system_table() {
  void *memory;
  efi_status_t status =
      efi_allocate_pool(EFI_RUNTIME_SERVICES_DATA, kMostTables * sizeof(efi_configuration_table), &memory);
  systab.tables = static_cast<efi_configuration_table *>(memory);
  systab.con_in_handle = systab.con_out_handle = systab.stderr_handle = efi_root;
  systab.con_in = &efi_con_in;
  systab.con_out = systab.std_err = &efi_con_out;
  systab.boottime = &efi_boot_services_table;
  // The checksum covers the fields that are set above, so it has to be computed after them.
  efi_update_table_header_crc32(&systab.hdr);
  efi_update_table_header_crc32(&efi_runtime_services_table.hdr);
  efi_update_table_header_crc32(&efi_boot_services_table.hdr);
  return status;
}

efi_status_t efi_install_configuration_table(const efi_guid_t *guid, void *table) {
  if (!guid) return EFI_INVALID_PARAMETER;
  const efi_guid_t group = *guid;  // copied, because `guid` may point into the table that is changed
  efi_configuration_table *entry = find_table(group);
  if (entry && table) {
    entry->table = table;
  } else if (entry) {
    // Closes the gap and keeps the order: removing entry 1 of 4 moves entries 2 and 3 down to 1
    // and 2.
    std::copy(entry + 1, systab.tables + systab.nr_tables, entry);
    --systab.nr_tables;
  } else {
    if (!table) return EFI_NOT_FOUND;
    // A full array still allows replacing and removing, which are handled above.
    if (systab.nr_tables >= kMostTables) return EFI_OUT_OF_RESOURCES;
    systab.tables[systab.nr_tables++] = {group, table};
  }
  efi_update_table_header_crc32(&systab.hdr);
  efi_signal_event_group(group);
  return EFI_SUCCESS;
}

void efi_forget_configuration_tables(const GivenUpMemory &memory) {
  // Goes backwards, because a removal moves only later entries, and those have been checked
  // already.
  for (size_t i = systab.nr_tables; i--;) {
    // Removing one that exists never fails.
    if (memory.holds(systab.tables[i].table)) (void)efi_install_configuration_table(&systab.tables[i].guid, nullptr);
  }
}

void *efi_get_configuration_table(const efi_guid_t &guid) {
  efi_configuration_table *entry = find_table(guid);
  return entry ? entry->table : nullptr;
}

// Installs the table that tells which conformance profiles this firmware follows.
efi_status_t efi_ecpt_register() {
  void *memory;
  if (efi_status_t status =
          efi_allocate_pool(EFI_BOOT_SERVICES_DATA, sizeof(efi_conformance_profiles_table), &memory)) {
    log_err(LOGC_EFI, "Out of memory\n");
    return status;
  }
  *static_cast<efi_conformance_profiles_table *>(memory) = {1, 1, {efi_ebbr_2_1_guid}};
  efi_status_t status = efi_install_configuration_table(&efi_ecpt_guid, memory);
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Failed to install ECPT\n");
    // No entry refers to the memory after a failed installation, so it is released here.
    efi_free_pool(memory);
  }
  return status;
}

}  // namespace tarn
