// Initialising UEFI, configuration tables, device trees for operating systems, and the watchdog.
#pragma once

#include "efi/api/types.h"

namespace tarn {

class GivenUpMemory;

[[nodiscard]] int efi_init_early();
// Initialises everything that efi_init_early() doesn't, at the first use of UEFI. Later calls return the first result.
[[nodiscard]] efi_status_t efi_init_obj_list();

[[nodiscard]] efi_status_t efi_install_configuration_table(const efi_guid_t *guid, void *table);
void efi_forget_configuration_tables(const GivenUpMemory &memory);
void *efi_get_configuration_table(const efi_guid_t &guid);  // null when not installed

// These prepare a device tree for an operating system. The first one adds the tree's reservations to the memory map.
// The second one removes the KASLR seed, if the random number protocol makes it unnecessary.
void efi_carve_out_dt_rsv(void *fdt);
void efi_try_purge_kaslr_seed(void *fdt);

[[nodiscard]] efi_status_t efi_set_watchdog(ulong seconds);  // 0 stops it

}  // namespace tarn
