// Remembers where the last loaded program came from.
#include "efi/image/boot_source.h"

#include "boot/fit/fit.h"
#include "efi/device_path/device_path.h"
#include "efi/image/pe.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

// Keeps the memory range of one loaded program and the device paths it came from. Loading goes
// through efi_set_bootdev, which drops outdated values before it records new ones. For a FIT image
// only the paths are kept, and the address stays null.
void *image_addr;
size_t image_size;
efi_device_path *bootefi_device_path, *bootefi_image_path;

bool overlaps_image(const void *buffer, size_t size) {
  auto *start = static_cast<const char *>(buffer), *image = static_cast<const char *>(image_addr);
  // The ends are exclusive, so adjacent buffers don't overlap. With nothing remembered, the first
  // comparison is false.
  return start < image + image_size && image < start + size;
}

}  // namespace

BootPaths efi_boot_paths() { return {bootefi_device_path, bootefi_image_path}; }

void efi_clear_bootdev() {
  // These owners free the old paths on return.
  PoolPtr<efi_device_path> device{bootefi_device_path}, file{bootefi_image_path};
  bootefi_device_path = bootefi_image_path = nullptr;
  image_addr = nullptr;
  image_size = 0;
}

void efi_get_image_parameters(void **img_addr, size_t *img_size) {
  *img_addr = image_addr;
  *img_size = image_size;
}

void efi_set_bootdev(const char *dev, const char *devnr, const char *path, void *buffer, size_t buffer_size) {
  // Any file, even one that isn't remembered itself, may overwrite the remembered program.
  if (overlaps_image(buffer, buffer_size)) efi_clear_bootdev();
  const bool is_program = efi_check_pe(buffer, buffer_size, nullptr) == EFI_SUCCESS;
  if (!is_program && fit_check_format(buffer, buffer_size)) return;
  efi_clear_bootdev();
  if (is_program) {
    image_addr = buffer;
    image_size = buffer_size;
  }
  PoolPtr<efi_device_path> device, whole, rest, file;
  // On failure the address recorded above is dropped as well.
  if (efi_dp_from_name(dev, devnr, path, device.out(), whole.out()) != EFI_SUCCESS ||
      (whole && efi_dp_split_file_path(whole.get(), rest.out(), file.out()) != EFI_SUCCESS))
    return efi_clear_bootdev();
  bootefi_device_path = device.release();
  bootefi_image_path = file.release();
}

}  // namespace tarn
