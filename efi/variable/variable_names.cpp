// Iterates over variable names of any length.
#include "efi/variable/variable_names.h"

#include "efi/variable/variable.h"

namespace tarn {

constexpr size_t kFirstSize = 128;

efi_status_t efi_next_variable_name(size_t *size, char16_t **buf, efi_guid_t *guid) {
  if (!*buf) {
    *buf = HeapPtr<char16_t>::zeroed(kFirstSize / sizeof **buf).release();
    if (!*buf) return EFI_OUT_OF_RESOURCES;
    *size = kFirstSize;
  }
  size_t needed = *size;
  efi_status_t status = efi_get_next_variable_name_int(&needed, *buf, guid);
  if (status != EFI_BUFFER_TOO_SMALL) return status;
  auto *larger = static_cast<char16_t *>(realloc(*buf, needed));
  if (!larger) return EFI_OUT_OF_RESOURCES;
  *buf = larger;
  *size = needed;
  return efi_get_next_variable_name_int(&needed, *buf, guid);
}

}  // namespace tarn
