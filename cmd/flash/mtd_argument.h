// How commands name a part of a flash memory: an offset or a partition's name, and a size.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

enum mtd_device_kind : int { MTD_DEV_TYPE_NOR = 1, MTD_DEV_TYPE_NAND = 2, MTD_DEV_TYPE_ONENAND = 4 };

// Parses an offset, or the name of one of `master`'s partitions; other memories may have partitions of that name, too.
// For a partition, `idx` becomes the number in the master's own name. Returns 0, or -1 after printing a message.
[[nodiscard]] int mtd_arg_off(const char *arg, int *idx, u64 *off, u64 *size, u64 *maxsize, int devtype, u64 chipsize,
                              const mtd_info *master);
// The same with an optional size; prints the range. Returns 0 or -1.
[[nodiscard]] int mtd_arg_off_size(int argc, char *const argv[], int *idx, u64 *off, u64 *size, u64 *maxsize,
                                   int devtype, u64 chipsize, const mtd_info *master);

}  // namespace tarn
