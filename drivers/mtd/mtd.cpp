// The registry of flash memories, and the functions that check their arguments before they call the drivers.
#include "drivers/mtd/mtd.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "common/events/event.h"
#include "common/panic/bug.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Keeps a table of registered memories and wraps the driver's operations. A request is checked
// against the size and, if it changes data, against the writable flag; then listeners are told,
// and only then does the driver run. Reads and writes use whichever of the plain and out-of-band
// operations the driver has. The table doesn't own its entries; the use count blocks removal while
// references are held.
constexpr int kSlots = 64;

// The index of a slot is the number of its device, and null marks a free slot. Adding and deleting
// set `updated`.
struct {
  mtd_info *devices[kSlots];
  bool updated;
} mtd_idr;

// Subtracts instead of adding, so a huge length can't overflow. With size 0x1000 and offset 0xff0,
// length 0x10 fits and 0x11 doesn't. An empty range right at the end is accepted.
bool in_range(const mtd_info *mtd, loff_t offset, u64 length) {
  return offset >= 0 && u64(offset) <= mtd->size && length <= mtd->size - u64(offset);
}

// Size 1 gives 0 too; mtd_div_by_ws() then divides by 1, which is still right.
u32 shift_of(u32 size) { return std::has_single_bit(size) ? std::countr_zero(size) : 0; }

// If the driver refuses, the count stays unchanged.
int take_reference(mtd_info *mtd) {
  if (mtd->_get_device)
    if (int error = mtd->_get_device(mtd)) return error;
  mtd->usecount++;
  return 0;
}

mtd_info *referenced(mtd_info *mtd) {
  int error = mtd ? take_reference(mtd) : -ENODEV;
  return error ? error_pointer<mtd_info>(error) : mtd;
}

// Drivers return the largest number of bits that they corrected. From a threshold on, this becomes -EUCLEAN.
int read_result(const mtd_info *mtd, int result) {
  if (result < 0) return result;
  // With threshold 3, a result of 3 becomes -EUCLEAN and 2 becomes 0. Without ECC the number is
  // ignored.
  return mtd->ecc_strength && u32(result) >= mtd->bitflip_threshold ? -EUCLEAN : 0;
}

u32 spare_per_page(const mtd_info *mtd, const mtd_oob_ops *ops) {
  return ops->mode == MTD_OPS_AUTO_OOB ? mtd->oobavail : mtd->oobsize;
}

int check_oob_ops(const mtd_info *mtd, loff_t offset, mtd_oob_ops *ops) {
  // A length without a buffer doesn't count, so the checks and the driver see 0.
  if (!ops->datbuf) ops->len = 0;
  if (!ops->oobbuf) ops->ooblen = 0;
  if (!in_range(mtd, offset, ops->len)) return -EINVAL;
  if (!ops->ooblen) return 0;
  u32 available = spare_per_page(mtd, ops);
  // Also rejects a spare area of 0 bytes, by which written_length() would otherwise divide.
  if (ops->ooboffs >= available) return -EINVAL;
  // The page that contains the offset counts in full. With 2 pages left, 64 bytes each and
  // `ooboffs` 8, up to 2 * 64 - 8 = 120 bytes fit.
  u64 pages = mtd_div_by_ws(mtd->size, mtd) - mtd_div_by_ws(offset, mtd);
  u64 room = pages * available;
  return room < ops->ooboffs || ops->ooblen > room - ops->ooboffs ? -EINVAL : 0;
}

// Returns how many bytes of the flash a write changes. A page counts even if only its spare area is written.
u64 written_length(const mtd_info *mtd, const mtd_oob_ops *ops) {
  if (!ops->ooblen) return ops->len;
  // With 64 bytes per page, `ooboffs` 60 and `ooblen` 10, the last byte is number 69, so 69 / 64 +
  // 1 = 2 pages are touched.
  u64 pages = (ops->ooboffs + ops->ooblen - 1) / spare_per_page(mtd, ops) + 1;
  return std::max<u64>(ops->len, pages * mtd->writesize);
}

}  // namespace

