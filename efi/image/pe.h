// Executable files: checking, loading, and which of their bytes a signature covers.
#pragma once

#include "efi/image/image.h"
#include "efi/image/regions.h"

namespace tarn {

// `nt_header`, when given, receives where the headers behind the DOS stub begin.
[[nodiscard]] efi_status_t efi_check_pe(const void *buffer, size_t size, void **nt_header);
// How much of a file loading reads. Users also give sizes with much room behind the program.
[[nodiscard]] size_t efi_pe_needed_size(const void *file, size_t size);
// EFI_SECURITY_VIOLATION: loaded, but not authenticated.
[[nodiscard]] efi_status_t efi_load_pe(efi_loaded_image_obj *handle, void *file, size_t size, efi_loaded_image *info);
// The regions come from the heap; the certificates lie in the file, and are null without any.
[[nodiscard]] bool efi_image_parse(const void *file, size_t length, efi_image_regions **regions,
                                   const void **certificates, size_t *certificates_length);
// Whether a trusted signature or a listed digest vouches for the file. Asked while secure boot is on.
[[nodiscard]] bool efi_image_authenticate(const void *file, size_t size);

}  // namespace tarn
