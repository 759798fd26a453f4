// Full-screen menus on the text console, for the maintenance of boot options.
#pragma once

#include <optional>

#include "common/heap/growing_array.h"
#include "efi/api/console.h"
#include "shell/menu.h"

namespace tarn {

// What a screen has led to. EFI_ABORTED: the user has left it.
[[nodiscard]] efi_status_t eficonfig_init();  // finds the console, at the first use

// For lines of text from the user.
efi_simple_text_input_protocol *eficonfig_input();

// Shows a message until a key is pressed.
void eficonfig_print_msg(const char *msg);

constexpr char eficonfig_menu_desc[] = "  Press UP/DOWN to move, ENTER to select, ESC to quit";

class Menu {
 public:
  struct Entry {
    char *title;
    u32 value;    // the builder's
    bool active;  // where entries can be switched
  };

  explicit Menu(const char *header, const char *description = eficonfig_menu_desc)
      : header_{header}, description_{description} {}
  Menu(const Menu &) = delete;
  ~Menu();

  // False when memory is exhausted.
  [[nodiscard]] bool add(const char *title, u32 value = 0, bool active = false);
  [[nodiscard]] bool add(const char16_t *title, u32 value = 0, bool active = false);

  // Lets the user choose. The last entry leaves the menu, and so does ESC: then the result is empty.
  std::optional<u32> choose();

  std::span<Entry> entries() const { return {entries_.data(), entries_.size()}; }

 protected:
  // True when the entry at `selected` is chosen.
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

// --- Screens. They return when the user leaves them, with what went wrong or EFI_SUCCESS. ---

[[nodiscard]] efi_status_t eficonfig_process_add_boot_option();
[[nodiscard]] efi_status_t eficonfig_process_edit_boot_option();
[[nodiscard]] efi_status_t eficonfig_process_change_boot_order();
[[nodiscard]] efi_status_t eficonfig_process_delete_boot_option();

// Lets the user choose among the boot options; EFI_ABORTED when he doesn't.
[[nodiscard]] efi_status_t eficonfig_show_boot_selection(u16 *selected);

// All of it. False when there is no console to show it on.
[[nodiscard]] bool eficonfig_run();

}  // namespace tarn
