// Remembers where the last loaded program came from.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_device_path;

// Called for every loaded file. Only UEFI programs are remembered, and FIT images, which may contain one.
void efi_set_bootdev(const char *dev, const char *devnr, const char *path, void *buffer, size_t buffer_size);
void efi_clear_bootdev();
void efi_get_image_parameters(void **img_addr, size_t *img_size);

// The remembered paths of device and file, or null if unknown. The caller must not free them.
struct BootPaths {
  efi_device_path *device, *file;
};
BootPaths efi_boot_paths();

}  // namespace tarn
