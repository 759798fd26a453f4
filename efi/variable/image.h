// Images of the store, as they are saved in a file. Any system can write to that file, so everything in it is checked.
#pragma once

#include "efi/variable/store.h"
#include "lib/bytes.h"

namespace tarn {

// Creates an image of all variables whose attributes contain the mask, as heap memory.
[[nodiscard]] efi_status_t efi_var_collect(efi_var_file **bufp, size_t *lenp, u32 check_attr_mask);
// Adds those variables of an image that the store doesn't have yet. With `safe`, these include the variables that
// control secure boot.
[[nodiscard]] efi_status_t efi_var_restore(ByteView image, bool safe);

// Returns the header of an image, or null if the image is invalid or damaged. It must have the same alignment as the
// store.
const efi_var_file *efi_var_whole_image(ByteView image);
// Whether a variable may be read from a file. The keys and modes of secure boot may not, because any system can write
// to the file, nor may variables that the firmware sets itself.
bool efi_var_may_come_from_file(const efi_var_entry &entry);

// The entries of the store or of a valid image; none if `file` is null.
struct VariableEntries {
  struct iterator {
    const efi_var_entry *entry;

    const efi_var_entry &operator*() const { return *entry; }
    iterator &operator++() {
      const auto *data = static_cast<const u8 *>(efi_var_data(entry));
      entry = reinterpret_cast<const efi_var_entry *>(align_up(reinterpret_cast<u64>(data) + entry->length, 8));
      return *this;
    }
    bool operator!=(const iterator &end) const { return entry < end.entry; }
  };
  iterator begin() const { return {file ? file->var : nullptr}; }
  iterator end() const {
    return {file ? reinterpret_cast<const efi_var_entry *>(reinterpret_cast<const u8 *>(file) + file->length)
                 : nullptr};
  }

  const efi_var_file *file;
};

}  // namespace tarn
