// SPI buses. No controller is driven yet.
#include "drivers/spi/spi.h"
#include "lib/error_codes.h"

namespace tarn {

int spi_claim_bus(spi_slave *slave) { return -ENODEV; }
void spi_release_bus(spi_slave *slave) {}
int spi_xfer(spi_slave *slave, uint bitlen, const void *dout, void *din, ulong flags) { return -ENODEV; }

}  // namespace tarn
