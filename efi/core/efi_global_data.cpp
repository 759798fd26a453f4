// UEFI applications may use the register that holds the address of the global data. It is exchanged at each crossing
// of the border, and kept here for exceptions.
#include "arch/global_data.h"
#include "efi/core/bracket.h"
#include "efi/efi_loader.h"

namespace tarn {

// Initialised data, because an exception before relocation reads it too.
[[gnu::section(".data.efi_gd")]] static global_data *efi_gd = nullptr;
[[gnu::section(".data.efi_gd")]] global_data *app_gd = nullptr;
static int entry_count = 1;  // the loader itself is inside

void efi_save_gd() { efi_gd = gd; }

void efi_restore_gd() {
  if (efi_gd) gd = efi_gd;
}

bool __efi_entry_check() {
  bool was_outside = entry_count++ == 0;
  app_gd = gd;
  efi_restore_gd();
  return was_outside;
}

bool __efi_exit_check() {
  bool is_outside = --entry_count == 0;
  if (efi_gd) gd = app_gd;
  return is_outside;
}

}  // namespace tarn
