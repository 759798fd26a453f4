#include "drivers/mtd/nand/raw/nand.h"

#include <utility>

#include "common/text/format.h"
#include "drivers/mtd/mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constinit mtd_info *nand_info[1] = {};
constinit char dev_name[8] = {};
constinit ulong total_nand_size = 0;  // KiB

}  // namespace

constinit int nand_curr_device = -1;

void nand_init() {
  static constinit bool initialized = false;
  if (!std::exchange(initialized, true)) board_nand_init();
}

ulong nand_size() { return total_nand_size; }

int nand_register(int devnum, mtd_info *mtd) {
  if (devnum) return -EINVAL;
  snprintf(dev_name, sizeof dev_name, "nand%d", devnum);
  mtd->name = dev_name;
  if (add_mtd_device(mtd)) return -ENOSPC;
  nand_info[devnum] = mtd;
  total_nand_size += mtd->size / KiB;
  if (nand_curr_device == -1) nand_curr_device = devnum;
  return 0;
}

mtd_info *get_nand_dev_by_index(int dev) { return !dev && nand_info[0] && nand_info[0]->name ? nand_info[0] : nullptr; }

}  // namespace tarn
