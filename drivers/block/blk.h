// Block devices: one descriptor for every disk, card or hardware partition that holds blocks.
#pragma once

#include "drivers/core/uclass.h"
#include "lib/types.h"

namespace tarn {

constexpr u8 DEV_TYPE_UNKNOWN = 0xff;

struct blk_desc {
  tarn::uclass_id uclass_id;  // class of the medium, such as UCLASS_MMC
  int devnum;
  u8 part_type;
  u8 hwpart;
  u8 type;
  lbaint_t lba;
  ulong blksz;
  udevice *bdev;
};

blk_desc *blk_get_dev(const char *ifname, int devnum);
int blk_get_device_by_str(const char *ifname, const char *dev_str, blk_desc **desc);
int blk_get_from_parent(udevice *parent, udevice **devp);
int blk_find_device(uclass_id id, int devnum, udevice **devp);
int blk_select_hwpart_devnum(uclass_id id, int devnum, int hwpart);

// These return the number of blocks done.
ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t count, void *buffer);
ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t count, const void *buffer);
ulong blk_derase(blk_desc *desc, lbaint_t start, lbaint_t count);

}  // namespace tarn
