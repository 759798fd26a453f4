// How commands name a part of a flash memory: an offset or a partition's name, and a size.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

enum mtd_device_kind : int { MTD_DEV_TYPE_NOR = 1, MTD_DEV_TYPE_NAND = 2, MTD_DEV_TYPE_ONENAND = 4 };

// Partitions of other memories than `master` count only when it is null. `idx` changes with a partition: to 0 when that
// lies on the first raw NAND, to a number that no raw NAND has when it lies on another NAND. 0 or -1.
int mtd_arg_off(const char *arg, int *idx, u64 *off, u64 *size, u64 *maxsize, int devtype, u64 chipsize,
                const mtd_info *master = nullptr);
// The same with an optional size; prints what was chosen.
int mtd_arg_off_size(int argc, char *const argv[], int *idx, u64 *off, u64 *size, u64 *maxsize, int devtype,
                     u64 chipsize, const mtd_info *master = nullptr);

}  // namespace tarn
