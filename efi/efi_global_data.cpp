// UEFI applications may use the register that holds the address of the global data. It is kept here for the way back.
#include "arch/global_data.h"
#include "efi/efi_loader.h"

namespace tarn {

// Initialised data, because an exception before relocation reads it too.
[[gnu::section(".data.efi_gd")]] static global_data *efi_gd = nullptr;

void efi_save_gd() { efi_gd = gd; }

void efi_restore_gd() {
  if (efi_gd) gd = efi_gd;
}

}  // namespace tarn
