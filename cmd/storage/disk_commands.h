// What the commands of interfaces with disks ("usb", "usbboot") have in common.
#pragma once

#include "drivers/core/uclass.h"

namespace tarn {

// The sub-commands "info", "device", "part", "read" and "write"; the first word is the command's own.
[[nodiscard]] int blk_common_cmd(int argc, char *const argv[], uclass_id id, int *cur_devnump);

// Loads an image that lies raw in a partition, and boots it when the user wants that: [address] [device].
[[nodiscard]] int common_diskboot(const char *intf, int argc, char *const argv[]);

}  // namespace tarn
