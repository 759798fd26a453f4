// The longer sub-commands of "mmc", each in a file of its own.
#pragma once

#include <span>

#include "drivers/mmc/mmc.h"

namespace tarn {

void print_mmcinfo(mmc *card);
int do_mmc_hwpartition(mmc *card, std::span<char *const> arguments);

}  // namespace tarn
