// See nand_device.h.
#include "drivers/mtd/nand/nand_device.h"

#include <algorithm>
#include <bit>

#include "common/time/cyclic.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Returns the block's first page, which contains the bad-block marker.
nand_pos first_page(const nand_pos *pos) {
  nand_pos block = *pos;
  block.page = 0;
  return block;
}

int erase_block(nand_device *nand, const nand_pos *pos) {
  if (nanddev_isreserved(nand, pos)) return -EIO;
  // Without a cached table there is no status to correct, so the chip isn't asked.
  int bad = nand->bbt.cache ? nanddev_isbad(nand, pos) : 0;
  if (bad < 0) return bad;
  // The cached answer may not hold after the erase. With an unknown status, the next
  // nanddev_isbad() asks the chip again.
  if (bad) nanddev_bbt_set_block_status(nand, nanddev_bbt_pos_to_entry(nand, pos), NAND_BBT_BLOCK_STATUS_UNKNOWN);
  return nand->ops->erase(nand, pos);
}

}  // namespace

// The caller must have filled in `memorg` and set `nand->mtd`. The geometry is checked for zeros
// first, because later code divides by these values and subtracts 1 from them.
int nanddev_init(nand_device *nand, const nand_ops *ops, void *owner) {
  if (!nand || !ops || !ops->erase || !ops->markbad || !ops->isbad) return -EINVAL;
  const nand_memory_organization &memorg = nand->memorg;
  if (!memorg.bits_per_cell || !memorg.pagesize || !memorg.pages_per_eraseblock || !memorg.eraseblocks_per_lun ||
      !memorg.planes_per_lun || !memorg.luns_per_target || !memorg.ntargets)
    return -EINVAL;
  // The shifts leave room for the largest index. 64 pages per block need bit_width(63) = 6 bits,
  // and 1024 blocks need 10 more, so the LUN starts at bit 16.
  nand->rowconv.eraseblock_addr_shift = std::bit_width(memorg.pages_per_eraseblock - 1);
  nand->rowconv.lun_addr_shift = nand->rowconv.eraseblock_addr_shift + std::bit_width(memorg.eraseblocks_per_lun - 1);
  nand->ops = ops;

  mtd_info *mtd = nand->mtd;
  mtd->type = memorg.bits_per_cell == 1 ? MTD_NANDFLASH : MTD_MLCNANDFLASH;
  mtd->flags = MTDF_WRITABLE;
  mtd->erasesize = u32(nanddev_eraseblock_size(nand));
  mtd->writesize = mtd->writebufsize = memorg.pagesize;
  mtd->oobsize = memorg.oobsize;
  mtd->size = nanddev_size(nand);
  mtd->owner = owner;
  return nanddev_bbt_init(nand);
}

void nanddev_cleanup(nand_device *nand) { nanddev_bbt_cleanup(nand); }

// Returns 1 for a bad block, 0 for a good one, or a negative error. With a cached table, the chip
// is asked only while the status is unknown.
int nanddev_isbad(nand_device *nand, const nand_pos *pos) {
  nand_pos block = first_page(pos);
  if (!nand->bbt.cache) return nand->ops->isbad(nand, &block);
  u32 entry = nanddev_bbt_pos_to_entry(nand, pos);
  int status = nanddev_bbt_get_block_status(nand, entry);
  if (status == NAND_BBT_BLOCK_STATUS_UNKNOWN) {
    int bad = nand->ops->isbad(nand, &block);
    if (bad < 0) return bad;  // not stored, because the next attempt may succeed
    status = bad ? NAND_BBT_BLOCK_FACTORY_BAD : NAND_BBT_BLOCK_GOOD;
    nanddev_bbt_set_block_status(nand, entry, nand_bbt_block_status(status));
  }
  return status == NAND_BBT_BLOCK_WORN || status == NAND_BBT_BLOCK_FACTORY_BAD;
}

