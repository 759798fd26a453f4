// Identifies chips by their parameter page, in the format of ONFI or JEDEC.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

// These return true if they have found the chip's geometry.
[[nodiscard]] bool nand_flash_detect_onfi(nand_chip *chip);
[[nodiscard]] bool nand_flash_detect_jedec(nand_chip *chip);

// Makes an untrusted string printable, and removes trailing blanks.
void sanitize_string(char *s, size_t len);

}  // namespace tarn
