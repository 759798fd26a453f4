// Devices that an operating system can be started from. Each medium's driver binds one beside its block device.
#pragma once

#include "drivers/core/uclass.h"
#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"

namespace tarn {

struct driver;
struct udevice;

// The order in which boot devices are searched: fast ones that are built in first.
enum bootdev_prio_t : int {
  BOOTDEVP_0_NONE,
  BOOTDEVP_1_PRE_SCAN,
  BOOTDEVP_2_INTERNAL_FAST,
  BOOTDEVP_3_INTERNAL_SLOW,
  BOOTDEVP_4_SCAN_FAST,
  BOOTDEVP_5_SCAN_SLOW,
  BOOTDEVP_6_NET_BASE,
  BOOTDEVP_7_NET_FALLBACK,
  BOOTDEVP_COUNT,
};

// The class's platform data of a boot device.
struct bootdev_uc_plat {
  list_head bootflow_head;
  bootdev_prio_t prio;
};

// Finds the media of a class when its turn comes.
struct bootdev_hunter {
  bootdev_prio_t prio;
  uclass_id uclass;
  const driver *drv;
  int (*hunt)(const bootdev_hunter *info, bool show);  // null: they are found without help
};
LINKER_LIST(bootdev_hunter, bootdev_hunter)
#define BOOTDEV_HUNTER(entry) LINKER_LIST_ENTRY(::tarn::bootdev_hunter, bootdev_hunter, entry)

// Binds the boot device of a block device, beside it, unless there is one.
int bootdev_setup_for_sibling_blk(udevice *blk, const char *drv_name);

}  // namespace tarn
