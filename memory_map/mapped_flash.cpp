#include "memory_map/mapped_flash.h"

#include "arch/arm/cpu/armv8/cpu.h"

namespace tarn {

static phys_addr_t flash_start;
static phys_size_t flash_size;

static void map_as(dcache_option type) {
  if (flash_size) mmu_set_region_dcache_behaviour(flash_start, flash_size, type);
}

void set_mapped_flash(phys_addr_t start, phys_size_t size) {
  flash_start = start;
  flash_size = size;
  map_as(DCACHE_WRITETHROUGH);
}

FlashCommands::FlashCommands() { map_as(DCACHE_OFF); }
FlashCommands::~FlashCommands() { map_as(DCACHE_WRITETHROUGH); }

phys_size_t mapped_flash_at(phys_addr_t start) {
  const phys_addr_t offset = start - flash_start;
  return offset < flash_size ? flash_size - offset : 0;
}

}  // namespace tarn
