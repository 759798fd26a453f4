// Partitions of block devices.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

struct disk_partition {
  lbaint_t start, size;  // in blocks
  ulong blksz;
  char name[32];
  char type[32];
  int bootable;
  char uuid[37];
  char type_guid[37];
  u8 sys_ind;
};

// Partitions count from 1; 0 is the whole disk.
int part_get_info(blk_desc *desc, int part, disk_partition *info);
int part_get_bootable(blk_desc *desc);

}  // namespace tarn
