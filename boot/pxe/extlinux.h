// What the boot methods with a menu share.
#pragma once

#include "boot/pxe/pxe_utils.h"
#include "boot/standard/bootflow.h"

namespace tarn {

constexpr char EXTLINUX_FNAME[] = "extlinux/extlinux.conf";

// Boots from the configuration in the bootflow's buffer, whose own path is `bootfile`. The method reads the files that
// it names. A result means that nothing of it could be started.
[[nodiscard]] int extlinux_process(bootflow *bflow, const char *bootfile, bool allow_abs_path);

}  // namespace tarn
