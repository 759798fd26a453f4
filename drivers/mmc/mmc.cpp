// SD cards and eMMC. No controller is driven yet, so no card is found.
#include "drivers/mmc/mmc.h"

#include "lib/text/format.h"

namespace tarn {

int mmc_initialize(bd_info *bis) {
  printf("\n");
  return 0;
}

mmc *find_mmc_device(int dev_num) {
  printf("MMC Device %d not found\n", dev_num);
  return nullptr;
}

blk_desc *mmc_get_blk_desc(mmc *mmc) { return nullptr; }

}  // namespace tarn
