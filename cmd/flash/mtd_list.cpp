// "mtd list": every flash memory with its geometry and its partitions.
#include "cmd/flash/mtd_list.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd_partitions.h"
#include "shell/command.h"

namespace tarn {
namespace {

const char *type_name(u8 type) {
  switch (type) {
    case MTD_RAM: return "RAM";
    case MTD_ROM: return "ROM";
    case MTD_NORFLASH: return "NOR flash";
    case MTD_NANDFLASH: return "NAND flash";
    case MTD_DATAFLASH: return "Data flash";
    case MTD_UBIVOLUME: return "UBI volume";
    case MTD_MLCNANDFLASH: return "MLC NAND flash";
    default: return "Unknown";
  }
}

void show_range(const mtd_info *mtd) {
  printf("  - 0x%012llx-0x%012llx : \"%s\"\n", mtd->offset, mtd->offset + mtd->size, mtd->name);
}

void show_partitions(const mtd_info *mtd, int level) {
  if (list_empty(&mtd->partitions)) return;
  for (const mtd_info &part : list_range<&mtd_info::node>(&mtd->partitions)) {
    for (int i = 0; i < level; i++) puts("\t");
    show_range(&part);
    show_partitions(&part, level + 1);
  }
}

void show_device(const udevice *dev) {
  char path[256];
  printf("  - device: %s\n", dev->name);
  if (dev->parent) printf("  - parent: %s\n", dev->parent->name);
  printf("  - driver: %s\n", dev->driver->name);
  bool has_path = !ofnode_get_path(dev_ofnode(dev), path, sizeof path);
  printf("  - path: %s\n", has_path ? path : "unavailable");
}

void show_memory(const mtd_info *mtd) {
  printf("* %s\n", mtd->name);
  if (mtd->dev) show_device(mtd->dev);
  printf("  - type: %s\n", type_name(mtd->type));
  printf("  - block size: 0x%x bytes\n", mtd->erasesize);
  printf("  - min I/O: 0x%x bytes\n", mtd->writesize);
  if (mtd->oobsize) {
    printf("  - OOB size: %u bytes\n", mtd->oobsize);
    printf("  - OOB available: %u bytes\n", mtd->oobavail);
  }
  if (mtd->ecc_strength) {
    printf("  - ECC strength: %u bits\n", mtd->ecc_strength);
    printf("  - ECC step size: %u bytes\n", mtd->ecc_step_size);
    printf("  - bitflip threshold: %u bits\n", mtd->bitflip_threshold);
  }
  show_range(mtd);
  show_partitions(mtd, 1);
}

}  // namespace

int do_mtd_list(const cmd_tbl *, int, int, char *const[]) {
  mtd_probe_devices();
  puts("List of MTD devices:\n");
  bool found = false;
  for (const mtd_info &mtd : mtd_devices()) {
    found = true;
    if (!mtd_is_partition(&mtd)) show_memory(&mtd);
  }
  if (!found) puts("No MTD device found\n");
  return found ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

}  // namespace tarn
