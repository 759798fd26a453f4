// Partitions of flash memories: described by the environment or the device tree, each a device of its own.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

constexpr u64 MTDPART_SIZE_FULL = 0, MTDPART_SIZE_REST = ~0ull;
constexpr u64 MTDPART_OFS_APPEND = ~0ull, MTDPART_OFS_NXTBLK = ~0ull - 1, MTDPART_OFS_RETAIN = ~0ull - 2;

struct mtd_partition {
  char *name;  // owned
  u64 size, offset;
  u32 mask_flags;  // flags of the master that are not inherited
  nand_ecclayout *ecclayout;
};

// Probes every flash memory and brings the partitions up to date. Everybody who looks for a device calls this first; it
// costs little when nothing has changed.
int mtd_probe_devices();

[[nodiscard]] int mtd_parse_partition(const char **text, mtd_partition *part);
[[nodiscard]] int mtd_parse_partitions(mtd_info *master, const char **text, mtd_partition **parts, int *nparts);
void mtd_free_parsed_partitions(mtd_partition *parts, int nparts);

[[nodiscard]] int add_mtd_partitions(mtd_info *master, const mtd_partition *parts, int n);
[[nodiscard]] int add_mtd_partitions_of(mtd_info *master);
[[nodiscard]] int del_mtd_partitions(mtd_info *master);
bool mtd_partitions_used(const mtd_info *master);
bool mtd_is_used(const mtd_info *master);  // itself or a partition of it

// They count from 1, as the environment or the device tree lists them. Null: there is none of that number.
const mtd_info *mtd_partition_by_number(const mtd_info *master, ulong number);

u64 mtd_get_device_size(const mtd_info *mtd);  // of the master
// The device that the environment calls by another name.
[[nodiscard]] int mtd_search_alternate_name(const char *mtdname, char *altname, uint max_len);

}  // namespace tarn
