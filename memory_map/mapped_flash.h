// Flash memory that the processor reads like RAM. Images and device trees can be used there, but must be moved before
// they are changed.
#pragma once

#include "lib/types.h"

namespace tarn {

void set_mapped_flash(phys_addr_t start, phys_size_t size);  // by its driver
// While such an object exists, the flash is mapped as device memory, so that commands reach the chips exactly as
// written. At all other times it is mapped as uncached RAM, since libraries make unaligned accesses.
class FlashCommands {
 public:
  FlashCommands();
  ~FlashCommands();
  FlashCommands(const FlashCommands &) = delete;
};
phys_size_t mapped_flash_at(phys_addr_t start);  // how many bytes of it follow, 0 if outside

}  // namespace tarn
