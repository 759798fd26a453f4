// Bringing UEFI up, and what hangs from the system table.
#pragma once

#include "efi/api/types.h"

namespace tarn {

class GivenUpMemory;

[[nodiscard]] int efi_init_early();
// Everything else, at the first use of UEFI. The first result is kept.
[[nodiscard]] efi_status_t efi_init_obj_list();

[[nodiscard]] efi_status_t efi_install_configuration_table(const efi_guid_t *guid, void *table);
void efi_forget_configuration_tables(const GivenUpMemory &memory);
void *efi_get_configuration_table(const efi_guid_t &guid);  // null when not installed

// A device tree for an operating system: its reservations enter the memory map, and the seed that a random number
// protocol makes superfluous goes.
void efi_carve_out_dt_rsv(void *fdt);
void efi_try_purge_kaslr_seed(void *fdt);

[[nodiscard]] efi_status_t efi_set_watchdog(ulong seconds);  // 0 stops it

}  // namespace tarn
