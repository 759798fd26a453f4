// Strings and keyboard layouts that applications register. The packages are unaligned.
#pragma once

#include "efi/api/types.h"
#include "lib/bytes.h"

namespace tarn {

// Defines the packed data in which applications hand over strings and keyboard layouts, and the
// two protocols that manage them. A package list is a header followed by packages, each with its
// own length and type, up to an end package. new_package_list takes such a list and gives out a
// handle, which the string protocol then combines with a language and a string number to find or
// change a text. Readers advance by the lengths stored in the data, so these must be checked
// against the enclosing package or list first.
struct efi_hii_packagelist;
using efi_hii_handle_t = efi_hii_packagelist *;
using efi_string_id_t = u16;

struct efi_hii_package_list_header {
  efi_guid_t package_list_guid;
  // Counts the whole list including this 20-byte header, so the first package starts at offset 20.
  le32 package_length;
};
struct efi_hii_package_header {
  // For example, 0x0400002e is a strings package (type 0x04) of 0x2e = 46 bytes. The length must
  // be masked with 0xffffff, or the type would make it huge.
  le32 fields;  // length in the lower 24 bits, type above
};

// EFI_HII_PACKAGE_TYPE_ALL is a wildcard for searches, not the type of a stored package.
constexpr u8 EFI_HII_PACKAGE_TYPE_ALL = 0x00, EFI_HII_PACKAGE_TYPE_GUID = 0x01, EFI_HII_PACKAGE_FORMS = 0x02,
             EFI_HII_PACKAGE_STRINGS = 0x04, EFI_HII_PACKAGE_FONTS = 0x05, EFI_HII_PACKAGE_IMAGES = 0x06,
             EFI_HII_PACKAGE_SIMPLE_FONTS = 0x07, EFI_HII_PACKAGE_DEVICE_PATH = 0x08,
             EFI_HII_PACKAGE_KEYBOARD_LAYOUT = 0x09, EFI_HII_PACKAGE_ANIMATIONS = 0x0a, EFI_HII_PACKAGE_END = 0xdf;
// String blocks start with one of these bytes. The numbers of strings aren't stored in plain
// string blocks but follow from their order, starting at 1, so skipping a block without counting
// it would shift the later ones.
constexpr u8 EFI_HII_SIBT_END = 0x00, EFI_HII_SIBT_STRING_UCS2 = 0x14;

struct efi_hii_strings_package {
  efi_hii_package_header header;
  // string_info_offset is counted from the start of the package and leads to the first string
  // block. header_size includes the language tag, so it exceeds the 46 fixed bytes.
  le32 header_size, string_info_offset;
  le16 language_window[16];
  le16 language_name;
  // the language's tag follows
};
struct efi_hii_guid_package {
  efi_hii_package_header header;
  efi_guid_t guid;
};
// The layouts follow directly at offset 6, which needn't suit the alignment of wider integers.
struct efi_hii_keyboard_package {
  efi_hii_package_header header;
  le16 layout_count;
};
struct efi_hii_keyboard_layout {
  // Leads from one layout to the next; since the fixed part alone takes 23 bytes, a smaller value
  // can't be valid.
  le16 layout_length;
  efi_guid_t guid;
  le32 layout_descriptor_string_offset;
  u8 descriptor_count;
};
static_assert(sizeof(efi_hii_strings_package) == 46 && sizeof(efi_hii_keyboard_layout) == 23);

struct efi_hii_database_protocol {
  efi_status_t (*new_package_list)(const efi_hii_database_protocol *self,
                                   const efi_hii_package_list_header *package_list, efi_handle_t driver_handle,
                                   efi_hii_handle_t *handle);
  efi_status_t (*remove_package_list)(const efi_hii_database_protocol *self, efi_hii_handle_t handle);
  efi_status_t (*update_package_list)(const efi_hii_database_protocol *self, efi_hii_handle_t handle,
                                      const efi_hii_package_list_header *package_list);
  // handle_buffer_length is in bytes, not handles: room for 3 handles is 24. If it is too small,
  // the needed size is stored there and the caller repeats the call with a larger buffer.
  efi_status_t (*list_package_lists)(const efi_hii_database_protocol *self, u8 package_type,
                                     const efi_guid_t *package_guid, size_t *handle_buffer_length,
                                     efi_hii_handle_t *handle);
  efi_status_t (*export_package_lists)(const efi_hii_database_protocol *self, efi_hii_handle_t handle,
                                       size_t *buffer_size, efi_hii_package_list_header *buffer);
  efi_status_t (*register_package_notify)(const efi_hii_database_protocol *self, u8 package_type,
                                          const efi_guid_t *package_guid, const void *notify_function,
                                          size_t notify_type, efi_handle_t *notify_handle);
  efi_status_t (*unregister_package_notify)(const efi_hii_database_protocol *self, efi_handle_t notify_handle);
  // The length is a 16-bit number of bytes, so one call can return at most 65535 / 16 = 4095 whole
  // GUIDs.
  efi_status_t (*find_keyboard_layouts)(const efi_hii_database_protocol *self, u16 *key_guid_buffer_length,
                                        efi_guid_t *key_guid_buffer);
  efi_status_t (*get_keyboard_layout)(const efi_hii_database_protocol *self, const efi_guid_t *key_guid,
                                      u16 *keyboard_layout_length, efi_hii_keyboard_layout *keyboard_layout);
  efi_status_t (*set_keyboard_layout)(const efi_hii_database_protocol *self, const efi_guid_t *key_guid);
  efi_status_t (*get_package_list_handle)(const efi_hii_database_protocol *self, efi_hii_handle_t package_list,
                                          efi_handle_t *driver_handle);
};

struct efi_font_info;  // accepted and ignored
struct efi_hii_string_protocol {
  // string_id is an output: the new string's number is stored there, for use with get_string and
  // set_string on the same package list.
  efi_status_t (*new_string)(const efi_hii_string_protocol *self, efi_hii_handle_t package_list,
                             efi_string_id_t *string_id, const u8 *language, const char16_t *language_name,
                             const char16_t *string, const efi_font_info *font);
  // string_size is in bytes and includes the terminator, so "OK" needs 6.
  efi_status_t (*get_string)(const efi_hii_string_protocol *self, const u8 *language, efi_hii_handle_t package_list,
                             efi_string_id_t string_id, char16_t *string, size_t *string_size, efi_font_info **font);
  efi_status_t (*set_string)(const efi_hii_string_protocol *self, efi_hii_handle_t package_list,
                             efi_string_id_t string_id, const u8 *language, const char16_t *string,
                             const efi_font_info *font);
  // The result is one string of language tags separated by semicolons, and languages_size is its
  // capacity in bytes on entry.
  efi_status_t (*get_languages)(const efi_hii_string_protocol *self, efi_hii_handle_t package_list, u8 *languages,
                                size_t *languages_size);
  efi_status_t (*get_secondary_languages)(const efi_hii_string_protocol *self, efi_hii_handle_t package_list,
                                          const u8 *primary_language, u8 *secondary_languages,
                                          size_t *secondary_languages_size);
};

inline constexpr efi_guid_t efi_guid_hii_database_protocol = "ef9fc172-a1b2-4693-b327-6d32fc416042"_guid;
inline constexpr efi_guid_t efi_guid_hii_string_protocol = "0fd96974-23aa-4cdc-b9cb-98d17750322a"_guid;

}  // namespace tarn
