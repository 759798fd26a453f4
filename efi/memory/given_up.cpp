#include "efi/memory/given_up.h"

#include <algorithm>
#include <span>

#include "efi/memory/memory_map.h"

namespace tarn {

bool GivenUpMemory::holds(const void *place) const {
  u64 address = reinterpret_cast<u64>(place);
  return address - start_ < size_ || efi_check_allocated(address, false);
}

bool GivenUpMemory::holds_interface(const void *interface) const {
  if (holds(interface)) return true;
  // This is called for all interfaces, some of which don't point to readable memory.
  const std::span words{static_cast<const u64 *>(interface), 4};
  u64 address = reinterpret_cast<u64>(interface);
  return address % sizeof(u64) == 0 && efi_check_allocated(address, true) &&
         efi_check_allocated(address + words.size_bytes() - 1, true) &&
         std::ranges::any_of(words, [&](u64 word) { return word - start_ < size_; });
}

}  // namespace tarn
