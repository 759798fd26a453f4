// SD cards and eMMC. No controller is driven yet, so no card is found.
#include "drivers/mmc/mmc.h"

#include "lib/error_codes.h"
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
mmc *mmc_get_mmc_dev(const udevice *dev) { return nullptr; }
mmc *init_mmc_device(int dev, bool force_init) { return find_mmc_device(dev); }
int get_mmc_num() { return 0; }
int mmc_init(mmc *card) { return -ENODEV; }
int mmc_switch_part(mmc *card, uint part_num) { return -ENODEV; }
int mmc_getwp(mmc *card) { return -ENOSYS; }

}  // namespace tarn
