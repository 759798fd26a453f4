// Copies between the spare area of a page and the caller's buffer: all bytes as they are stored or, with
// MTD_OPS_AUTO_OOB, only those that the layout leaves free, one after the other.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

// How many spare bytes of each page the request can use.
inline u32 spare_per_page(const mtd_info *mtd, const mtd_oob_ops *ops) {
  u32 size = ops->mode == MTD_OPS_AUTO_OOB ? mtd->oobavail : mtd->oobsize;
  return ops->ooboffs < size ? size - ops->ooboffs : 0;
}

// These copy from and to `oob_poi`. They return the address after the last copied byte in the caller's buffer.
u8 *nand_transfer_oob(nand_chip *chip, u8 *oob, const mtd_oob_ops *ops, size_t len);
u8 *nand_fill_oob(mtd_info *mtd, u8 *oob, size_t len, const mtd_oob_ops *ops);

}  // namespace tarn
