// Boot devices: each represents a medium that may hold a system, such as a card or a network interface. One is bound
// when the medium's driver sends EVT_MEDIUM_BOUND, as a sibling of the block device or a child of the port; hunters
// start hardware when the scan gets to it.
#pragma once

#include "drivers/core/uclass.h"
#include "lib/containers/linker_list.h"

namespace tarn {

struct blk_desc;
struct bootflow;
struct bootflow_iter;
struct driver;
struct udevice;

// The order in which devices are tried without "boot_targets".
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

// Data that the class keeps for each boot device; the driver sets the priority when the device is bound.
struct bootdev_uc_plat {
  bootdev_prio_t prio;
};

// Without `get_bootflow`, the partitions of the boot device's sibling block device are searched.
struct bootdev_ops {
  int (*get_bootflow)(udevice *dev, bootflow_iter *iter, bootflow *bflow);
};

struct bootdev_hunter {
  bootdev_prio_t prio;
  tarn::uclass_id uclass;  // of the media that it finds
  const driver *drv;
  int (*hunt)(const bootdev_hunter *hunter);  // makes these media available; null if they always are
};
LINKER_LIST(bootdev_hunter, bootdev_hunter)
#define BOOTDEV_HUNTER(entry) LINKER_LIST_ENTRY(::tarn::bootdev_hunter, bootdev_hunter, entry)

// Bind a boot device. The last two do nothing if the medium has one already.
[[nodiscard]] int bootdev_bind(udevice *parent, const char *drv_name, const char *name, udevice **devp);
[[nodiscard]] int bootdev_setup_for_dev(udevice *parent, const char *drv_name);
[[nodiscard]] int bootdev_setup_for_sibling_blk(udevice *blk, const char *drv_name);

[[nodiscard]] int bootdev_get_sibling_blk(udevice *dev, udevice **blkp);
[[nodiscard]] int bootdev_find_in_blk(udevice *dev, udevice *blk, bootflow_iter *iter, bootflow *bflow);
[[nodiscard]] int bootdev_get_bootflow(udevice *dev, bootflow_iter *iter, bootflow *bflow);

// Labels name devices as "boot_targets" does: "mmc1", "usb", "pxe".
[[nodiscard]] int bootdev_find_by_label(const char *label, udevice **devp, int *method_flagsp);
[[nodiscard]] int bootdev_hunt_and_find_by_label(const char *label, udevice **devp, int *method_flagsp);
[[nodiscard]] int bootdev_hunt(const char *spec);  // null: all hunters
[[nodiscard]] int bootdev_hunt_prio(bootdev_prio_t prio);

// Steps of a scan: to the next device, or back to the current one, null if it has been removed.
udevice *bootdev_current(const bootflow_iter *iter);
[[nodiscard]] int bootdev_next_prio(bootflow_iter *iter, udevice **devp);
[[nodiscard]] int bootdev_next_label(bootflow_iter *iter, udevice **devp, int *method_flagsp);
[[nodiscard]] int bootdev_setup_iter(bootflow_iter *iter, udevice **devp, int *method_flagsp);

}  // namespace tarn
