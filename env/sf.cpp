// The environment on serial NOR flash.
#include "drivers/mtd/spi_flash.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int env_sf_load() {
  // No flash is driven yet: this always fails.
  udevice *flash;
  int error = spi_flash_probe_bus_cs(0, 0, &flash);
  if (error) env_set_default("spi_flash_probe_bus_cs() failed", 0);
  return error;
}

int env_sf_init() { return -ENOENT; }

}  // namespace

ENV_DRIVER(sf) = {.name = "SPIFlash", .location = ENVL_SPI_FLASH, .load = env_sf_load, .init = env_sf_init};

}  // namespace tarn
