// Parts of the loader that only work on the board, as a board without that hardware would have them. A test that needs
// more of one plays it itself: these are weak, and nothing else is.
#include "board/board.h"
#include "board/environment_location.h"
#include "boot/bootm.h"
#include "boot/start_image.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/flash.h"
#include "drivers/mtd/spi_flash.h"
#include "drivers/soc/soc.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"
#include "storage/dfu/dfu.h"

#define ABSENT [[gnu::weak]]

namespace tarn {

ABSENT int do_reset(const cmd_tbl *, int, int, char *const[]) { return 0; }
ABSENT env_location env_get_location(env_operation, int prio) { return prio ? ENVL_UNKNOWN : ENVL_NOWHERE; }

ABSENT u32 get_bootmode() { return 0; }

ABSENT void arch_lmb_reserve(lmb *) {}
ABSENT bool dram_make_usable(phys_addr_t, phys_size_t) { return true; }
ABSENT bool address_exists(phys_addr_t start, phys_size_t) { return start; }
ABSENT bool memory_exists(phys_addr_t start, phys_size_t) { return start; }
ABSENT bool ram_is_free(phys_addr_t start, phys_size_t) { return start; }

ABSENT bool is_arm64_kernel(ulong) { return false; }

ABSENT mmc *mmc_get_mmc_dev(const udevice *) { return nullptr; }

ABSENT int is_flash_available() { return 0; }
ABSENT flash_info_t *addr2info(ulong) { return nullptr; }
ABSENT flash_info_t *flash_get_info(ulong) { return nullptr; }
ABSENT int flash_sect_roundb(ulong *) { return 1; }
ABSENT int flash_sect_protect(int, ulong, ulong) { return 1; }
ABSENT int flash_sect_erase(ulong, ulong) { return 1; }
ABSENT int flash_write(const char *, ulong, ulong) { return FLASH_ERR_INVAL; }
ABSENT void flash_perror(int) {}

ABSENT int spi_flash_probe_bus_cs(uint, uint, udevice **) { return -ENODEV; }
ABSENT int spi_flash_read_dm(udevice *, u32, size_t, void *) { return -ENODEV; }
ABSENT int spi_flash_write_dm(udevice *, u32, size_t, const void *) { return -ENODEV; }
ABSENT int spi_flash_erase_dm(udevice *, u32, size_t) { return -ENODEV; }
ABSENT void *env_sf_get_env_addr() { return nullptr; }

ABSENT int dfu_write_by_name(const char *, const void *, uint, const char *, const char *) { return -ENODEV; }
ABSENT int start_image(const ImageRequest &) { return 1; }
ABSENT int start_arm64_kernel(const ImageRequest &) { return 1; }
ABSENT int bootm_maybe_autostart() { return 0; }

}  // namespace tarn
