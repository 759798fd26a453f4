// Private to this folder: the capsules that an operating system has stored on a disk.
#pragma once

#include "common/heap/growing_array.h"
#include "efi/api/capsule.h"
#include "efi/api/file_system.h"
#include "efi/memory/pool_owner.h"

namespace tarn {

// Opens the volume with the capsules on the disk that will be booted. If there is none, returns EFI_SUCCESS and a null
// volume.
[[nodiscard]] efi_status_t open_boot_volume(efi_file_handle **volume);

// The files of the capsule folder, in the order of their names.
class CapsuleFiles {
 public:
  explicit CapsuleFiles(efi_file_handle *volume) : volume_{volume} {}
  CapsuleFiles(const CapsuleFiles &) = delete;
  ~CapsuleFiles();

  [[nodiscard]] bool list();  // false if there is no such folder, or not all of it can be read
  size_t count() const { return names_.size(); }
  const char16_t *name(size_t index) const { return names_[index]; }
  [[nodiscard]] efi_status_t read(size_t index, PoolPtr<efi_capsule_header> *capsule);
  [[nodiscard]] efi_status_t remove(size_t index);

 private:
  [[nodiscard]] bool add(const char16_t *name);
  efi_file_handle *open(size_t index, u64 mode);

  efi_file_handle *volume_;
  GrowingArray<char16_t *> names_;
};

}  // namespace tarn
