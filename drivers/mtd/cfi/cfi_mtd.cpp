// Makes the bank of memory-mapped NOR flash available as one of the flash memories (`mtd_info`).
#include <algorithm>
#include <cstring>

#include "cfi.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The state of a request from the time its range is accepted until it's done or has failed.
constexpr u8 kErasing = 2;

// A non-null `priv` means that the bank is registered. It is set just before registration and
// cleared again if that fails.
mtd_info cfi_mtd_info;
// Static because `mtd_info` keeps a pointer to the name.
char cfi_mtd_names[16];

flash_info_t *bank_of(const mtd_info *mtd) { return static_cast<flash_info_t *>(mtd->priv); }

// Suppresses the progress output, which is only for the flash commands.
class Quiet {
 public:
  // As an object, this restores the output on each return path. The destructor turns it on
  // regardless of the earlier setting.
  Quiet() { flash_set_verbose(0); }
  ~Quiet() { flash_set_verbose(1); }
};

// Subtracting after the offset is checked avoids an overflow of offset + length. With a size of
// 0x1000 and an offset of 0xff0, a length of 0x10 fits and 0x11 doesn't. An empty range at the
// very end is inside.
bool is_inside(const mtd_info *mtd, loff_t offset, u64 length) {
  return offset >= 0 && u64(offset) <= mtd->size && length <= mtd->size - u64(offset);
}

// The range must begin and end exactly at sector boundaries. With 64 KiB sectors, address 0x20000
// and length 0x20000 select sectors 2 and 3.
int cfi_mtd_erase(mtd_info *mtd, erase_info *instr) {
  flash_info_t *info = bank_of(mtd);
  ulong start = info->start[0] + instr->addr, end = start + instr->len;
  int first = -1, last = -1;
  for (int sector = 0; sector < info->sector_count; sector++) {
    if (info->start[sector] == start) first = sector;
    if (info->start[sector] + flash_sector_size(info, ulong(sector)) == end) last = sector;
  }
  // Also rejects an empty range: its end is the end of the sector before `first`, so `last` is
  // smaller.
  if (first < 0 || last < first) return -EINVAL;

  instr->state = kErasing;
  Quiet quiet;
  // The flag is only evaluated after flash_erase() has run, so the unprotected sectors of a partly
  // protected range are erased even though the request fails.
  bool is_protected = std::any_of(info->protect + first, info->protect + last + 1, [](u8 flag) { return flag; });
  // flash_erase() skips protected sectors. For callers of this function, that's a failure.
  if (flash_erase(info, first, last) || is_protected) {
    instr->state = MTD_ERASE_FAILED;
    return -EIO;
  }
  instr->state = MTD_ERASE_DONE;
  return 0;
}

// Copies in pieces of 1 MiB so that schedule() also runs during a long read. 2.5 MiB take three
// pieces, the last of 512 KiB.
int cfi_mtd_read(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf) {
  if (!is_inside(mtd, from, len)) return -EINVAL;
  constexpr size_t kPiece = 1 << 20;
  auto *source = reinterpret_cast<const u8 *>(bank_of(mtd)->start[0] + ulong(from));
  for (size_t done = 0; done < len; done += kPiece) {
    memcpy(buf + done, source + done, std::min(len - done, kPiece));
    schedule();
  }
  *retlen = len;
  return 0;
}

// Doesn't erase: bytes that would need a bit to change from 0 to 1 give -EIO. After an error, part
// of the data may be written, and `retlen` is left unchanged.
int cfi_mtd_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf) {
  if (!is_inside(mtd, to, len)) return -EINVAL;
  flash_info_t *info = bank_of(mtd);
  Quiet quiet;
  if (write_buff(info, buf, info->start[0] + ulong(to), len)) return -EIO;
  *retlen = len;
  return 0;
}

// Nothing is pending here, since writes and erases wait for the chips before they return.
void cfi_mtd_sync(mtd_info *) {}

