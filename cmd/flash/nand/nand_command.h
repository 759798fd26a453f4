// The parts of the "nand" command.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

// Returns the current device, or null if there is none.
mtd_info *current_nand();
// Changes the current device. Returns false if there is no such device.
[[nodiscard]] bool set_nand_device(int device);

// The handlers of sub-commands. They receive all words of the command, and return its result.
[[nodiscard]] int nand_erase_or_scrub(mtd_info *mtd, int argc, char *const argv[]);
[[nodiscard]] int nand_read_or_write(mtd_info *mtd, int argc, char *const argv[]);
[[nodiscard]] int nand_dump(mtd_info *mtd, int flag, int argc, char *const argv[]);
[[nodiscard]] int nand_biterr(mtd_info *mtd, int argc, char *const argv[]);

}  // namespace tarn
