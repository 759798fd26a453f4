// Shared by commands for disks ("usb", "usbboot").
#pragma once

#include "drivers/core/uclass.h"

namespace tarn {

// Runs the sub-commands "info", "device", "part", "read" and "write". argv[0] is the name of the command itself.
[[nodiscard]] int blk_common_cmd(int argc, char *const argv[], uclass_id id, int *cur_devnump);

// Loads an image from a partition without a file system, and boots it if "autostart" is enabled. The operands are
// [address] [device].
[[nodiscard]] int common_diskboot(const char *intf, int argc, char *const argv[]);

}  // namespace tarn
