// The tables of known chips and makers, and what each maker does in his own way.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

extern const nand_flash_dev nand_flash_ids[];     // up to the first without name
extern const nand_manufacturer nand_manuf_ids[];  // up to id 0

extern const nand_manufacturer_ops toshiba_nand_manuf_ops, samsung_nand_manuf_ops, hynix_nand_manuf_ops,
    micron_nand_manuf_ops, amd_nand_manuf_ops, macronix_nand_manuf_ops;

// The longer ID as most makers write it.
void nand_decode_ext_id(nand_chip *chip);

}  // namespace tarn
