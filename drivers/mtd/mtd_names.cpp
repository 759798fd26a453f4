// Finds flash memories and partitions by name, even if several memories have a partition of that name.
#include <cstring>
#include <string_view>

#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"
#include "drivers/soc/soc.h"

namespace tarn {
namespace {

bool matches_path(const mtd_info *mtd, const char *name) {
  if (mtd_is_partition(mtd) || *name != '/' || !mtd->dev) return false;
  ofnode node = ofnode_path(name);
  return ofnode_valid(node) && dev_ofnode(mtd->dev) == node;
}

bool is_called(const mtd_info *mtd, const char *name) {
  return matches_path(mtd, name) || (mtd->name && !strcmp(name, mtd->name)) ||
         (mtd_is_partition(mtd) && mtd->dev && !strcmp(name, mtd->dev->name));
}

// Chooses between two devices of the same name. Whole memories are preferred, because only partitions can be renamed.
// Next are partitions on the memory that the board has started from: other memories may have partitions with the same
// names, for another loader and system.
bool is_meant_rather(const mtd_info *mtd, const mtd_info *other) {
  if (mtd_is_partition(mtd) != mtd_is_partition(other)) return mtd_is_partition(other);
  return mtd_is_boot_memory(mtd) || !mtd_is_boot_memory(other);
}

}  // namespace

bool mtd_is_boot_memory(const mtd_info *mtd) {
  const std::string_view memory = mtd_place_of(mtd).flash->name;
  switch (get_boot_device()) {
    case BOOT_FLASH_NAND: return memory.starts_with("nand");
    case BOOT_FLASH_SPINAND: return memory.starts_with("spi-nand");
    case BOOT_FLASH_NOR: return memory == "nor1";
    case BOOT_FLASH_HYPERFLASH: return memory == "nor0";
    default: return false;
  }
}

mtd_info *get_mtd_device_nm(const char *name) {
  mtd_info *found = nullptr;
  for (mtd_info &mtd : mtd_devices()) {
    if (!is_called(&mtd, name)) continue;
    if (found) printf("\nWarning: MTD name \"%s\" is not unique!\n\n", name);
    if (!found || is_meant_rather(&mtd, found)) found = &mtd;
  }
  return get_mtd_device(found, -1);
}

}  // namespace tarn
