// Memory-mapped NOR flash: one bank of parallel chips, or a HyperFlash. Addresses are those of the processor. Sectors
// are numbered from 0; commands and messages call the bank number 1. Protection is only a flag for each sector that the
// functions below respect.
#pragma once

#include "lib/types.h"

namespace tarn {

struct mtd_info;
struct udevice;

constexpr uint kMostFlashSectors = 512;

struct flash_info_t {
  ulong size;  // 0: no bank
  u16 sector_count;
  ulong flash_id;
  ulong start[kMostFlashSectors];  // first address of each sector
  u8 protect[kMostFlashSectors];
  u8 portwidth;                                         // bytes of one access
  u8 chipwidth;                                         // bytes of it that belong to one chip
  u8 chip_lsb;                                          // 1: command offsets are doubled
  u16 buffer_size;                                      // of each chip; 1: no buffer
  ulong erase_blk_tout, write_tout, buffer_write_tout;  // milliseconds
  u16 vendor;                                           // a flash_command_set
  u16 cmd_reset;
  u8 cmd_erase_sector;
  u16 interface;
  u16 legacy_unlock;
  u16 manufacturer_id, device_id, device_id2;
  u16 ext_addr;     // offset of the vendor's query table; 0: none
  u16 cfi_version;  // two ASCII digits, such as '1' << 8 | '4'
  u16 cfi_offset;
  ulong addr_unlock1, addr_unlock2;
  u8 sr_supported;  // there is a status register
  const char *name;
  mtd_info *mtd;
  udevice *dev;
  phys_addr_t base;
  phys_size_t addr_size;
};

constexpr ulong FLASH_ID_CFI = 0x01000000, FLASH_ID_UNKNOWN = 0xffff;

enum flash_error : int {
  FLASH_ERR_OK = 0,
  FLASH_ERR_TIMEOUT = 1,
  FLASH_ERR_NOT_ERASED = 2,
  FLASH_ERR_PROTECTED = 4,
  FLASH_ERR_INVAL = 8,
  FLASH_ERR_ALIGN = 16,
  FLASH_ERR_UNKNOWN_VENDOR = 32,
  FLASH_ERR_UNKNOWN_TYPE = 64,
  FLASH_ERR_PROG = 128,
  FLASH_ERR_ABORTED = 256,
};

extern flash_info_t flash_info[1];

// The address ranges of the environment. Each contains a copy.
struct FlashRange {
  ulong first, last;
};
constexpr FlashRange kEnvironmentSectors[] = {{0x60900000, 0x6093ffff}, {0x60940000, 0x6097ffff}};

// Finds the bank and registers it as a flash memory. Returns its size, or 0 if there is none.
ulong flash_init();

// Returns the bank that contains the address, or null. `addr2info` only returns an identified bank.
flash_info_t *flash_get_info(ulong addr);
flash_info_t *addr2info(ulong addr);
inline bool flash_is_known(const flash_info_t *info) { return info->flash_id == FLASH_ID_CFI; }
inline ulong flash_end(const flash_info_t *info) { return info->start[0] + info->size - 1; }  // the last address
ulong flash_sector_size(const flash_info_t *info, ulong sector);
ulong find_sector(const flash_info_t *info, ulong addr);

// These don't change protected sectors, or anything outside the range.
[[nodiscard]] int flash_write(const char *src, ulong addr, ulong cnt);  // a flash_error
[[nodiscard]] int flash_sect_erase(ulong addr_first, ulong addr_last);  // whole sectors only
[[nodiscard]] int flash_erase(flash_info_t *info, int s_first, int s_last);
// Also writes to protected sectors.
[[nodiscard]] int write_buff(flash_info_t *info, const u8 *src, ulong addr, ulong cnt);  // a flash_error

void flash_perror(int err);
void flash_print_info(const flash_info_t *info);
void flash_set_verbose(uint verbose);  // 0: no output of the progress of erasing and writing

constexpr int FLASH_PROTECT_SET = 1, FLASH_PROTECT_CLEAR = 2;
void flash_protect(int flag, ulong from, ulong to, flash_info_t *info);
[[nodiscard]] int flash_sect_protect(int protect, ulong addr_first, ulong addr_last);
[[nodiscard]] int flash_sect_roundb(ulong *addr);  // rounds up to the last byte of the sector

// A memory-mapped window that doesn't support writes. Instead, `transfer` makes its controller read or write a 16-bit
// word, and returns 0 or a negative error.
struct FlashWindow {
  ulong start, size;
  udevice *controller;  // null: there is no such window
  int (*transfer)(udevice *controller, ulong addr, u16 *value, bool read);
};
void flash_set_window(const FlashWindow &served);

// These access the chips. In a `FlashWindow`, 16-bit accesses go through its controller.
u8 flash_read8(ulong addr);
u16 flash_read16(ulong addr);
u32 flash_read32(ulong addr);
u64 flash_read64(ulong addr);
void flash_write8(u8 value, ulong addr);
void flash_write16(u16 value, ulong addr);
void flash_write32(u32 value, ulong addr);
void flash_write64(u64 value, ulong addr);

}  // namespace tarn
