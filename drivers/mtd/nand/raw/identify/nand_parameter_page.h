// Chips that describe themselves, by the rules of ONFI or of JEDEC.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

// True when the chip has told its geometry.
[[nodiscard]] bool nand_flash_detect_onfi(nand_chip *chip);
[[nodiscard]] bool nand_flash_detect_jedec(nand_chip *chip);

// Makes text from outside printable, without blanks at its end.
void sanitize_string(char *s, size_t len);

}  // namespace tarn
