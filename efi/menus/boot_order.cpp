// Choosing, deleting and ordering boot options.
#include "common/console/log.h"
#include "common/text/format.h"
#include "efi/api/signature.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/menus/menu.h"
#include "efi/variable/variable.h"
#include "efi/variable/variable_names.h"

namespace tarn {
namespace {

constexpr char16_t kBootOrder[] = u"BootOrder";

// Which boot options there are: first those in the boot order, then the others.
class BootOptions {
 public:
  BootOptions() {
    size_t size;
    order_ = HeapPtr<u16>{static_cast<u16 *>(efi_get_var(kBootOrder, &efi_global_variable_guid, &size))};
    ordered_ = order_ ? size / sizeof(u16) : 0;
  }

  // Calls visit(index, ordered) until it fails.
  template <class Visit>
  efi_status_t for_each(Visit visit) const {
    for (size_t i = 0; i < ordered_; i++)
      if (efi_status_t status = visit(order_[i], true)) return status;
    VariableNames names;
    while (names.next()) {
      int index;
      if (names.guid() != efi_global_variable_guid || !efi_varname_is_load_option(names.name(), &index) ||
          is_ordered(u16(index)))
        continue;
      if (efi_status_t status = visit(u16(index), false)) return status;
    }
    return names.status();
  }

 private:
  bool is_ordered(u16 index) const { return efi_search_bootorder(order_.get(), ordered_, index, nullptr); }
  HeapPtr<u16> order_;
  size_t ordered_;
};

// Adds a line for a boot option. Missing and damaged options are skipped, so that the others can still be edited.
efi_status_t add_option(Menu *menu, u16 index, bool active, bool automatic_too) {
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", index);
  StoredOption stored = efi_read_boot_option(name);
  if (stored.status == EFI_NOT_FOUND) return EFI_SUCCESS;
  if (stored.status != EFI_SUCCESS) {
    log_warning(LOGC_EFI, "Invalid load option for %ls\n", name);
    return EFI_SUCCESS;
  }
  if (!automatic_too && efi_is_auto_generated(stored.option.optional_data, stored.optional_size)) return EFI_SUCCESS;
  return menu->add(stored.option.label, index, active) ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

// The last two entries are "Save" and "Quit", not boot options.
class BootOrderMenu : public Menu {
 public:
  BootOrderMenu()
      : Menu{"  ** Change Boot Order **",
             "  Press UP/DOWN to move, +/- to change orde\n"
             "  Press SPACE to activate or deactivate the entry\n"
             "  CTRL+S to save, ESC to quit"} {}

  efi_status_t save() const {
    GrowingArray<u16> order;
    for (int i = 0; i < options(); i++)
      if (entries()[size_t(i)].active && !order.add(u16(entries()[size_t(i)].value))) return EFI_OUT_OF_RESOURCES;
    return efi_set_variable_int(kBootOrder, &efi_global_variable_guid, kLastingVariable, order.size() * sizeof(u16),
                                order.data(), false);
  }
  bool empty() const { return !options(); }

 protected:
  bool handle(bootmenu_key key) override {
    switch (key) {
      case BKEY_PLUS: swap_with(selected - 1); return false;
      case BKEY_MINUS: swap_with(selected + 1); return false;
      case BKEY_SPACE:
        if (selected < options()) entries()[size_t(selected)].active ^= true;
        return false;
      case BKEY_SAVE: selected = options(); return true;
      case BKEY_SELECT: return selected >= options();
      default: return Menu::handle(key);
    }
  }
  void print_title(const Entry &entry) const override {
    bool option = &entry < entries().data() + options();
    printf("%s%s", !option ? "" : entry.active ? "[*]  " : "[ ]  ", entry.title);
  }

 private:
  int options() const { return int(entries().size()) - 2; }
  void swap_with(int other) {
    if (selected >= options() || other < 0 || other >= options()) return;
    std::swap(entries()[size_t(selected)], entries()[size_t(other)]);
    move(other - selected);
  }
};

}  // namespace

efi_status_t eficonfig_show_boot_selection(u16 *selected) {
  Menu menu{"  ** Select Boot Option **"};
  if (efi_status_t status =
          BootOptions{}.for_each([&](u16 index, bool) { return add_option(&menu, index, false, false); }))
    return status;
  if (!menu.add("Quit")) return EFI_OUT_OF_RESOURCES;
  std::optional<u32> chosen = menu.choose();
  if (!chosen) return EFI_ABORTED;
  *selected = u16(*chosen);
  return EFI_SUCCESS;
}

efi_status_t eficonfig_process_delete_boot_option() {
  u16 selected;
  efi_status_t status;
  do {
    status = eficonfig_show_boot_selection(&selected);
    if (status == EFI_SUCCESS) status = efi_bootmgr_delete_boot_option(selected);
  } while (status == EFI_SUCCESS);
  return status == EFI_ABORTED ? EFI_SUCCESS : status;
}

efi_status_t eficonfig_process_change_boot_order() {
  BootOrderMenu menu;
  if (efi_status_t status =
          BootOptions{}.for_each([&](u16 index, bool ordered) { return add_option(&menu, index, ordered, true); }))
    return status;
  if (!menu.add("Save") || !menu.add("Quit")) return EFI_OUT_OF_RESOURCES;
  while (menu.choose())
    if (!menu.empty()) return menu.save();
  return EFI_SUCCESS;
}

}  // namespace tarn
