// Where the program that was loaded last came from, and running a program that lies in memory.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_device_path;

// Noted for every file that is loaded; only programs for UEFI count, and images that may hold one.
void efi_set_bootdev(const char *dev, const char *devnr, const char *path, void *buffer, size_t buffer_size);
void efi_clear_bootdev();
void efi_get_image_parameters(void **img_addr, size_t *img_size);

// The recorded paths of device and file; null when unknown. They stay the record's.
struct BootPaths {
  efi_device_path *device, *file;
};
BootPaths efi_boot_paths();

}  // namespace tarn
