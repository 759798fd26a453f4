// Images of the store, as a file holds them. Any system can write there, so nothing in it is believed unseen.
#pragma once

#include "efi/variable/store.h"
#include "lib/bytes.h"

namespace tarn {

// An image of all variables whose attributes contain the mask, on the heap.
[[nodiscard]] efi_status_t efi_var_collect(efi_var_file **bufp, size_t *lenp, u32 check_attr_mask);
// Adds the variables that the store lacks; `safe`: also those that decide about secure boot.
[[nodiscard]] efi_status_t efi_var_restore(ByteView image, bool safe);

// The image's header, or null when it isn't one, or not as it was written. It has to be aligned like the store.
const efi_var_file *efi_var_whole_image(ByteView image);
// Keys and modes come from the one who holds the board, and what the firmware says itself only from the firmware.
bool efi_var_may_come_from_file(const efi_var_entry &entry);

// The entries of the store, or of a whole image; none of null.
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
