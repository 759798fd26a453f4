#include "cmd/flash/mtd_argument.h"

#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

const mtd_info *find_partition(const char *name, int devtype, const mtd_info *master) {
  u8 type = devtype == MTD_DEV_TYPE_NOR ? MTD_NORFLASH : MTD_NANDFLASH;
  for (const mtd_info &mtd : mtd_devices())
    if (mtd.parent == master && mtd.type == type && !strcmp(mtd.name, name)) return &mtd;
  return nullptr;
}

}  // namespace

int mtd_arg_off(const char *arg, int *idx, u64 *off, u64 *size, u64 *maxsize, int devtype, u64 chipsize,
                const mtd_info *master) {
  if (parse_ulong(arg, 16, off)) {
    if (*off >= chipsize) {
      puts("Offset exceeds device limit\n");
      return -1;
    }
    *size = *maxsize = chipsize - *off;
    return 0;
  }
  mtd_probe_devices();
  const mtd_info *part = find_partition(arg, devtype, master);
  if (!part) {
    printf("'%s' is neither a number nor a partition\n", arg);
    return -1;
  }
  *off = part->offset;
  *size = *maxsize = part->size;
  *idx = int(trailing_strtol(master->name));  // "nand0", "nor1"
  return 0;
}

int mtd_arg_off_size(int argc, char *const argv[], int *idx, u64 *off, u64 *size, u64 *maxsize, int devtype,
                     u64 chipsize, const mtd_info *master) {
  *off = 0;
  *size = *maxsize = chipsize;
  if (argc && mtd_arg_off(argv[0], idx, off, size, maxsize, devtype, chipsize, master)) return -1;
  if (argc > 1) {
    if (!parse_number(argv[1], size)) return -1;
    if (*size > *maxsize) {
      puts("Size exceeds partition or device limit\n");
      return -1;
    }
    if (!*size) return -1;
  }
  printf("device %d ", *idx);
  if (*size == chipsize) puts("whole chip\n");
  else printf("offset 0x%llx, size 0x%llx\n", *off, *size);
  return 0;
}

}  // namespace tarn
