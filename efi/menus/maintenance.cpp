// The main menu for the maintenance of boot options.
#include "efi/menus/menu.h"

namespace tarn {
namespace {

struct eficonfig_item {
  const char *title;
  efi_status_t (*func)();
};
// The position in this table is the entry's value in the menu, and leads back to the function to
// call.
constexpr eficonfig_item maintenance_menu_items[] = {
    {"Add Boot Option", eficonfig_process_add_boot_option},
    {"Edit Boot Option", eficonfig_process_edit_boot_option},
    {"Change Boot Order", eficonfig_process_change_boot_order},
    {"Delete Boot Option", eficonfig_process_delete_boot_option},
};

}  // namespace

bool eficonfig_run() {
  // Sets the number of rows that Menu needs for drawing, so it must come first.
  if (eficonfig_init() != EFI_SUCCESS) return false;
  Menu menu{"  ** UEFI Maintenance Menu **"};
  for (const eficonfig_item &item : maintenance_menu_items)
    if (!menu.add(item.title, u32(&item - maintenance_menu_items))) return false;
  // Has to be added last, because choose() takes the last entry for quitting.
  if (!menu.add("Quit")) return false;
  while (std::optional<u32> chosen = menu.choose()) maintenance_menu_items[*chosen].func();
  return true;
}

}  // namespace tarn
