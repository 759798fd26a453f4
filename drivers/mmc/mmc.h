// SD cards and eMMC.
#pragma once

#include "lib/types.h"

namespace tarn {

struct bd_info;
struct blk_desc;

struct mmc {
  uint read_bl_len, write_bl_len;  // bytes
  uint erase_grp_size;             // blocks
  u64 capacity;                    // bytes
};

int mmc_initialize(bd_info *bis);
mmc *find_mmc_device(int dev_num);
blk_desc *mmc_get_blk_desc(mmc *mmc);

}  // namespace tarn
