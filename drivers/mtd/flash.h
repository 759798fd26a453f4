// Memory-mapped NOR flash.
#pragma once

#include "lib/types.h"

namespace tarn {

struct flash_info_t {
  ulong size;
  u16 sector_count;
  ulong flash_id;
  ulong *start;  // first address of each sector
  u8 *protect;
};

enum flash_error : int {
  ERR_OK = 0,
  ERR_TIMEOUT = 1,
  ERR_NOT_ERASED = 2,
  ERR_PROTECTED = 4,
  ERR_INVAL = 8,
  ERR_ALIGN = 16,
  ERR_UNKNOWN_FLASH_VENDOR = 32,
  ERR_UNKNOWN_FLASH_TYPE = 64,
  ERR_PROG_ERROR = 128,
  ERR_ABORTED = 256,
};

ulong flash_init();
flash_info_t *addr2info(ulong addr);
int flash_write(const char *src, ulong addr, ulong cnt);  // a flash_error
void flash_perror(int err);
int flash_sect_roundb(ulong *addr);
int flash_sect_erase(ulong addr_first, ulong addr_last);
int flash_sect_protect(int protect, ulong addr_first, ulong addr_last);

}  // namespace tarn
