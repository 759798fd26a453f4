// The database of strings and keyboard layouts, as a protocol for applications.
#include <cstring>

#include "efi/core/bracket.h"
#include "efi/hii/hii.h"
#include "efi/hii/package_list.h"

namespace tarn {
namespace {

using Database = const efi_hii_database_protocol;

// Lets applications register package lists, and look up these lists and their keyboard layouts. A
// handle is the address of an entry in efi_package_lists, and is searched for there before it is
// dereferenced. Parsing, storing and freeing are left to the functions of package_list.h. Lookups
// that return arrays take the room in bytes, and report the size needed. A new list is globally
// linked before its packages are parsed, so a failure has to free it, and the caller's handle is
// only written on success.
efi_status_t new_package_list(Database *, const efi_hii_package_list_header *package_list, efi_handle_t driver_handle,
                              efi_hii_handle_t *handle) {
  if (!package_list || !handle) return EFI_INVALID_PARAMETER;
  efi_hii_packagelist *hii = new_packagelist();
  if (!hii) return EFI_OUT_OF_RESOURCES;
  if (efi_status_t status = add_packages(hii, package_list)) {
    free_packagelist(hii);
    return status;
  }
  hii->driver_handle = driver_handle;
  *handle = hii;
  return EFI_SUCCESS;
}

efi_status_t remove_package_list(Database *, efi_hii_handle_t handle) {
  if (!efi_hii_packagelist_exists(handle)) return EFI_NOT_FOUND;
  free_packagelist(handle);
  return EFI_SUCCESS;
}

efi_status_t update_package_list(Database *, efi_hii_handle_t handle, const efi_hii_package_list_header *package_list) {
  if (!efi_hii_packagelist_exists(handle)) return EFI_NOT_FOUND;
  if (!package_list) return EFI_INVALID_PARAMETER;
  // Removal has to come first: it drops everything of the types that the new list contains, and
  // would otherwise take the new packages away too.
  efi_status_t status = remove_replaced_packages(handle, package_list);
  return status == EFI_SUCCESS ? add_packages(handle, package_list) : status;
}

bool has_package(const efi_hii_packagelist &hii, u8 type) {
  switch (type) {
    // Matches even a list without packages.
    case EFI_HII_PACKAGE_TYPE_ALL: return true;
    case EFI_HII_PACKAGE_TYPE_GUID: return !list_empty(&hii.guid_list);
    case EFI_HII_PACKAGE_STRINGS: return !list_empty(&hii.string_tables);
    case EFI_HII_PACKAGE_KEYBOARD_LAYOUT: return !list_empty(&hii.keyboard_packages);
    default: return false;
  }
}

// Only GUID packages are selected by a GUID. Returns true if it is missing for them, or given for others.
bool needs_other_guid(u8 package_type, const efi_guid_t *guid) {
  return (package_type == EFI_HII_PACKAGE_TYPE_GUID) != (guid != nullptr);
}

efi_status_t list_package_lists(Database *, u8 package_type, const efi_guid_t *package_guid, size_t *length,
                                efi_hii_handle_t *handle) {
  if (!length || (*length && !handle) || needs_other_guid(package_type, package_guid)) return EFI_INVALID_PARAMETER;
  // Counting goes on when the room is used up, so that the caller learns the full size. With
  // 8-byte handles, a length of 16 and three matches, two handles are stored, the length becomes
  // 24, and the result is EFI_BUFFER_TOO_SMALL. A length of 0 needs no array.
  size_t room = *length / sizeof *handle, count = 0;
  for (efi_hii_packagelist &hii : list_range<&efi_hii_packagelist::link>(&efi_package_lists)) {
    if (!has_package(hii, package_type)) continue;
    if (count < room) handle[count] = &hii;
    count++;
  }
  *length = count * sizeof *handle;
  if (!count) return EFI_NOT_FOUND;
  return count > room ? EFI_BUFFER_TOO_SMALL : EFI_SUCCESS;
}

efi_status_t export_package_lists(Database *, efi_hii_handle_t, size_t *size, efi_hii_package_list_header *buffer) {
  // Nothing is exported: a call with both pointers gets EFI_NOT_FOUND, whatever the handle.
  return size && buffer ? EFI_NOT_FOUND : EFI_INVALID_PARAMETER;
}

efi_status_t register_package_notify(Database *, u8 package_type, const efi_guid_t *package_guid, const void *, size_t,
                                     efi_handle_t *notify_handle) {
  bool valid = notify_handle && !needs_other_guid(package_type, package_guid);
  // No notification is ever registered, which is why unregister_package_notify() has nothing to
  // find.
  return valid ? EFI_OUT_OF_RESOURCES : EFI_INVALID_PARAMETER;
}
efi_status_t unregister_package_notify(Database *, efi_handle_t) { return EFI_NOT_FOUND; }

// Goes through the layouts of all package lists at once, by their second link, instead of list by
// list.
auto all_layouts() { return list_range<&efi_keyboard_layout_data::link_sys>(&efi_keyboard_layout_list); }

efi_status_t find_keyboard_layouts(Database *, u16 *length, efi_guid_t *guids) {
  if (!length || (*length && !guids)) return EFI_INVALID_PARAMETER;
  size_t room = *length / sizeof *guids, count = 0;
  for (efi_keyboard_layout_data &layout : all_layouts()) {
    if (count < room) guids[count] = layout.layout()->guid;
    count++;
  }
  *length = u16(count * sizeof *guids);
  // Having no layouts at all is a success with a length of 0, unlike in list_package_lists(),
  // where no match is an error.
  return count > room ? EFI_BUFFER_TOO_SMALL : EFI_SUCCESS;
}

efi_status_t get_keyboard_layout(Database *, const efi_guid_t *guid, u16 *length, efi_hii_keyboard_layout *buffer) {
  if (!length || (*length && !buffer) || !guid) return EFI_INVALID_PARAMETER;
  for (efi_keyboard_layout_data &data : all_layouts()) {
    efi_hii_keyboard_layout *layout = data.layout();
    if (layout->guid != *guid) continue;
    // The length includes the layout's header, and add_layout() refuses anything shorter, so it is
    // above 0. A call with a length of 0 and no buffer therefore ends here, and doesn't reach
    // memcpy().
    if (layout->layout_length > *length) {
      *length = layout->layout_length;
      return EFI_BUFFER_TOO_SMALL;
    }
    memcpy(static_cast<void *>(buffer), layout, layout->layout_length);
    return EFI_SUCCESS;
  }
  return EFI_NOT_FOUND;
}

efi_status_t set_keyboard_layout(Database *, const efi_guid_t *guid) {
  return guid ? EFI_NOT_FOUND : EFI_INVALID_PARAMETER;
}

efi_status_t get_package_list_handle(Database *, efi_hii_handle_t package_list, efi_handle_t *driver_handle) {
  // An unknown list is an invalid parameter here, while removing or updating one returns
  // EFI_NOT_FOUND.
  if (!driver_handle || !efi_hii_packagelist_exists(package_list)) return EFI_INVALID_PARAMETER;
  *driver_handle = package_list->driver_handle;
  return EFI_SUCCESS;
}

}  // namespace

// Filled in by position, so the order has to follow the members of the protocol structure.
constinit const efi_hii_database_protocol efi_hii_database = {
    efi_service<new_package_list>,          efi_service<remove_package_list>,     efi_service<update_package_list>,
    efi_service<list_package_lists>,        efi_service<export_package_lists>,    efi_service<register_package_notify>,
    efi_service<unregister_package_notify>, efi_service<find_keyboard_layouts>,   efi_service<get_keyboard_layout>,
    efi_service<set_keyboard_layout>,       efi_service<get_package_list_handle>,
};

}  // namespace tarn