int nanddev_markbad(nand_device *nand, const nand_pos *pos) {
  if (nanddev_bbt_pos_to_entry(nand, pos) >= nanddev_neraseblocks(nand)) return -ERANGE;
  // A block that is already bad gives 1, which min() turns into 0, so marking it again succeeds
  // without counting it twice. A negative error is passed on.
  if (int bad = nanddev_isbad(nand, pos)) return std::min(bad, 0);
  nand_pos block = first_page(pos);
  int marker_error = nand->ops->markbad(nand, &block);
  // The table is updated even if writing the marker failed, so that the block is avoided from now
  // on.
  if (nand->bbt.cache) {
    int error = nanddev_bbt_set_block_status(nand, nanddev_bbt_pos_to_entry(nand, pos), NAND_BBT_BLOCK_WORN);
    if (!error) error = nanddev_bbt_update(nand);
    if (error) return error;
  }
  // A worn block often reports a failure although the marker was written, so check that. Without a marker, the block
  // would be good again after a reset.
  if (marker_error && nand->ops->isbad(nand, &block) <= 0) return marker_error;
  nand->mtd->ecc_stats.badblocks++;
  return 0;
}

bool nanddev_isreserved(nand_device *nand, const nand_pos *pos) {
  return nand->bbt.cache &&
         nanddev_bbt_get_block_status(nand, nanddev_bbt_pos_to_entry(nand, pos)) == NAND_BBT_BLOCK_RESERVED;
}

int nanddev_mtd_erase(mtd_info *mtd, erase_info *einfo) {
  nand_device *nand = mtd_to_nanddev(mtd);
  // A part of a block cannot be erased without the rest.
  if (mtd_mod_by_eb(einfo->addr, mtd) || mtd_mod_by_eb(einfo->len, mtd)) return -EINVAL;
  if (!einfo->len) return 0;
  nand_pos pos, last;
  nanddev_offs_to_pos(nand, einfo->addr, &pos);
  // Uses the last byte of the range, not the one after it. With blocks of 0x20000, address 0x20000
  // and length 0x40000 end at 0x5ffff, so blocks 1 and 2 are erased.
  nanddev_offs_to_pos(nand, einfo->addr + einfo->len - 1, &last);
  for (; nanddev_pos_cmp(&pos, &last) <= 0; nanddev_pos_next_eraseblock(nand, &pos)) {
    // Erasing a large range takes long, and periodic work has to go on meanwhile.
    schedule();
    if (int error = erase_block(nand, &pos)) {
      // Blocks before this address stay erased, and those after it aren't touched.
      einfo->fail_addr = nanddev_pos_to_offs(nand, &pos);
      return error;
    }
  }
  return 0;
}

u32 nanddev_offs_to_pos(const nand_device *nand, u64 offs, nand_pos *pos) {
  const nand_memory_organization &memorg = nand->memorg;
  // Each call takes the rest and leaves the quotient in `offs`, so the calls have to go from the
  // smallest unit to the largest. With 2048-byte pages and 64 pages per block, 0x61234 gives byte
  // 564 of page 194, which is page 2 of block 3.
  auto split = [&](u32 count) {
    u32 rest = u32(offs % count);
    offs /= count;
    return rest;
  };
  u32 in_page = split(memorg.pagesize);
  pos->page = split(memorg.pages_per_eraseblock);
  pos->eraseblock = split(memorg.eraseblocks_per_lun);
  // Neighbouring blocks are on different planes. With two planes, block 3 is on plane 1.
  pos->plane = pos->eraseblock % memorg.planes_per_lun;
  pos->lun = split(memorg.luns_per_target);
  pos->target = u32(offs);
  return in_page;
}

// Returns the start of the page, since a position doesn't contain the offset within it.
u64 nanddev_pos_to_offs(const nand_device *nand, const nand_pos *pos) {
  u32 page = pos->page + nanddev_bbt_pos_to_entry(nand, pos) * nand->memorg.pages_per_eraseblock;
  // Widened before the multiplication, because the result can exceed 32 bits.
  return u64(page) * nand->memorg.pagesize;
}

