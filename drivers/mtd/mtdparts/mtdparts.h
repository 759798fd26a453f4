// The table of flash partitions for "mtdparts", "chpart" and the commands that accept "nand0,1" or a partition's name.
// It is made from the same variables as the partitions of drivers/mtd, and written back to the variables after changes.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

enum mtd_id_type : u8 {
  MTD_DEV_ID_NOR = 1,
  MTD_DEV_ID_NAND = 2,
  MTD_DEV_ID_ONENAND = 4,
  MTD_DEV_ID_SPI_NAND = 8,
};

// One entry of "mtdids": the device, and its id in "mtdparts".
struct mtdids {
  list_head link;
  u8 type;  // an mtd_id_type
  u8 num;
  u64 size;
  char mtd_id[];
};

struct mtd_device {
  list_head link;
  mtdids *id;
  u16 num_parts;
  list_head parts;  // sorted by offset
};

constexpr u32 MTD_WRITEABLE_CMD = 1;  // set in `mask_flags` if the partition is read-only

struct part_info {
  list_head link;
  u8 auto_name;  // made from size and offset, since "mtdparts" has no name
  u64 size, offset;
  u32 mask_flags;
  u32 sector_size;
  mtd_device *dev;
  char name[];
};

// mtdparts_init() updates the table from the variables; call it before you use the table. These functions return 0, or
// 1 on failure.
[[nodiscard]] int mtdparts_init();
[[nodiscard]] int mtd_id_parse(const char *id, const char **rest, u8 *type, u8 *num);
[[nodiscard]] int find_dev_and_part(const char *id, mtd_device **dev, u8 *part_num, part_info **part);
int mtd_devices_init();

const char *mtd_type_name(u8 type);

}  // namespace tarn
