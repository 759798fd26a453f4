// What the boot methods with a menu share.
#pragma once

#include "boot/pxe/pxe_utils.h"
#include "boot/standard/bootflow.h"

namespace tarn {

constexpr char EXTLINUX_FNAME[] = "extlinux/extlinux.conf";

// Boots from the configuration in the bootflow's buffer. The boot method reads the files that the configuration names,
// relative to the folder of `bootfile`. Returns only if nothing could be started.
[[nodiscard]] int extlinux_process(bootflow *bflow, const char *bootfile, bool allow_abs_path);

}  // namespace tarn
