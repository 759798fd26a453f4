// Disks of the board as USB disks of the host at the other end of the cable.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

constexpr uint FSG_MAX_LUNS = 8;
constexpr uint SECTOR_SIZE = 512;

// One logical unit: a disk, or a partition of one. The functions return the number of sectors done.
struct ums {
  ulong (*read_sector)(ums *unit, lbaint_t start, lbaint_t count, void *buf);
  ulong (*write_sector)(ums *unit, lbaint_t start, lbaint_t count, const void *buf);
  lbaint_t start_sector;
  u32 num_sectors;
  char name[16];
  blk_desc *block_dev;
  bool written;
};

// Exports the disks of a comma-separated list of "dev[:part]" until the user or the host ends it. 0, or a negative
// error when it could not begin.
[[nodiscard]] int export_disks(int controller, const char *devtype, const char *devices);

// The function's engine, for units that stay where they are as long as the gadget exists.
void fsg_init(ums *ums_devs, uint count, int controller_idx);
// One step. 0 to go on; -EPIPE: Ctrl-C; -EIO: no cable; -EINVAL: the host doesn't speak the protocol.
[[nodiscard]] int fsg_main_thread();

}  // namespace tarn