// The target isn't part of the row. With shifts of 6 and 16, LUN 1, block 5, page 3 gives 65536 +
// 320 + 3 = 65859.
u32 nanddev_pos_to_row(const nand_device *nand, const nand_pos *pos) {
  return pos->lun << nand->rowconv.lun_addr_shift | pos->eraseblock << nand->rowconv.eraseblock_addr_shift | pos->page;
}

int nanddev_pos_cmp(const nand_pos *a, const nand_pos *b) {
  // From the most significant member down. The plane is left out because it follows from the
  // block.
  constexpr u32 nand_pos::*kOrder[] = {&nand_pos::target, &nand_pos::lun, &nand_pos::eraseblock, &nand_pos::page};
  for (auto member : kOrder)
    if (a->*member != b->*member) return a->*member < b->*member ? -1 : 1;
  return 0;
}

void nanddev_pos_next_eraseblock(const nand_device *nand, nand_pos *pos) {
  pos->page = 0;
  if (++pos->eraseblock == nand->memorg.eraseblocks_per_lun) {
    pos->eraseblock = 0;
    if (++pos->lun == nand->memorg.luns_per_target) {
      pos->lun = 0;
      // The target isn't limited here. After the last block, the position lies past the device and
      // compares greater than all positions in it, which ends the loop in nanddev_mtd_erase().
      pos->target++;
    }
  }
  pos->plane = pos->eraseblock % nand->memorg.planes_per_lun;
}

void nanddev_pos_next_page(const nand_device *nand, nand_pos *pos) {
  if (pos->page + 1 < nand->memorg.pages_per_eraseblock) pos->page++;
  else nanddev_pos_next_eraseblock(nand, pos);
}

void nanddev_io_iter_init(nand_device *nand, u64 offs, const mtd_oob_ops *ops, nand_io_iter *iter) {
  nand_page_io_req &req = iter->req;
  req.mode = int(ops->mode);
  req.dataoffs = nanddev_offs_to_pos(nand, offs, &req.pos);
  req.ooboffs = ops->ooboffs;
  req.databuf = ops->datbuf;
  req.oobbuf = ops->oobbuf;
  // In this mode, only the OOB bytes that are free for the user count.
  iter->oobbytes_per_page = ops->mode == MTD_OPS_AUTO_OOB ? nand->mtd->oobavail : nand->mtd->oobsize;
  iter->dataleft = u32(ops->len);
  iter->oobleft = u32(ops->ooblen);
  // The first request ends at the page boundary. With 2048-byte pages, 3000 bytes from offset 564
  // are split into 1484 and 1516.
  req.datalen = std::min(nand->memorg.pagesize - req.dataoffs, iter->dataleft);
  req.ooblen = std::min(iter->oobbytes_per_page - req.ooboffs, iter->oobleft);
}

// Call this after the current page has been transferred, since it moves on by the lengths of that
// request.
void nanddev_io_iter_next_page(nand_device *nand, nand_io_iter *iter) {
  nand_page_io_req &req = iter->req;
  nanddev_pos_next_page(nand, &req.pos);
  iter->dataleft -= req.datalen;
  iter->oobleft -= req.ooblen;
  req.databuf += req.datalen;
  req.oobbuf += req.ooblen;
  // Only the first page can start in the middle.
  req.dataoffs = req.ooboffs = 0;
  req.datalen = std::min(nand->memorg.pagesize, iter->dataleft);
  req.ooblen = std::min(iter->oobbytes_per_page, iter->oobleft);
}

// Data and OOB bytes can run out at different pages. The one that ends first continues with length
// 0 until the other is done.
bool nanddev_io_iter_end(const nand_io_iter *iter) { return !iter->dataleft && !iter->oobleft; }

}  // namespace tarn
