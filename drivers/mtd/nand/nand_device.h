// NAND chips on any bus: their geometry, positions in them, splitting of requests into pages, and the bad blocks that
// were found since the start. The chip's driver supplies the three operations that need the bus.
#pragma once

#include "drivers/mtd/mtd.h"
#include "lib/types.h"

namespace tarn {

struct nand_memory_organization {
  u32 bits_per_cell;
  u32 pagesize, oobsize;  // bytes
  u32 pages_per_eraseblock;
  u32 eraseblocks_per_lun, planes_per_lun;
  u32 luns_per_target;
  u32 ntargets;  // dies that are selected one at a time
};

// The ECC that the chip needs: `strength` correctable bits in each `step_size` bytes.
struct nand_ecc_req {
  u32 strength, step_size;
};

// The positions of LUN and block in a row address, which doesn't contain the target.
struct nand_row_converter {
  u32 lun_addr_shift, eraseblock_addr_shift;
};

enum nand_bbt_block_status : u8 {
  NAND_BBT_BLOCK_STATUS_UNKNOWN,
  NAND_BBT_BLOCK_GOOD,
  NAND_BBT_BLOCK_WORN,
  NAND_BBT_BLOCK_RESERVED,
  NAND_BBT_BLOCK_FACTORY_BAD,
  NAND_BBT_BLOCK_NUM_STATUS,
};

// Three bits for each block, without gaps.
struct nand_bbt {
  u64 *cache;
};

struct nand_pos {
  u32 target, lun, plane, eraseblock, page;
};

struct nand_device;

struct nand_ops {
  int (*erase)(nand_device *nand, const nand_pos *pos);
  int (*markbad)(nand_device *nand, const nand_pos *pos);
  int (*isbad)(nand_device *nand, const nand_pos *pos);  // a negative error if the marker can't be read
};

struct nand_device {
  mtd_info *mtd;
  nand_memory_organization memorg;
  nand_ecc_req eccreq;
  nand_row_converter rowconv;
  nand_bbt bbt;
  const nand_ops *ops;
};

// `nand->mtd` and `nand->memorg` must already be set.
[[nodiscard]] int nanddev_init(nand_device *nand, const nand_ops *ops, void *owner);
void nanddev_cleanup(nand_device *nand);

int nanddev_isbad(nand_device *nand, const nand_pos *pos);  // 1, 0, or a negative error
[[nodiscard]] int nanddev_markbad(nand_device *nand, const nand_pos *pos);
bool nanddev_isreserved(nand_device *nand, const nand_pos *pos);
// Also erases bad blocks and their markers. To keep these, call nanddev_isbad() first.
[[nodiscard]] int nanddev_mtd_erase(mtd_info *mtd, erase_info *einfo);

inline nand_device *mtd_to_nanddev(mtd_info *mtd) { return static_cast<nand_device *>(mtd->priv); }
inline u32 nanddev_neraseblocks(const nand_device *nand) {
  return nand->memorg.ntargets * nand->memorg.luns_per_target * nand->memorg.eraseblocks_per_lun;
}
inline u64 nanddev_eraseblock_size(const nand_device *nand) {
  return u64(nand->memorg.pages_per_eraseblock) * nand->memorg.pagesize;
}
inline u64 nanddev_size(const nand_device *nand) { return nanddev_neraseblocks(nand) * nanddev_eraseblock_size(nand); }

// Returns the offset in the page.
u32 nanddev_offs_to_pos(const nand_device *nand, u64 offs, nand_pos *pos);
u64 nanddev_pos_to_offs(const nand_device *nand, const nand_pos *pos);
u32 nanddev_pos_to_row(const nand_device *nand, const nand_pos *pos);
int nanddev_pos_cmp(const nand_pos *a, const nand_pos *b);  // -1, 0 or 1
void nanddev_pos_next_eraseblock(const nand_device *nand, nand_pos *pos);
void nanddev_pos_next_page(const nand_device *nand, nand_pos *pos);

// The states of the blocks. Entries are numbered across all dies.
[[nodiscard]] int nanddev_bbt_init(nand_device *nand);
void nanddev_bbt_cleanup(nand_device *nand);
[[nodiscard]] int nanddev_bbt_update(nand_device *nand);  // does nothing: the table isn't stored on the chip
int nanddev_bbt_get_block_status(const nand_device *nand, u32 entry);
int nanddev_bbt_set_block_status(nand_device *nand, u32 entry, nand_bbt_block_status status);
u32 nanddev_bbt_pos_to_entry(const nand_device *nand, const nand_pos *pos);

// The part of a request that concerns one page. With MTD_OPS_AUTO_OOB, `ooboffs` and `ooblen` count only free
// out-of-band bytes.
struct nand_page_io_req {
  nand_pos pos;
  u32 dataoffs, datalen;
  u8 *databuf;
  u32 ooboffs, ooblen;
  u8 *oobbuf;
  int mode;
};

// for (nanddev_io_iter_init(...); !nanddev_io_iter_end(...); nanddev_io_iter_next_page(...)) ... iter.req ...
struct nand_io_iter {
  nand_page_io_req req;
  u32 oobbytes_per_page;
  u32 dataleft, oobleft;
};
void nanddev_io_iter_init(nand_device *nand, u64 offs, const mtd_oob_ops *ops, nand_io_iter *iter);
void nanddev_io_iter_next_page(nand_device *nand, nand_io_iter *iter);
bool nanddev_io_iter_end(const nand_io_iter *iter);

}  // namespace tarn
