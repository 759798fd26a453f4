// The tables of known chips and makers, and the functions for what makers do differently.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

extern const nand_flash_dev nand_flash_ids[];     // ends at the first entry without a name
extern const nand_manufacturer nand_manuf_ids[];  // ends at id 0

extern const nand_manufacturer_ops toshiba_nand_manuf_ops, samsung_nand_manuf_ops, hynix_nand_manuf_ops,
    micron_nand_manuf_ops, amd_nand_manuf_ops, macronix_nand_manuf_ops;

// Decodes the geometry from the third and fourth bytes of the ID, in the format of most makers.
void nand_decode_ext_id(nand_chip *chip);

}  // namespace tarn
