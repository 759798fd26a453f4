// The store of all variables: one buffer, with the same layout as the file in which they are saved. Its code and data
// are in the run-time section, because operating systems can still read variables.
#pragma once

#include "efi/api/types.h"

namespace tarn {

constexpr u32 EFI_VAR_BUF_SIZE = 0x10000;
// The end of the buffer. The space after EFI_VAR_BUF_SIZE is reserved for the firmware's own variables: without them
// UEFI doesn't start, and then no variable could be deleted to free space.
constexpr u32 kOwnVariablesEnd = EFI_VAR_BUF_SIZE + 0x2000;
constexpr u64 EFI_VAR_FILE_MAGIC = 0x0161566966457451;  // "QtEfiVa", 1

// Entries start at multiples of 8 bytes. No two have the same GUID and name. The newest one is the last.
struct efi_var_entry {
  u32 length;  // of the data, which follows the name
  u32 attr;
  u64 time;  // seconds since 1970 of the last authenticated write, or 0
  efi_guid_t guid;
  char16_t name[];
};
struct efi_var_file {
  u64 reserved;
  u64 magic;
  u32 length;  // used bytes, including this header
  u32 crc32;   // of the entries
  efi_var_entry var[];
};
static_assert(sizeof(efi_var_entry) == 32 && sizeof(efi_var_file) == 24);

extern efi_var_file *efi_var_buf;

[[nodiscard]] efi_status_t efi_var_mem_init();
// `*next` is set to the entry after the one that was found, or null after the last one. With an empty name, nothing is
// found, and `*next` is the first entry.
efi_var_entry *efi_var_mem_find(const efi_guid_t *guid, const char16_t *name, efi_var_entry **next);
bool efi_var_mem_compare(efi_var_entry *var, const efi_guid_t *guid, const char16_t *name, efi_var_entry **next);
// Appends a variable whose data consists of two parts. Existing entries aren't moved. `end` is the maximum size of the
// store.
[[nodiscard]] efi_status_t efi_var_mem_ins(const char16_t *variable_name, const efi_guid_t *vendor, u32 attributes,
                                           size_t size1, const void *data1, size_t size2, const void *data2, u64 time,
                                           u32 end = EFI_VAR_BUF_SIZE);
void efi_var_mem_del(efi_var_entry *var);
u64 efi_var_mem_free();
const void *efi_var_data(const efi_var_entry *var);

[[nodiscard]] efi_status_t efi_get_variable_mem(const char16_t *variable_name, const efi_guid_t *vendor,
                                                u32 *attributes, size_t *data_size, void *data, u64 *timep);
[[nodiscard]] efi_status_t efi_get_next_variable_name_mem(size_t *variable_name_size, char16_t *variable_name,
                                                          efi_guid_t *vendor);

}  // namespace tarn
