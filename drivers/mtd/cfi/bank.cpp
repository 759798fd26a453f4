// Protects, erases and writes address ranges of memory-mapped NOR flash.
#include "cfi.h"
#include "common/text/format.h"

namespace tarn {
namespace {

ulong sector_end(const flash_info_t *info, ulong sector) {
  return info->start[sector] + flash_sector_size(info, sector) - 1;
}

bool overlaps(const flash_info_t *info, ulong sector, ulong first, ulong last) {
  return sector_end(info, sector) >= first && info->start[sector] <= last;
}

int fail(const char *message) {
  printf("Error: %s\n", message);
  return 1;
}

constexpr char kNotOnBoundary[] = "start and/or end address not on sector boundary";

struct SectorRange {
  int first = -1, last = -1, count = 0;
};

// Finds the sectors of an address range, which must start and end at sector boundaries. A range that goes past the end
// of the bank stops at the last sector. Returns 0, or 1 after printing an error message. If the range isn't in the
// flash, returns 0 and leaves `count` 0.
int flash_fill_sect_ranges(ulong addr_first, ulong addr_last, SectorRange *range) {
  const flash_info_t *info = &flash_info[0];
  if (addr_first > addr_last || !flash_is_known(info)) return 0;
  for (int sector = 0; sector < info->sector_count; sector++) {
    if (!overlaps(info, ulong(sector), addr_first, addr_last)) continue;
    if (addr_first == info->start[sector]) range->first = sector;
    if (addr_last == sector_end(info, ulong(sector))) range->last = sector;
  }
  if (range->first < 0) {
    if (addr_first >= info->start[0] && addr_first < flash_end(info))
      return fail("start address not on sector boundary");
    return range->last < 0 ? 0 : fail("cannot span across banks when they are mapped in reverse order");
  }
  if (range->last < 0) {
    if (addr_last <= flash_end(info)) return fail("end address not on sector boundary");
    range->last = info->sector_count - 1;
  }
  if (range->last < range->first) return fail("end sector precedes start sector");
  range->count = range->last - range->first + 1;
  return 0;
}

}  // namespace

void flash_protect(int flag, ulong from, ulong to, flash_info_t *info) {
  if (!info || !info->sector_count || !info->size || !flash_is_known(info)) return;
  if (to < from || to < info->start[0] || from > flash_end(info)) return;
  for (uint sector = 0; sector < info->sector_count; sector++) {
    if (!overlaps(info, sector, from, to)) continue;
    if (flag & FLASH_PROTECT_CLEAR) info->protect[sector] = 0;
    else if (flag & FLASH_PROTECT_SET) info->protect[sector] = 1;
  }
}

flash_info_t *addr2info(ulong addr) {
  flash_info_t *info = flash_get_info(addr);
  return info && flash_is_known(info) ? info : nullptr;
}

int flash_write(const char *src, ulong addr, ulong cnt) {
  if (!cnt) return FLASH_ERR_OK;
  ulong last = addr + cnt - 1;
  flash_info_t *info = addr2info(addr);
  if (last < addr || !info || addr2info(last) != info) return FLASH_ERR_INVAL;
  for (uint sector = 0; sector < info->sector_count; sector++)
    if (info->protect[sector] && overlaps(info, sector, addr, last)) return FLASH_ERR_PROTECTED;
  return write_buff(info, reinterpret_cast<const u8 *>(src), addr, cnt);
}

void flash_perror(int err) {
  switch (err) {
    case FLASH_ERR_OK: break;
    case FLASH_ERR_TIMEOUT: printf("Timeout writing to Flash\n"); break;
    case FLASH_ERR_NOT_ERASED: printf("Flash not Erased\n"); break;
    case FLASH_ERR_PROTECTED: printf("Can't write to protected Flash sectors\n"); break;
    case FLASH_ERR_INVAL: printf("Outside available Flash\n"); break;
    case FLASH_ERR_ALIGN: printf("Start and/or end address not on sector boundary\n"); break;
    case FLASH_ERR_UNKNOWN_VENDOR: printf("Unknown Vendor of Flash\n"); break;
    case FLASH_ERR_UNKNOWN_TYPE: printf("Unknown Type of Flash\n"); break;
    case FLASH_ERR_PROG: printf("General Flash Programming Error\n"); break;
    case FLASH_ERR_ABORTED: printf("Flash Programming Aborted\n"); break;
    default: printf("%s[%d] FIXME: rc=%d\n", __FILE__, __LINE__, err);
  }
}

int flash_sect_erase(ulong addr_first, ulong addr_last) {
  SectorRange range;
  if (int error = flash_fill_sect_ranges(addr_first, addr_last, &range)) return error;
  if (!range.count) return fail(kNotOnBoundary);
  if (int error = flash_erase(&flash_info[0], range.first, range.last)) return error;
  printf("Erased %d sectors\n", range.count);
  return 0;
}

int flash_sect_protect(int protect, ulong addr_first, ulong addr_last) {
  SectorRange range;
  if (int error = flash_fill_sect_ranges(addr_first, addr_last, &range)) return error;
  if (!range.count) return fail(kNotOnBoundary);
  for (int sector = range.first; sector <= range.last; sector++) flash_info[0].protect[sector] = u8(protect);
  printf("%sProtected %d sectors\n", protect ? "" : "Un-", range.count);
  return 0;
}

int flash_sect_roundb(ulong *addr) {
  const flash_info_t *info = addr2info(*addr);
  if (!info) {
    printf("Error: end address (0x%08lx) not in flash!\n", *addr);
    return 1;
  }
  for (uint sector = 0; sector < info->sector_count; sector++)
    if (*addr >= info->start[sector] && *addr <= sector_end(info, sector)) {
      *addr = sector_end(info, sector);
      break;
    }
  return 0;
}

}  // namespace tarn
