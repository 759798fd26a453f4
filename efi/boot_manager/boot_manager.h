// Boot options and the choice among them.
#pragma once

#include <optional>

#include "common/heap/owner.h"
#include "efi/api/device_path.h"
#include "efi/api/types.h"

namespace tarn {

constexpr u32 LOAD_OPTION_ACTIVE = 1, LOAD_OPTION_FORCE_RECONNECT = 2, LOAD_OPTION_HIDDEN = 8;

// The pointers lead into the value that was decoded; for encoding, the optional data is UTF-8 text or null.
struct efi_load_option {
  u32 attributes;
  u16 file_path_length;
  char16_t *label;
  efi_device_path *file_path;
  const u8 *optional_data;
};

// --- Encoding ---

// A new block on the heap, and its size; 0 without memory.
size_t efi_serialize_load_option(efi_load_option *lo, u8 **data);
// Decodes in place; `size` becomes that of the optional data.
[[nodiscard]] efi_status_t efi_deserialize_load_option(efi_load_option *lo, u8 *data, size_t *size);
// A boot option as it is stored, taken apart.
struct StoredOption {
  HeapPtr<u8> value;
  efi_load_option option;
  size_t optional_size;
  efi_status_t status;  // EFI_NOT_FOUND: there is none
};
StoredOption efi_read_boot_option(const char16_t *name);

// --- Names and order ---

using OptionName = char16_t[sizeof "Boot0000"];
// "Boot" and 1 make u"Boot0001". Returns the end of the text, null when the buffer is too small.
char16_t *efi_create_indexed_name(char16_t *buffer, size_t buffer_size, const char *name, uint index);
bool efi_varname_is_load_option(const char16_t *var_name16, int *index);
// UTF-16 on the heap; null without memory.
char16_t *efi_convert_string(const char *str);

bool efi_search_bootorder(const u16 *bootorder, size_t num, u32 target, u32 *index);
[[nodiscard]] efi_status_t efi_bootmgr_get_unused_bootoption(char16_t *buf, size_t buf_size, uint *index);
[[nodiscard]] efi_status_t efi_bootmgr_append_bootorder(u16 index);
[[nodiscard]] efi_status_t efi_bootmgr_delete_boot_option(u16 boot_index);
// One of the small numbers such as BootNext; nothing when it is missing or of another size.
std::optional<u16> efi_read_boot_number(const char16_t *name, efi_status_t *status = nullptr);

// --- Starting ---

// Loads the image to boot; the options are heap memory that must live as long as it runs.
[[nodiscard]] efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options);
[[nodiscard]] efi_status_t efi_set_load_options(efi_handle_t handle, size_t size, void *load_options);
// The file that follows the vendor node with this GUID in the option that is being booted.
efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid);

// Media come and go: each with a file system has a boot option of its own, marked by this GUID as its optional data.
inline constexpr efi_guid_t efi_guid_bootmenu_auto_generated = "38c1acc1-9fc0-41f0-b901-fa74d6d6e4de"_guid;
bool efi_is_auto_generated(const u8 *optional_data, size_t size);
[[nodiscard]] efi_status_t efi_bootmgr_update_media_device_boot_option();

}  // namespace tarn
