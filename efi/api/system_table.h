// The system table, through which applications find everything else, and the small tables that it refers to.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Lays out the table that a program receives at its entry point, from which it reaches the
// consoles, the boot and runtime services, and the configuration tables. The latter are found by
// comparing GUIDs, such as those for the device tree or ACPI.
struct efi_boot_services;
struct efi_runtime_services;
struct efi_simple_text_input_protocol;
struct efi_simple_text_output_protocol;

struct efi_configuration_table {
  efi_guid_t guid;
  void *table;
};

struct efi_system_table {
  efi_table_hdr hdr;
  const char16_t *fw_vendor;
  u32 fw_revision;
  efi_handle_t con_in_handle;
  efi_simple_text_input_protocol *con_in;
  efi_handle_t con_out_handle;
  efi_simple_text_output_protocol *con_out;
  efi_handle_t stderr_handle;
  efi_simple_text_output_protocol *std_err;
  efi_runtime_services *runtime;
  efi_boot_services *boottime;
  // Counts the entries in tables; there is no end marker, so both members have to be updated
  // together.
  size_t nr_tables;
  efi_configuration_table *tables;
};
static_assert(sizeof(efi_system_table) == 120);
constexpr u64 EFI_SYSTEM_TABLE_SIGNATURE = 0x5453595320494249;  // "IBI SYST"

struct efi_conformance_profiles_table {
  u16 version, number_of_profiles;
  // Room for one GUID only, so number_of_profiles can't exceed 1 unless the array grows with it.
  efi_guid_t conformance_profiles[1];
};

inline constexpr efi_guid_t efi_guid_fdt = "b1b621d5-f19c-41a5-830b-d9152c69aae0"_guid;
inline constexpr efi_guid_t efi_guid_acpi_20 = "8868e871-e4f1-11d3-bc22-0080c73c8881"_guid;
inline constexpr efi_guid_t efi_guid_smbios = "eb9d2d31-2d88-11d3-9a16-0090273fc14d"_guid;
inline constexpr efi_guid_t efi_ecpt_guid = "36122546-f7ef-4c8f-bd9b-eb8525b50c0b"_guid;
inline constexpr efi_guid_t efi_ebbr_2_1_guid = "cce33c35-74ac-4087-bce7-8b29b02eeb27"_guid;

}  // namespace tarn