// Takes the lowest free number, so numbers of deleted devices are used again. When the table is
// full, `mtd` isn't changed.
int add_mtd_device(mtd_info *mtd) {
  bug_on(!mtd->writesize);
  mtd_info **slot = std::ranges::find(mtd_idr.devices, nullptr);
  if (slot == std::end(mtd_idr.devices)) return 1;
  *slot = mtd;
  mtd_idr.updated = true;

  mtd->index = s32(slot - mtd_idr.devices);
  mtd->usecount = 0;
  INIT_LIST_HEAD(&mtd->partitions);
  // Without a threshold from the driver, only reads that needed the full ECC strength are
  // reported.
  if (!mtd->bitflip_threshold) mtd->bitflip_threshold = mtd->ecc_strength;
  mtd->erasesize_shift = shift_of(mtd->erasesize);
  mtd->writesize_shift = shift_of(mtd->writesize);
  mtd->erasesize_mask = (1u << mtd->erasesize_shift) - 1;
  mtd->writesize_mask = (1u << mtd->writesize_shift) - 1;

  // Comes last because mtd_unlock() needs a complete device. A failure doesn't undo the
  // registration.
  if (mtd->flags & MTDF_WRITABLE && mtd->flags & MTDF_POWERUP_LOCK) {
    int error = mtd_unlock(mtd, 0, mtd->size);
    if (error && error != -EOPNOTSUPP) printf("%s: unlock failed, writes may not work\n", mtd->name);
  }
  return 0;
}

// Partitions go first, and they stay deleted even if the memory itself then turns out to be in
// use.
int del_mtd_device(mtd_info *mtd) {
  if (int error = del_mtd_partitions(mtd)) return error;
  // Comparing the pointer matters: a device that was never added may have index 0, which can
  // belong to another one.
  if (mtd->index < 0 || mtd->index >= kSlots || mtd_idr.devices[mtd->index] != mtd) return -ENODEV;
  if (mtd->usecount) {
    printf("Removing MTD device #%d (%s) with use count %d\n", mtd->index, mtd->name, mtd->usecount);
    return -EBUSY;
  }
  mtd_idr.devices[mtd->index] = nullptr;
  mtd_idr.updated = true;
  return 0;
}

// Returns the first device with number `i` or higher, or null after the last. Gaps are skipped.
mtd_info *__mtd_next_device(int i) {
  for (i = std::max(i, 0); i < kSlots; i++)
    if (mtd_idr.devices[i]) return mtd_idr.devices[i];
  return nullptr;
}

bool mtd_dev_list_updated() { return std::exchange(mtd_idr.updated, false); }

mtd_info *get_mtd_device(mtd_info *mtd, int num) {
  // The test for null is needed because the search would otherwise match a free slot.
  if (num == -1)
    return referenced(mtd && std::ranges::find(mtd_idr.devices, mtd) != std::end(mtd_idr.devices) ? mtd : nullptr);
  mtd_info *found = num >= 0 && num < kSlots ? mtd_idr.devices[num] : nullptr;
  // If both arguments are given, they must mean the same device.
  return referenced(mtd && mtd != found ? nullptr : found);
}

void __put_mtd_device(mtd_info *mtd) {
  // More puts than gets are a bug in the caller.
  bug_on(--mtd->usecount < 0);
  if (mtd->_put_device) mtd->_put_device(mtd);
}

void put_mtd_device(mtd_info *mtd) { __put_mtd_device(mtd); }

// Partitions may be nested, so the offsets add up: 0x10 in a partition at 0x1000, inside another
// at 0x20000, is 0x21010.
mtd_place mtd_place_of(const mtd_info *mtd, u64 offset) {
  for (; mtd->parent; mtd = mtd->parent) offset += mtd->offset;
  return {mtd, offset};
}

void mtd_announce_change(const mtd_info *mtd, u64 offset, u64 length) {
  mtd_place place = mtd_place_of(mtd, offset);
  event_flash_change change = {.flash = place.flash, .offset = place.offset, .length = length};
  (void)event_notify(EVT_FLASH_CHANGES, &change, sizeof change);  // listeners can't prevent the change
}

int mtd_read(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf) {
  *retlen = 0;
  if (!in_range(mtd, from, len)) return -EINVAL;
  if (!len) return 0;
  if (mtd->_read) return read_result(mtd, mtd->_read(mtd, from, len, retlen, buf));
  if (!mtd->_read_oob) return -ENOTSUPP;
  mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB, .len = len, .datbuf = buf};
  int result = mtd->_read_oob(mtd, from, &ops);
  *retlen = ops.retlen;
  // `retlen` is copied before this, so it is valid even if the result is an error.
  return read_result(mtd, result);
}

