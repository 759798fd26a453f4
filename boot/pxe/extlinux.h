// What the boot methods with a menu share.
#pragma once

#include "boot/pxe/pxe_utils.h"
#include "boot/standard/bootflow.h"

namespace tarn {

constexpr char EXTLINUX_FNAME[] = "extlinux/extlinux.conf";

// Known to the callback that fetches the files of a menu.
struct extlinux_info {
  udevice *dev;
  bootflow *bflow;
};

// Boots from the configuration in the bootflow's buffer. A result means that nothing of it could be started.
[[nodiscard]] int extlinux_process(const bootflow *bflow, pxe_context *ctx);

}  // namespace tarn