int change_protection(mtd_info *mtd, loff_t ofs, u64 len, int flag) {
  flash_info_t *info = bank_of(mtd);
  ulong start = info->start[0] + ulong(ofs);
  // flash_protect() takes the last address of the range, not its end.
  flash_protect(flag, start, start + len - 1, info);
  return 0;
}
int cfi_mtd_lock(mtd_info *mtd, loff_t ofs, u64 len) { return change_protection(mtd, ofs, len, FLASH_PROTECT_SET); }
int cfi_mtd_unlock(mtd_info *mtd, loff_t ofs, u64 len) { return change_protection(mtd, ofs, len, FLASH_PROTECT_CLEAR); }

// True if even one sector that the range touches is protected. This looks at the flags in `info`,
// not at the chips.
int cfi_mtd_is_locked(mtd_info *mtd, loff_t ofs, u64 len) {
  const flash_info_t *info = bank_of(mtd);
  const ulong first = find_sector(info, info->start[0] + ulong(ofs));
  const ulong last = find_sector(info, info->start[0] + ulong(ofs) + len - 1);
  return std::any_of(info->protect + first, info->protect + last + 1, [](u8 flag) { return flag; });
}

// Calls `visit(first sector, size, count)` for each run of sectors of one size, and returns the number of runs.
template <class Visit>
int for_each_run(const flash_info_t *info, Visit visit) {
  // For 32 sectors of 4 KiB, one of 128 KiB and 255 of 256 KiB, the visits are (0, 4 KiB, 32),
  // (32, 128 KiB, 1) and (33, 256 KiB, 255), and the result is 3.
  int runs = 0;
  for (uint sector = 0; sector < info->sector_count;) {
    uint first = sector;
    ulong size = flash_sector_size(info, first);
    while (sector < info->sector_count && flash_sector_size(info, sector) == size) sector++;
    visit(first, u32(size), sector - first);
    runs++;
  }
  return runs;
}

// Makes two passes: the first finds the largest sector size and counts the runs, the second fills
// an array of exactly that length. `erasesize` must be 0 at the start, as it only grows.
int cfi_mtd_set_erasesize(mtd_info *mtd, const flash_info_t *info) {
  int runs = for_each_run(info, [mtd](uint, u32 size, uint) { mtd->erasesize = std::max(mtd->erasesize, size); });
  // Sectors of a single size are fully described by `erasesize`.
  if (runs < 2) return 0;
  auto regions = HeapPtr<mtd_erase_region_info>::zeroed(size_t(runs));
  if (!regions) return -ENOMEM;
  mtd_erase_region_info *next = regions.get();
  for_each_run(info, [&](uint first, u32 size, uint count) {
    *next++ = {.offset = info->start[first] - info->start[0], .erasesize = size, .numblocks = count};
  });
  mtd->numeraseregions = runs;
  // The array now belongs to `mtd`; cfi_mtd_init() frees it if registration fails.
  mtd->eraseregions = regions.release();
  return 0;
}

}  // namespace

int cfi_mtd_init() {
  flash_info_t *info = &flash_info[0];
  mtd_info *mtd = &cfi_mtd_info;
  // A repeated call and a bank without sectors both count as success.
  if (mtd->priv || !info->sector_count) return 0;
  *mtd = {};
  if (int error = cfi_mtd_set_erasesize(mtd, info)) return error;
  snprintf(cfi_mtd_names, sizeof cfi_mtd_names, "nor%d", 0);
  mtd->name = cfi_mtd_names;
  mtd->type = MTD_NORFLASH;
  mtd->flags = MTDF_WRITABLE | MTDF_BIT_WRITABLE;
  mtd->size = info->size;
  // Single bytes can be written because write_buff() completes partial words with the old
  // contents.
  mtd->writesize = mtd->writebufsize = 1;
  mtd->_erase = cfi_mtd_erase;
  mtd->_read = cfi_mtd_read;
  mtd->_write = cfi_mtd_write;
  mtd->_sync = cfi_mtd_sync;
  mtd->_lock = cfi_mtd_lock;
  mtd->_unlock = cfi_mtd_unlock;
  mtd->_is_locked = cfi_mtd_is_locked;
  mtd->priv = info;
  mtd->dev = info->dev;
  if (!add_mtd_device(mtd)) {
    // From now on, write_buff() and flash_erase() announce their changes to this device.
    info->mtd = mtd;
    return 0;
  }
  free(mtd->eraseregions);
  *mtd = {};
  return -ENOMEM;
}

}  // namespace tarn
