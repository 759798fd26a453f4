// Sends commands to memory-mapped NOR flash, to all chips on the data bus at the same time.
#include "cfi.h"
#include "common/time/timing.h"

namespace tarn {

namespace cfi {

bool is_intel_style(const flash_info_t *info) {
  return info->vendor == CMDSET_INTEL_EXTENDED || info->vendor == CMDSET_INTEL_STANDARD ||
         info->vendor == CMDSET_INTEL_PROG_REGIONS;
}
bool is_amd_style(const flash_info_t *info) {
  return info->vendor == CMDSET_AMD_STANDARD || info->vendor == CMDSET_AMD_EXTENDED;
}

u64 read_port(const flash_info_t *info, ulong addr) {
  switch (info->portwidth) {
    case 1: return flash_read8(addr);
    case 2: return flash_read16(addr);
    case 4: return flash_read32(addr);
    default: return flash_read64(addr);
  }
}

void write_port(const flash_info_t *info, u64 word, ulong addr) {
  switch (info->portwidth) {
    case 1: flash_write8(u8(word), addr); break;
    case 2: flash_write16(u16(word), addr); break;
    case 4: flash_write32(u32(word), addr); break;
    default: flash_write64(word, addr);
  }
}

u64 make_command(const flash_info_t *info, u32 command) {
  u64 word = 0;
  for (uint byte = 0; byte < info->portwidth; byte++) {
    uint lane = byte % info->chipwidth;
    if (lane < sizeof command) word |= u64(u8(command >> (8 * lane))) << (8 * byte);
  }
  return word;
}

ulong command_address(const flash_info_t *info, ulong sector, uint offset) {
  return info->start[sector] + (ulong(offset) * info->portwidth << info->chip_lsb);
}

void command(const flash_info_t *info, ulong sector, uint offset, u32 command) {
  write_port(info, make_command(info, command), command_address(info, sector, offset));
}

bool all_chips_set(const flash_info_t *info, ulong sector, uint offset, u8 bits) {
  u64 wanted = make_command(info, bits);
  return (read_port(info, command_address(info, sector, offset)) & wanted) == wanted;
}
bool any_chip_sets(const flash_info_t *info, u64 word, u8 bits) { return word & make_command(info, bits); }

u8 read_answer(const flash_info_t *info, uint offset) { return flash_read8(command_address(info, 0, offset)); }

void unlock(const flash_info_t *info, ulong sector) {
  command(info, sector, uint(info->addr_unlock1), kAmdUnlock1);
  command(info, sector, uint(info->addr_unlock2), kAmdUnlock2);
}

// Sends the reset commands of both command sets, because it may not be known yet which one the chip uses.
void reset(const flash_info_t *info) {
  command(info, 0, 0, kAmdReset);
  udelay(1);
  command(info, 0, 0, kIntelReset);
}

}  // namespace cfi
}  // namespace tarn
