// The one bank of memory-mapped NOR flash and its sectors.
#include "cfi.h"

namespace tarn {

flash_info_t flash_info[1];

flash_info_t *flash_get_info(ulong addr) {
  flash_info_t *info = &flash_info[0];
  return info->size && addr >= info->start[0] && addr <= flash_end(info) ? info : nullptr;
}

ulong flash_sector_size(const flash_info_t *info, ulong sector) {
  ulong end = sector + 1u < info->sector_count ? info->start[sector + 1] : info->start[0] + info->size;
  return end - info->start[sector];
}

// Starts at the sector found last, because writes go from sector to sector.
ulong find_sector(const flash_info_t *info, ulong addr) {
  static constinit const flash_info_t *last_bank = nullptr;
  static constinit ulong last_sector = 0;
  ulong sector = last_bank == info && last_sector < info->sector_count ? last_sector : 0;
  while (sector + 1u < info->sector_count && info->start[sector] < addr) sector++;
  while (sector > 0 && info->start[sector] > addr) sector--;
  last_bank = info;
  return last_sector = sector;
}

}  // namespace tarn
