// Boot options and the choice among them.
#pragma once

#include <optional>

#include "common/heap/owner.h"
#include "efi/api/device_path.h"
#include "efi/api/types.h"

namespace tarn {

constexpr u32 LOAD_OPTION_ACTIVE = 1, LOAD_OPTION_FORCE_RECONNECT = 2, LOAD_OPTION_HIDDEN = 8;

// After decoding, the pointers point into the encoded option. For encoding, the optional data is a UTF-8 string or
// null.
struct efi_load_option {
  u32 attributes;
  u16 file_path_length;
  char16_t *label;
  efi_device_path *file_path;
  const u8 *optional_data;
};

// --- Encoding ---

// Stores a new heap block in `*data` and returns its size, or 0 if memory runs out.
size_t efi_serialize_load_option(efi_load_option *lo, u8 **data);
// Decodes without copying. `*size` is the size of `data`, and becomes that of the optional data.
[[nodiscard]] efi_status_t efi_deserialize_load_option(efi_load_option *lo, u8 *data, size_t *size);
// A stored boot option, and its decoded form, which points into `value`.
struct StoredOption {
  HeapPtr<u8> value;
  efi_load_option option;
  size_t optional_size;
  efi_status_t status;  // EFI_NOT_FOUND if there is no such option
};
StoredOption efi_read_boot_option(const char16_t *name);

// --- Names and order ---

using OptionName = char16_t[sizeof "Boot0000"];
// Writes u"Boot0001" for "Boot" and 1. Returns the end of the string, or null if the buffer is too small.
char16_t *efi_create_indexed_name(char16_t *buffer, size_t buffer_size, const char *name, uint index);
bool efi_varname_is_load_option(const char16_t *var_name16, int *index);
// Returns a UTF-16 copy on the heap, or null if memory runs out.
char16_t *efi_convert_string(const char *str);

bool efi_search_bootorder(const u16 *bootorder, size_t num, u32 target, u32 *index);
[[nodiscard]] efi_status_t efi_bootmgr_get_unused_bootoption(char16_t *buf, size_t buf_size, uint *index);
[[nodiscard]] efi_status_t efi_bootmgr_append_bootorder(u16 index);
[[nodiscard]] efi_status_t efi_bootmgr_delete_boot_option(u16 boot_index);
// Reads a 16-bit variable such as BootNext. Returns nothing if it is missing or has another size.
std::optional<u16> efi_read_boot_number(const char16_t *name, efi_status_t *status = nullptr);

// --- Starting ---

// Loads the image to boot. The load options are heap memory, which must be freed after the image has run;
// do_bootefi_exec() does that.
[[nodiscard]] efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options);
[[nodiscard]] efi_status_t efi_set_load_options(efi_handle_t handle, size_t size, void *load_options);
// The path that follows the vendor node with this GUID in the current boot option. Returns pool memory, or null.
efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid);

// efi_bootmgr_update_media_device_boot_option() adds a boot option for each present medium with a file system, and
// removes those of media that are gone. This GUID as optional data marks such options.
inline constexpr efi_guid_t efi_guid_bootmenu_auto_generated = "38c1acc1-9fc0-41f0-b901-fa74d6d6e4de"_guid;
bool efi_is_auto_generated(const u8 *optional_data, size_t size);
[[nodiscard]] efi_status_t efi_bootmgr_update_media_device_boot_option();

}  // namespace tarn
