// Iterating over all variables.
#pragma once

#include "common/heap/owner.h"
#include "efi/api/types.h"

namespace tarn {

// GetNextVariableName with a buffer on the heap that grows as needed.
[[nodiscard]] efi_status_t efi_next_variable_name(size_t *size, char16_t **buf, efi_guid_t *guid);

// for (VariableNames names; names.next();) ...names.name(), names.guid()...
// Variables must not be changed in the loop.
class VariableNames {
 public:
  [[nodiscard]] bool next() { return (status_ = efi_next_variable_name(&size_, &buffer_, &guid_)) == EFI_SUCCESS; }
  const char16_t *name() const { return buffer_; }
  const efi_guid_t &guid() const { return guid_; }
  // Why next() has returned false: EFI_SUCCESS after the last variable.
  efi_status_t status() const { return status_ == EFI_NOT_FOUND ? EFI_SUCCESS : status_; }

  VariableNames() = default;
  VariableNames(const VariableNames &) = delete;
  ~VariableNames() { free(buffer_); }

 private:
  size_t size_ = 0;
  char16_t *buffer_ = nullptr;
  efi_guid_t guid_{};
  efi_status_t status_ = EFI_SUCCESS;
};

}  // namespace tarn
