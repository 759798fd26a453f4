// Shared by the files of the driver for memory-mapped NOR flash. The port is the data bus, to which one or several
// chips are connected side by side. Commands and words have its width.
#pragma once

#include "drivers/mtd/flash.h"

namespace tarn {

enum flash_command_set : u16 {
  CMDSET_NONE = 0x0000,
  CMDSET_INTEL_EXTENDED = 0x0001,
  CMDSET_AMD_STANDARD = 0x0002,
  CMDSET_INTEL_STANDARD = 0x0003,
  CMDSET_AMD_EXTENDED = 0x0004,
  CMDSET_INTEL_PROG_REGIONS = 0x0200,
};

namespace cfi {

enum Command : u8 {
  kIntelReset = 0xff,
  kIntelClearStatus = 0x50,
  kIntelProgram = 0x40,
  kIntelErase = 0x20,
  kIntelConfirm = 0xd0,
  kIntelWriteBuffer = 0xe8,
  kIntelWriteBufferOfRegion = 0xe9,
  kReadIds = 0x90,
  kReadStatus = 0x70,
  kClearStatus = 0x71,
  kQuery = 0x98,
  kAmdReset = 0xf0,
  kAmdUnlock1 = 0xaa,
  kAmdUnlock2 = 0x55,
  kAmdProgram = 0xa0,
  kAmdEraseSetup = 0x80,
  kAmdEraseSector = 0x30,
  kSstEraseSector = 0x50,
  kAmdWriteBuffer = 0x25,
  kAmdConfirmBuffer = 0x29,
  kReadConfiguration1 = 0xc7,
  kReadConfiguration2 = 0xc9,
};

constexpr u16 kHyperflashMaker = 0x34;

bool is_intel_style(const flash_info_t *info);
bool is_amd_style(const flash_info_t *info);

// Read or write a little-endian word of the port's width.
u64 read_port(const flash_info_t *info, ulong addr);
void write_port(const flash_info_t *info, u64 word, ulong addr);
// Returns a word of the port's width that contains the command once for each chip.
u64 make_command(const flash_info_t *info, u32 command);

ulong command_address(const flash_info_t *info, ulong sector, uint offset);
void command(const flash_info_t *info, ulong sector, uint offset, u32 command);
bool all_chips_set(const flash_info_t *info, ulong sector, uint offset, u8 bits);
bool any_chip_sets(const flash_info_t *info, u64 word, u8 bits);
u8 read_answer(const flash_info_t *info, uint offset);  // one byte of the query data or the ids

void unlock(const flash_info_t *info, ulong sector);
void reset(const flash_info_t *info);

// Identifies a HyperFlash by its SFDP header. Returns false if there is none.
[[nodiscard]] bool identify_hyperflash(flash_info_t *info);
// Identifies any chip that supports the common flash interface. Returns its size, 0 if its command set is unknown, or
// the old `info->size` if no chip answers.
ulong flash_get_size(phys_addr_t base, flash_info_t *info);

}  // namespace cfi

// Registers the bank as a flash memory.
[[nodiscard]] int cfi_mtd_init();

}  // namespace tarn
