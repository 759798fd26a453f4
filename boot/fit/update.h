// Firmware updates that come as a FIT image: every sub-image is one piece of firmware.
#pragma once

#include "lib/types.h"

namespace tarn {

// Writes a package to firmware-download entities, or to memory-mapped flash when interface and device are null. With
// address 0 it is fetched over the network first. Returns 1 or a negative error if something was not written.
[[nodiscard]] int update_tftp(ulong addr, const char *interface, const char *devstring);
// Writes a package in memory to the entities in "dfu_alt_info".
[[nodiscard]] int fit_update(const void *fit);

}  // namespace tarn
