// Partitions of flash memories, as described by the environment or the device tree. Each has an `mtd_info` of its own.
#pragma once

#include "drivers/mtd/mtd.h"

namespace tarn {

// Special sizes and offsets of partitions. FULL and REST: up to the end of the memory. APPEND: directly after the
// previous partition. NXTBLK: at the next block boundary. RETAIN: like APPEND, but `size` is the space to leave free at
// the end of the memory.
constexpr u64 MTDPART_SIZE_FULL = 0, MTDPART_SIZE_REST = ~0ull;
constexpr u64 MTDPART_OFS_APPEND = ~0ull, MTDPART_OFS_NXTBLK = ~0ull - 1, MTDPART_OFS_RETAIN = ~0ull - 2;

struct mtd_partition {
  char *name;  // from the heap if parsed from "mtdparts"
  u64 size, offset;
  u32 mask_flags;  // flags of the master that are not inherited
  nand_ecclayout *ecclayout;
};

// Probes all flash memories and updates the partitions. Call this before you look for a device; it's fast if nothing
// has changed.
int mtd_probe_devices();

[[nodiscard]] int mtd_parse_partition(const char **text, mtd_partition *part);
[[nodiscard]] int mtd_parse_partitions(mtd_info *master, const char **text, mtd_partition **parts, int *nparts);
void mtd_free_parsed_partitions(mtd_partition *parts, int nparts);

[[nodiscard]] int add_mtd_partitions(mtd_info *master, const mtd_partition *parts, int n);
[[nodiscard]] int add_mtd_partitions_of(mtd_info *master);
[[nodiscard]] int del_mtd_partitions(mtd_info *master);
bool mtd_partitions_used(const mtd_info *master);
bool mtd_is_used(const mtd_info *master);  // or one of its partitions

// Partitions are numbered from 1, in the order of the environment or the device tree. Returns null if there is none
// with this number.
const mtd_info *mtd_partition_by_number(const mtd_info *master, ulong number);

u64 mtd_get_device_size(const mtd_info *mtd);  // for a partition, the size of its master
// Looks up `mtdname` among the ids in "mtdids", and writes the name of the device that has this id to `altname`.
[[nodiscard]] int mtd_search_alternate_name(const char *mtdname, char *altname, uint max_len);

}  // namespace tarn
