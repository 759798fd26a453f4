// Memory-mapped NOR flash. No bank is driven yet: every address lies outside the flash.
#include "drivers/mtd/flash.h"

#include "lib/text/format.h"

namespace tarn {

// Answers requests as if there were no flash: the size is 0, no bank is found, and writing,
// erasing and protecting report failure. No chip is accessed and no state is kept, so the order of
// calls doesn't matter.
ulong flash_init() { return 0; }
flash_info_t *addr2info(ulong addr) { return nullptr; }
// An empty write succeeds at any address.
int flash_write(const char *src, ulong addr, ulong cnt) { return cnt ? FLASH_ERR_INVAL : FLASH_ERR_OK; }

// The codes are separate bits but are compared as whole values, so a combination such as 1 | 2 = 3
// reaches the default case.
void flash_perror(int err) {
  switch (err) {
    case FLASH_ERR_OK: break;
    case FLASH_ERR_TIMEOUT: printf("Timeout writing to Flash\n"); break;
    case FLASH_ERR_NOT_ERASED: printf("Flash not Erased\n"); break;
    case FLASH_ERR_PROTECTED: printf("Can't write to protected Flash sectors\n"); break;
    case FLASH_ERR_INVAL: printf("Outside available Flash\n"); break;
    case FLASH_ERR_ALIGN: printf("Start and/or end address not on sector boundary\n"); break;
    case FLASH_ERR_UNKNOWN_VENDOR: printf("Unknown Vendor of Flash\n"); break;
    case FLASH_ERR_UNKNOWN_TYPE: printf("Unknown Type of Flash\n"); break;
    case FLASH_ERR_PROG: printf("General Flash Programming Error\n"); break;
    case FLASH_ERR_ABORTED: printf("Flash Programming Aborted\n"); break;
    default: printf("%s[%d] FIXME: rc=%d\n", "flash.cpp", __LINE__, err);
  }
}

int flash_sect_roundb(ulong *addr) {
  printf("Error: end address (0x%08lx) not in flash!\n", *addr);
  return 1;
}

int flash_sect_erase(ulong addr_first, ulong addr_last) {
  printf("Error: start and/or end address not on sector boundary\n");
  return 1;
}

int flash_sect_protect(int protect, ulong addr_first, ulong addr_last) { return 1; }

}  // namespace tarn
