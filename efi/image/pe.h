// Executable files: checking, loading, and which of their bytes a signature covers.
#pragma once

#include "efi/image/image.h"
#include "efi/image/regions.h"

namespace tarn {

// `nt_header`, if not null, receives the address of the headers after the DOS stub.
[[nodiscard]] efi_status_t efi_check_pe(const void *buffer, size_t size, void **nt_header);
// How many bytes of a file are needed for loading it. The size that a user gives may be much larger than the program.
[[nodiscard]] size_t efi_pe_needed_size(const void *file, size_t size);
// EFI_SECURITY_VIOLATION: loaded, but not authenticated.
[[nodiscard]] efi_status_t efi_load_pe(efi_loaded_image_obj *handle, void *file, size_t size, efi_loaded_image *info);
// Finds the regions that a signature covers, and the file's certificates. The regions are returned as heap memory. The
// certificates aren't copied: `*certificates` points into the file, or is null if there are none.
[[nodiscard]] bool efi_image_parse(const void *file, size_t length, efi_image_regions **regions,
                                   const void **certificates, size_t *certificates_length);
// Whether the file has a trusted signature, or its digest is in the database. Only used with secure boot.
[[nodiscard]] bool efi_image_authenticate(const void *file, size_t size);

}  // namespace tarn
