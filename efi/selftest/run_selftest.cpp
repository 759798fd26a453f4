// Gives the self-test an image of its own, as if it had been loaded from a file.
#include "common/heap/owner.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/image/boot_source.h"
#include "efi/image/image.h"
#include "efi/image/run_image.h"
#include "efi/memory/pool_owner.h"
#include "efi/runtime/runtime.h"
#include "efi/selftest/selftest.h"

namespace tarn {

efi_status_t efi_run_selftest() {
  efi_set_boot_paths({efi_dp_from_mem(EFI_RESERVED_MEMORY_TYPE, 0, 0), efi_dp_from_file(nullptr, "\\selftest")});
  BootPaths paths = efi_boot_paths();
  efi_loaded_image_obj *image = nullptr;
  efi_loaded_image *info;
  efi_status_t status = paths.device && paths.file ? efi_setup_loaded_image(paths.device, paths.file, &image, &info)
                                                   : EFI_OUT_OF_RESOURCES;
  char16_t *load_options = nullptr;
  if (status == EFI_SUCCESS) status = efi_env_set_load_options(&image->header, "efi_selftest", &load_options);
  if (status != EFI_SUCCESS) {
    if (image) efi_delete_image(image, info);
    efi_clear_bootdev();
    return status;
  }
  HeapPtr<char16_t> options{load_options};
  status = efi_call(efi_selftest, &image->header, &systab);
  efi_status_t deleted = efi_delete_image(image, info);
  return status != EFI_SUCCESS ? status : deleted;
}

}  // namespace tarn
