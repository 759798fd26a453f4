// The board's raw NAND flash: there is at most one, the MTD device "nand0".
#pragma once

#include "lib/types.h"

namespace tarn {

struct mtd_info;

void nand_init();   // only the first call does something
ulong nand_size();  // all devices together, in KiB

// Finds the controller, which identifies its chip and registers it.
void board_nand_init();

[[nodiscard]] int nand_register(int devnum, mtd_info *mtd);
mtd_info *get_nand_dev_by_index(int dev);  // null when there is none

extern int nand_curr_device;  // the device that the "nand" command uses; -1: none

}  // namespace tarn
