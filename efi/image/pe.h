// Executable files: what they look like, and which of their bytes a signature covers.
#pragma once

#include "efi/api/types.h"
#include "efi/image/image.h"
#include "efi/image/regions.h"
#include "lib/bytes.h"

namespace tarn {

efi_status_t efi_check_pe(const void *buffer, size_t size, void **nt_header);
efi_status_t efi_load_pe(efi_loaded_image_obj *handle, void *file, size_t size, efi_loaded_image *info);
// The regions come from the heap; the certificates lie in the file.
bool efi_image_parse(const void *file, size_t length, efi_image_regions **regions, const void **certificates,
                     size_t *certificates_length);
// The file itself, or a copy on the heap with zeros up to a multiple of 8 bytes.
void *efi_prepare_aligned_image(void *file, u64 *length);

}  // namespace tarn
