// Transfers with devices on a SPI bus.
#pragma once

#include "lib/types.h"

namespace tarn {

struct spi_slave;

constexpr ulong SPI_XFER_BEGIN = 1;  // select the device before the transfer
constexpr ulong SPI_XFER_END = 2;    // and release it afterwards

int spi_claim_bus(spi_slave *slave);
void spi_release_bus(spi_slave *slave);
int spi_xfer(spi_slave *slave, uint bitlen, const void *dout, void *din, ulong flags);

}  // namespace tarn
