// Flash memory that the processor reads like RAM. Images and device trees may lie there, but who wants to change one
// has to move it first.
#pragma once

#include "lib/types.h"

namespace tarn {

void set_mapped_flash(phys_addr_t start, phys_size_t size);  // by its driver
// While one lives, each access reaches the chips as it is written down: for commands. At all other times the flash is
// mapped like uncached RAM, since libraries read words of it at any address.
class FlashCommands {
 public:
  FlashCommands();
  ~FlashCommands();
  FlashCommands(const FlashCommands &) = delete;
};
phys_size_t mapped_flash_at(phys_addr_t start);  // how much of it there is from there on

}  // namespace tarn
