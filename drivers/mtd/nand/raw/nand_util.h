// Work on longer stretches of flash with bad blocks among them.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

struct nand_erase_options_t {
  loff_t length, offset;
  int quiet;
  int jffs2;   // leave JFFS2's mark of an erased block
  int scrub;   // erase bad blocks too, which forgets the marks of their maker
  int spread;  // bad blocks don't count
  loff_t lim;  // from `offset`; 0: none
};

[[nodiscard]] int nand_erase_opts(mtd_info *mtd, const nand_erase_options_t *opts);

enum : int {
  NAND_WR_FLAG_BLOCKWISE = 1 << 0,
  NAND_WR_FLAG_VERIFY = 1 << 1,
};

// `length` becomes what was transferred; `actual`, which may be null, the stretch of flash that it takes with the bad
// blocks. `lim` is the longest such stretch.
[[nodiscard]] int nand_read_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim,
                                     u8 *buffer);
[[nodiscard]] int nand_write_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim,
                                      const u8 *buffer, int flags);

[[nodiscard]] int nand_verify(mtd_info *mtd, loff_t ofs, size_t len, const u8 *buf);
[[nodiscard]] int nand_verify_page_oob(mtd_info *mtd, const mtd_oob_ops *ops, loff_t ofs);

}  // namespace tarn
