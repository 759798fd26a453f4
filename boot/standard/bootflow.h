// Bootflows: bootable things, each found by one method in one place, and the scan that looks for them.
#pragma once

#include "boot/standard/bootdev.h"
#include "lib/types.h"

namespace tarn {

enum bootflow_state_t : int {
  BOOTFLOWST_BASE,
  BOOTFLOWST_MEDIA,
  BOOTFLOWST_PART,
  BOOTFLOWST_FS,
  BOOTFLOWST_FILE,
  BOOTFLOWST_READY,
};

// How far the search got, and what it found. bootflow_free() frees the strings and the buffer.
struct bootflow {
  udevice *dev;         // null for a global method; commands that a boot runs may remove it
  uclass_id interface;  // with `disk`, identifies the block device, which is looked up when needed
  int disk;
  int part;  // 0 is the whole device
  udevice *method;
  char *name;
  bootflow_state_t state;
  char *subdir;
  char *fname;
  char *buf;  // the boot file, followed by a zero byte
  int size;
  char *fdt_fname;
  int fdt_size;
  ulong fdt_addr;
};

// Limits a label to one network boot method.
enum bootflow_meth_flags_t : int {
  BOOTFLOW_METHF_DHCP_ONLY = 0x1,
  BOOTFLOW_METHF_PXE_ONLY = 0x2,
};

// The state of a scan: it tries all methods on a partition, then the next partition, then the next device. Anything
// that it has started may have removed devices, so the current one is stored as a label or number.
struct bootflow_iter {
  bool hunts;    // also starts hardware that may have media
  udevice *dev;  // valid for one step
  int part;
  udevice *method;
  int max_part;
  int first_bootable;  // partition; 0 when none is marked
  int err;             // of the last step
  char **labels;
  int cur_label;
  int num_methods, cur_method;
  int first_glob_method;
  bootdev_prio_t cur_prio;
  int cur_number;
  udevice **method_order;
  bool doing_global;
  int method_flags;
};

void bootflow_init(bootflow *bflow, udevice *dev, udevice *method);
void bootflow_free(bootflow *bflow);

void bootflow_iter_uninit(bootflow_iter *iter);
// 0 with a bootflow; -ENODEV at the end.
[[nodiscard]] int bootflow_scan_first(bootflow_iter *iter, bool hunts, bootflow *bflow);
[[nodiscard]] int bootflow_scan_next(bootflow_iter *iter, bootflow *bflow);

// These return only if the boot failed.
[[nodiscard]] int bootflow_boot(bootflow *bflow);
[[nodiscard]] int bootflow_run_boot(bootflow_iter *iter, bootflow *bflow);

// For the `check` of methods. Return 0 if the current device holds blocks or is a network interface, respectively.
[[nodiscard]] int bootflow_iter_check_blk(const bootflow_iter *iter);
[[nodiscard]] int bootflow_iter_check_net(const bootflow_iter *iter);

}  // namespace tarn
