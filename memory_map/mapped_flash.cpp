#include "memory_map/mapped_flash.h"

namespace tarn {

static phys_addr_t flash_start;
static phys_size_t flash_size;

void set_mapped_flash(phys_addr_t start, phys_size_t size) {
  flash_start = start;
  flash_size = size;
}

phys_size_t mapped_flash_at(phys_addr_t start) {
  const phys_addr_t offset = start - flash_start;
  return offset < flash_size ? flash_size - offset : 0;
}

}  // namespace tarn
