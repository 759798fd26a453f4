// What the database stores of an application's package list.
#pragma once

#include "common/heap/owner.h"
#include "efi/api/hii.h"
#include "lib/containers/list.h"

namespace tarn {

// The strings of one language. A string's ID is its index plus 1.
struct efi_string_table {
  list_head link;
  efi_string_id_t language_name;
  HeapPtr<char> language;
  u32 nstrings;
  HeapPtr<char16_t *> strings;  // null: no string has this ID
  ~efi_string_table();

  [[nodiscard]] bool grow(u32 count);
  [[nodiscard]] bool set(u32 number, const char16_t *text);  // numbers start at 1; false if memory runs out
};

struct efi_guid_data {
  list_head link;
  efi_hii_guid_package package;
};

struct efi_keyboard_layout_data {
  list_head link;      // in its package
  list_head link_sys;  // in the list of all layouts
  efi_hii_keyboard_layout *layout() { return reinterpret_cast<efi_hii_keyboard_layout *>(this + 1); }
};
struct efi_keyboard_package_data {
  list_head link;
  list_head keyboard_layout_list;
};

// Its address is the application's handle.
struct efi_hii_packagelist {
  list_head link;
  efi_handle_t driver_handle;
  u32 max_string_id;
  list_head string_tables, guid_list, keyboard_packages;

  efi_string_table *find_table(const u8 *language);  // null when there is none for the language
};

extern list_head efi_package_lists, efi_keyboard_layout_list;

bool efi_hii_packagelist_exists(efi_hii_handle_t hii);
efi_hii_packagelist *new_packagelist();  // appended to the database; null when memory is exhausted
void free_packagelist(efi_hii_packagelist *hii);

[[nodiscard]] efi_status_t add_packages(efi_hii_packagelist *hii, const efi_hii_package_list_header *package_list);
// Removes all packages of the types that occur in `package_list`, which will replace them.
[[nodiscard]] efi_status_t remove_replaced_packages(efi_hii_packagelist *hii,
                                                    const efi_hii_package_list_header *package_list);

}  // namespace tarn
