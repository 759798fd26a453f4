// The caller's bytes of the spare area: all of it by place, or only those that the layout leaves free.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

// How many bytes one page gives or takes.
inline u32 spare_per_page(const mtd_info *mtd, const mtd_oob_ops *ops) {
  u32 size = ops->mode == MTD_OPS_AUTO_OOB ? mtd->oobavail : mtd->oobsize;
  return ops->ooboffs < size ? size - ops->ooboffs : 0;
}

// Both return the place behind the caller's bytes.
u8 *nand_transfer_oob(nand_chip *chip, u8 *oob, const mtd_oob_ops *ops, size_t len);
u8 *nand_fill_oob(mtd_info *mtd, u8 *oob, size_t len, const mtd_oob_ops *ops);

}  // namespace tarn
