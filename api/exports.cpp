// The table of functions for standalone programs.
#include <cstring>

#include "api/application_interface.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/spi/spi.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {

int jumptable_init() {
  auto table = HeapPtr<jt_funcs>::zeroed();
  if (!table) return -ENOMEM;
  *table = {
      .get_version = [] { return XF_VERSION; },
      .getc = getchar,
      .tstc = tstc,
      .putc = putc,
      .puts = puts,
      .flush = flush,
      .printf = printf_unchecked,
      .install_hdlr = [](int, void (*)(void *), void *) {},  // interrupts are not supported
      .free_hdlr = [](int) {},
      .malloc = malloc,
      .free = free,
      .udelay = udelay,
      .get_timer = get_timer,
      .vprintf = vprintf,
      .do_reset = do_reset,
      .env_get = env_get,
      .env_set = env_set,
      .simple_strtoul = simple_strtoul,
      .strict_strtoul = strict_strtoul,
      .simple_strtol = simple_strtol,
      .strcmp = strcmp,
      .i2c_write = [] {},
      .i2c_read = [] {},
      .spi_setup_slave = [] {},
      .spi_free_slave = [] {},
      .spi_claim_bus = spi_claim_bus,
      .spi_release_bus = spi_release_bus,
      .spi_xfer = spi_xfer,
      .ustrtoul = ustrtoul,
      .ustrtoull = ustrtoull,
      .strcpy = strcpy,
      .mdelay = mdelay,
      .memset = memset,
  };
  gd->jt = table.release();
  return 0;
}

}  // namespace tarn
