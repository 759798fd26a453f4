// The state of each block. The entries have three bits and no gaps between them, so one may begin in one word and end
// in the next.
#include "common/heap/heap.h"
#include "drivers/mtd/nand/nand_device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kBits = 3, kWord = 64;
constexpr u64 kMask = (1 << kBits) - 1;

}  // namespace

int nanddev_bbt_init(nand_device *nand) {
  u64 bits = u64(nanddev_neraseblocks(nand)) * kBits;
  nand->bbt.cache = static_cast<u64 *>(calloc((bits + kWord - 1) / kWord, sizeof(u64)));
  return nand->bbt.cache ? 0 : -ENOMEM;
}

void nanddev_bbt_cleanup(nand_device *nand) {
  tarn::free(nand->bbt.cache);
  nand->bbt.cache = nullptr;
}

int nanddev_bbt_update(nand_device *) { return 0; }

u32 nanddev_bbt_pos_to_entry(const nand_device *nand, const nand_pos *pos) {
  return pos->eraseblock + (pos->lun + pos->target * nand->memorg.luns_per_target) * nand->memorg.eraseblocks_per_lun;
}

int nanddev_bbt_get_block_status(const nand_device *nand, u32 entry) {
  if (entry >= nanddev_neraseblocks(nand)) return -ERANGE;
  u64 bit = u64(entry) * kBits;
  const u64 *word = nand->bbt.cache + bit / kWord;
  u32 shift = bit % kWord;
  u64 status = *word >> shift;
  if (shift + kBits > kWord) status |= word[1] << (kWord - shift);
  return int(status & kMask);
}

int nanddev_bbt_set_block_status(nand_device *nand, u32 entry, nand_bbt_block_status status) {
  if (entry >= nanddev_neraseblocks(nand)) return -ERANGE;
  u64 bit = u64(entry) * kBits, value = status & kMask;
  u64 *word = nand->bbt.cache + bit / kWord;
  u32 shift = bit % kWord;
  *word = (*word & ~(kMask << shift)) | value << shift;
  if (shift + kBits > kWord) {
    u32 rest = kWord - shift;  // bits that fit into the first word
    word[1] = (word[1] & ~(kMask >> rest)) | value >> rest;
  }
  return 0;
}

}  // namespace tarn
