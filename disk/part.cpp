// Partition tables. None is understood yet.
#include "disk/part.h"

#include "lib/error_codes.h"

namespace tarn {

int part_get_info(blk_desc *desc, int part, disk_partition *info) { return -EPROTONOSUPPORT; }
int part_get_bootable(blk_desc *desc) { return 0; }

}  // namespace tarn
