// The environment on memory-mapped NOR flash. No flash is driven yet, so the default environment is used.
#include "common/global_data.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int env_flash_load() {
  env_set_default("bad CRC", 0);
  return -EIO;
}

int env_flash_init() {
  gd->env_valid = ENV_INVALID;
  return 0;
}

}  // namespace

ENV_DRIVER(flash) = {.name = "Flash", .location = ENVL_FLASH, .load = env_flash_load, .init = env_flash_init};

}  // namespace tarn
