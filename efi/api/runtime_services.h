// The runtime services, which an operating system can still call after ExitBootServices.
#pragma once

#include "drivers/firmware/psci.h"
#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

// Lays out the table of functions for time, variables, reset and capsules, with the flags that
// they take. An operating system that wants them at other addresses calls set_virtual_address_map
// after leaving the boot services, and convert_pointer serves to adjust stored pointers during
// that change. The properties table at the end tells it which functions still work by then.
struct efi_capsule_header;

constexpr u32 EFI_VARIABLE_NON_VOLATILE = 0x1;
constexpr u32 EFI_VARIABLE_BOOTSERVICE_ACCESS = 0x2;
constexpr u32 EFI_VARIABLE_RUNTIME_ACCESS = 0x4;
constexpr u32 EFI_VARIABLE_HARDWARE_ERROR_RECORD = 0x8;
constexpr u32 EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS = 0x10;
constexpr u32 EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS = 0x20;
// This asks for a way of writing and isn't stored as a property of the variable.
constexpr u32 EFI_VARIABLE_APPEND_WRITE = 0x40;

struct efi_runtime_services {
  efi_table_hdr hdr;
  efi_status_t (*get_time)(efi_time *time, efi_time_cap *capabilities);
  efi_status_t (*set_time)(efi_time *time);
  efi_status_t (*get_wakeup_time)(u8 *enabled, u8 *pending, efi_time *time);
  efi_status_t (*set_wakeup_time)(bool enabled, efi_time *time);
  // The map must be stepped by descriptor_size, which may be larger than sizeof(efi_mem_desc).
  efi_status_t (*set_virtual_address_map)(size_t map_size, size_t descriptor_size, u32 version, efi_mem_desc *map);
  efi_status_t (*convert_pointer)(size_t debug_disposition, void **address);
  efi_status_t (*get_variable)(const char16_t *name, const efi_guid_t *vendor, u32 *attributes, size_t *data_size,
                               void *data);
  // A listing starts with an empty name, and further calls pass back the previous name and vendor
  // unchanged. name_size is in bytes.
  efi_status_t (*get_next_variable_name)(size_t *name_size, char16_t *name, efi_guid_t *vendor);
  // A data_size of 0 deletes the variable, unless the attributes ask for an append or an
  // authenticated write.
  efi_status_t (*set_variable)(const char16_t *name, const efi_guid_t *vendor, u32 attributes, size_t data_size,
                               const void *data);
  efi_status_t (*get_next_high_mono_count)(u32 *high_count);
  void (*reset_system)(efi_reset_type type, efi_status_t status, ulong data_size, void *data);
  efi_status_t (*update_capsule)(efi_capsule_header **capsules, size_t count, u64 scatter_gather_list);
  efi_status_t (*query_capsule_caps)(efi_capsule_header **capsules, size_t count, u64 *maximum_capsule_size,
                                     int *reset_type);
  efi_status_t (*query_variable_info)(u32 attributes, u64 *maximum_storage, u64 *remaining_storage, u64 *maximum_size);
};
// A 24-byte header and 14 pointers: 24 + 14 * 8 = 136.
static_assert(sizeof(efi_runtime_services) == 136);
constexpr u64 EFI_RUNTIME_SERVICES_SIGNATURE = 0x56524553544e5552;  // "RUNTSERV"

// The bits don't follow the order of the table's members: get_variable is the seventh function but
// has bit 4. All five flags together give 0x5b0.
constexpr u32 EFI_RT_SUPPORTED_GET_VARIABLE = 0x10;
constexpr u32 EFI_RT_SUPPORTED_GET_NEXT_VARIABLE_NAME = 0x20;
constexpr u32 EFI_RT_SUPPORTED_SET_VIRTUAL_ADDRESS_MAP = 0x80;
constexpr u32 EFI_RT_SUPPORTED_CONVERT_POINTER = 0x100;
constexpr u32 EFI_RT_SUPPORTED_RESET_SYSTEM = 0x400;
struct efi_rt_properties_table {
  u16 version, length;
  u32 runtime_services_supported;
};
inline constexpr efi_guid_t efi_rt_properties_table_guid = "eb66918a-7eef-402a-842e-931d21c38ae9"_guid;

inline constexpr efi_guid_t efi_global_variable_guid = "8be4df61-93ca-11d2-aa0d-00e098032b8c"_guid;
inline constexpr efi_guid_t efi_guid_image_security_database = "d719b2cb-3d3a-4596-a3bc-dad00e67656f"_guid;

}  // namespace tarn
