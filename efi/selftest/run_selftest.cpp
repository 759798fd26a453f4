// Runs the self-test with an image handle of its own, as if it had been loaded from a file.
#include "common/heap/owner.h"
#include "efi/capsule/capsule.h"
#include "efi/console/console.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/image/image.h"
#include "efi/image/run_image.h"
#include "efi/memory/pool_owner.h"
#include "efi/runtime/runtime.h"
#include "efi/selftest/selftest.h"
#include "efi/setup/setup.h"

namespace tarn {
namespace {

efi_status_t run_with_options(efi_loaded_image_obj *image) {
  char16_t *load_options = nullptr;
  if (efi_status_t status = efi_env_set_load_options(&image->header, "efi_selftest", &load_options)) return status;
  HeapPtr<char16_t> options{load_options};
  return efi_call(efi_selftest, &image->header, &systab);
}

}  // namespace

efi_status_t efi_run_selftest() {
  PoolPtr<efi_device_path> device{efi_dp_from_mem(EFI_RESERVED_MEMORY_TYPE, 0, 0)};
  PoolPtr<efi_device_path> file{efi_dp_from_file(nullptr, "\\selftest")};
  if (!device || !file) return EFI_OUT_OF_RESOURCES;
  efi_loaded_image_obj *image = nullptr;
  efi_loaded_image *info;
  if (efi_status_t status = efi_setup_loaded_image(device.get(), file.get(), &image, &info)) return status;
  efi_setup_console_size();
  efi_status_t status = run_with_options(image);
  // Some units start the watchdog, and one installs fake firmware images, which are listed in the ESRT. Errors while
  // undoing that don't change the result of the units.
  (void)efi_set_watchdog(0);
  (void)efi_esrt_populate();
  efi_status_t deleted = efi_delete_image(image, info);
  return status != EFI_SUCCESS ? status : deleted;
}

}  // namespace tarn
