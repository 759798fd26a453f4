// The environment on an SD card or eMMC. No card is driven yet, so the default environment is used.
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int env_mmc_load() {
  env_set_default("No MMC card found", 0);
  return -EIO;
}

}  // namespace

ENV_DRIVER(mmc) = {.name = "MMC", .location = ENVL_MMC, .load = env_mmc_load};

}  // namespace tarn
