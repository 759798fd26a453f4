// UEFI applications may change register x18, which holds the address of the loader's global data. Its value is
// exchanged on each call between the loader and an application, and also saved here for exception handlers.
#include "arch/global_data.h"
#include "efi/core/bracket.h"
#include "efi/efi_loader.h"

namespace tarn {

// In initialised data, because exception handlers also read `efi_gd` before relocation, when a device tree may be in
// the memory of zero-initialised variables.
[[gnu::section(".data.efi_gd")]] static global_data *efi_gd = nullptr;
[[gnu::section(".data.efi_gd")]] global_data *app_gd = nullptr;
static int entry_count = 1;  // 1 while the loader's code runs, 0 while an application's does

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
