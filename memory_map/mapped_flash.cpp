#include "memory_map/mapped_flash.h"

namespace tarn {

static phys_addr_t flash_start;
static phys_size_t flash_size;

void set_mapped_flash(phys_addr_t start, phys_size_t size) {
  flash_start = start;
  flash_size = size;
}

bool is_in_mapped_flash(phys_addr_t start, phys_size_t size) {
  return start >= flash_start && start - flash_start < flash_size && size <= flash_size - (start - flash_start);
}

}  // namespace tarn
