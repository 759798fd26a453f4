// USB mass storage: exports disks of the board to a host, which sees them as USB disks.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

constexpr uint FSG_MAX_LUNS = 8;
constexpr uint SECTOR_SIZE = 512;

// One logical unit: a disk, or a partition of one. The functions return the number of sectors transferred, or a
// negative error.
struct ums {
  ulong (*read_sector)(ums *unit, lbaint_t start, lbaint_t count, void *buf);
  ulong (*write_sector)(ums *unit, lbaint_t start, lbaint_t count, const void *buf);
  lbaint_t start_sector;
  u32 num_sectors;
  char name[16];
  blk_desc *block_dev;
  bool written;
};

// Exports the disks in a comma-separated list of "dev[:part]" until Ctrl-C or until the connection fails. Returns 0, or
// a negative error if it could not be started.
[[nodiscard]] int export_disks(int controller, const char *devtype, const char *devices);

// Sets the units that the mass-storage function exports. They must exist as long as the gadget does.
void fsg_init(ums *ums_devs, uint count, int controller_idx);
// Runs the next step of the function. Returns 0 to go on, -EPIPE after Ctrl-C, -EIO if there is no cable, or -EINVAL if
// the host violates the protocol.
[[nodiscard]] int fsg_main_thread();

}  // namespace tarn
