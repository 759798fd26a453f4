// Erases, reads and writes ranges of flash that may contain bad blocks.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

struct nand_erase_options_t {
  loff_t length, offset;
  int quiet;
  int jffs2;   // write JFFS2's clean marker to erased blocks
  int scrub;   // also erase bad blocks, which removes their marks, even those of the chip's maker
  int spread;  // `length` doesn't include bad blocks
  loff_t lim;  // limit of the range, relative to `offset`; 0: none
};

[[nodiscard]] int nand_erase_opts(mtd_info *mtd, const nand_erase_options_t *opts);

enum : int {
  NAND_WR_FLAG_BLOCKWISE = 1 << 0,
  NAND_WR_FLAG_VERIFY = 1 << 1,
};

// These set `length` to the number of bytes transferred, and `actual`, which may be null, to the size of the flash
// range that they need, including bad blocks. `lim` is the maximum size of this range.
[[nodiscard]] int nand_read_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim,
                                     u8 *buffer);
[[nodiscard]] int nand_write_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim,
                                      const u8 *buffer, int flags);

[[nodiscard]] int nand_verify(mtd_info *mtd, loff_t ofs, size_t len, const u8 *buf);
[[nodiscard]] int nand_verify_page_oob(mtd_info *mtd, const mtd_oob_ops *ops, loff_t ofs);

}  // namespace tarn
