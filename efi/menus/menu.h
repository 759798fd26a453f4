// Full-screen menus on the text console, for the maintenance of boot options.
#pragma once

#include <optional>

#include "common/heap/growing_array.h"
#include "efi/api/console.h"
#include "shell/menu.h"

namespace tarn {

// Determines the console's size, at the first use. Fails if the console is too small for menus.
[[nodiscard]] efi_status_t eficonfig_init();

// The input protocol for entering lines of text.
efi_simple_text_input_protocol *eficonfig_input();

// Shows a message until a key is pressed.
void eficonfig_print_msg(const char *msg);

constexpr char eficonfig_menu_desc[] = "  Press UP/DOWN to move, ENTER to select, ESC to quit";

class Menu {
 public:
  struct Entry {
    char *title;
    u32 value;    // returned by choose()
    bool active;  // for menus whose entries can be switched on and off
  };

  explicit Menu(const char *header, const char *description = eficonfig_menu_desc)
      : header_{header}, description_{description} {}
  Menu(const Menu &) = delete;
  ~Menu();

  // False when memory is exhausted.
  [[nodiscard]] bool add(const char *title, u32 value = 0, bool active = false);
  [[nodiscard]] bool add(const char16_t *title, u32 value = 0, bool active = false);

  // Lets the user choose an entry, and returns its value. Returns nothing if it is the last entry, which quits the
  // menu, or if ESC was pressed.
  std::optional<u32> choose();

  std::span<Entry> entries() const { return {entries_.data(), entries_.size()}; }

 protected:
  // Handles a key. Returns true if the entry at `selected` is chosen.
  [[nodiscard]] virtual bool handle(bootmenu_key key);
  virtual void print_title(const Entry &entry) const;
  void move(int by);

  int selected = 0;

 private:
  int last() const { return int(entries_.size()) - 1; }
  void draw() const;

  const char *header_, *description_;
  GrowingArray<Entry> entries_;
  int start_ = 0;  // the first one that is visible
};

// --- Screens. They return when the user quits them: EFI_SUCCESS, or an error that has occurred. ---

[[nodiscard]] efi_status_t eficonfig_process_add_boot_option();
[[nodiscard]] efi_status_t eficonfig_process_edit_boot_option();
[[nodiscard]] efi_status_t eficonfig_process_change_boot_order();
[[nodiscard]] efi_status_t eficonfig_process_delete_boot_option();

// Lets the user choose a boot option. Returns EFI_ABORTED if none is chosen.
[[nodiscard]] efi_status_t eficonfig_show_boot_selection(u16 *selected);

// Runs the menu for the maintenance of boot options. Returns false if the console can't show it, or memory runs out.
[[nodiscard]] bool eficonfig_run();

}  // namespace tarn