int mtd_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf) {
  *retlen = 0;
  if (!in_range(mtd, to, len)) return -EINVAL;
  // Checked before the length, so even an empty write to a read-only device fails.
  if ((!mtd->_write && !mtd->_write_oob) || !(mtd->flags & MTDF_WRITABLE)) return -EROFS;
  if (!len) return 0;
  mtd_announce_change(mtd, u64(to), len);
  if (mtd->_write) return mtd->_write(mtd, to, len, retlen, buf);
  // The structure serves reads as well, so its buffer isn't const.
  mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB, .len = len, .datbuf = const_cast<u8 *>(buf)};
  int result = mtd->_write_oob(mtd, to, &ops);
  *retlen = ops.retlen;
  return result;
}

int mtd_erase(mtd_info *mtd, erase_info *instr) {
  if (instr->addr > mtd->size || instr->len > mtd->size - instr->addr) return -EINVAL;
  if (!(mtd->flags & MTDF_WRITABLE)) return -EROFS;
  // Set before the driver runs, so a failure without a known address can be told apart.
  instr->fail_addr = MTD_FAIL_ADDR_UNKNOWN;
  if (!instr->len) {
    instr->state = MTD_ERASE_DONE;
    return 0;
  }
  mtd_announce_change(mtd, instr->addr, instr->len);
  return mtd->_erase(mtd, instr);
}

int mtd_read_oob(mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
  ops->retlen = ops->oobretlen = 0;
  if (int error = check_oob_ops(mtd, from, ops)) return error;
  if (mtd->_read_oob) return read_result(mtd, mtd->_read_oob(mtd, from, ops));
  // A plain read can replace the missing operation only if no spare bytes are wanted.
  if (!mtd->_read || ops->oobbuf) return -EOPNOTSUPP;
  return read_result(mtd, mtd->_read(mtd, from, ops->len, &ops->retlen, ops->datbuf));
}

int mtd_write_oob(mtd_info *mtd, loff_t to, mtd_oob_ops *ops) {
  ops->retlen = ops->oobretlen = 0;
  if (!(mtd->flags & MTDF_WRITABLE)) return -EROFS;
  if (int error = check_oob_ops(mtd, to, ops)) return error;
  // Checked before the announcement, so listeners aren't told of a write that can't happen.
  if (!mtd->_write_oob && (!mtd->_write || ops->oobbuf)) return -EOPNOTSUPP;
  mtd_announce_change(mtd, u64(to), written_length(mtd, ops));
  if (mtd->_write_oob) return mtd->_write_oob(mtd, to, ops);
  return mtd->_write(mtd, to, ops->len, &ops->retlen, ops->datbuf);
}

// An empty range succeeds without the driver, but only if locking is supported and the offset is
// valid.
int mtd_lock(mtd_info *mtd, loff_t ofs, u64 len) {
  if (!mtd->_lock) return -EOPNOTSUPP;
  if (!in_range(mtd, ofs, len)) return -EINVAL;
  return len ? mtd->_lock(mtd, ofs, len) : 0;
}

int mtd_unlock(mtd_info *mtd, loff_t ofs, u64 len) {
  if (!mtd->_unlock) return -EOPNOTSUPP;
  if (!in_range(mtd, ofs, len)) return -EINVAL;
  return len ? mtd->_unlock(mtd, ofs, len) : 0;
}

int mtd_is_locked(mtd_info *mtd, loff_t ofs, u64 len) {
  if (!mtd->_is_locked) return -EOPNOTSUPP;
  if (!in_range(mtd, ofs, len)) return -EINVAL;
  return len ? mtd->_is_locked(mtd, ofs, len) : 0;
}

int mtd_block_isbad(mtd_info *mtd, loff_t ofs) {
  if (!in_range(mtd, ofs, 0)) return -EINVAL;
  // Without this operation, all blocks count as good.
  return mtd->_block_isbad ? mtd->_block_isbad(mtd, ofs) : 0;
}

int mtd_block_markbad(mtd_info *mtd, loff_t ofs) {
  if (!mtd->_block_markbad) return -EOPNOTSUPP;
  // The block right after the end may belong to another partition.
  if (ofs < 0 || u64(ofs) >= mtd->size) return -EINVAL;
  if (!(mtd->flags & MTDF_WRITABLE)) return -EROFS;
  mtd_announce_change(mtd, u64(ofs), 1);
  return mtd->_block_markbad(mtd, ofs);
}

}  // namespace tarn
