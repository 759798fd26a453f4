// HyperFlash chips: identified by their SFDP data. The sizes of their sectors depend on the chip's configuration
// registers.
#include <span>

#include "cfi.h"
#include "common/text/format.h"

namespace tarn::cfi {
namespace {

// The first character is in the lowest byte, as a little-endian load returns it.
constexpr u32 kSignature = 0x50444653;  // "SFDP"
constexpr u8 kMajor = 1;
// The query offset goes through command(), while the places here and below are byte offsets added
// directly to the start address.
constexpr uint kQueryOffset = 0x555, kMajorPlace = 5;
constexpr uint kMakerPlace = 0x1000, kDevicePlace = 0x1002, kDevice2Place = 0x1004;

struct sfdp_flash_info {
  u16 mfr_id, dev_id, dev_id2;
  const char *name;
};
constexpr sfdp_flash_info s26_table[] = {
    {0x34, 0x6a, 0x1a, "s26hl512t"},
    {0x34, 0x6a, 0x1b, "s26hl01gt"},
    {0x34, 0x7b, 0x1a, "s26hs512t"},
    {0x34, 0x7b, 0x1b, "s26hs01gt"},
};

// Works only while the chip is in query mode, so identify_hyperflash() calls it between the query
// command and the reset. The IDs are read only if the header matches, and all three must be in the
// table.
const sfdp_flash_info *detect_s26(ulong start) {
  if (flash_read32(start) != kSignature || flash_read8(start + kMajorPlace) != kMajor) return nullptr;
  u16 maker = flash_read16(start + kMakerPlace), device = flash_read16(start + kDevicePlace);
  u16 device2 = flash_read16(start + kDevice2Place);
  for (const sfdp_flash_info &row : s26_table)
    if (row.mfr_id == maker && row.dev_id == device && row.dev_id2 == device2) return &row;
  return nullptr;
}

// Must run before flash_fixup_s26(), which needs the unlock addresses for its commands and the
// size for its sector count.
void fill(flash_info_t *info, const sfdp_flash_info &chip) {
  constexpr u16 kBy16 = 1;
  info->addr_unlock1 = 0x555;
  info->addr_unlock2 = 0x2aa;
  info->name = chip.name;
  info->flash_id = FLASH_ID_CFI;
  info->interface = kBy16;
  info->manufacturer_id = chip.mfr_id;
  info->device_id = chip.dev_id;
  info->device_id2 = chip.dev_id2;
  // Makes the driver poll the status register instead of watching for toggling bits.
  info->sr_supported = 1;
  info->buffer_size = 512;
  info->buffer_write_tout = 4;
  info->erase_blk_tout = 3072;
  info->write_tout = 1;
  info->vendor = CMDSET_AMD_STANDARD;
  info->cmd_reset = kAmdReset;
  info->cmd_erase_sector = kAmdEraseSector;
  // The second device ID is the binary logarithm of the size: 0x1a is 26, which gives 64 MiB, and
  // 0x1b gives 128 MiB.
  info->size = 1ul << chip.dev_id2;
}

// Leaves the chip returning the register instead of its contents, so the caller must reset it
// after the last read.
u16 read_configuration(const flash_info_t *info, Command which) {
  unlock(info, 0);
  command(info, 0, uint(info->addr_unlock1), which);
  return flash_read16(info->start[0]);
}

struct Region {
  u32 size, blocks;
};

// Lists the sectors from the lowest address up, starting at start[0], which keeps its value.
void lay_out(flash_info_t *info, std::span<const Region> regions) {
  ulong next = info->start[0];
  uint count = 0;
  for (const Region &region : regions) {
    for (u32 block = 0; block < region.blocks; block++) {
      // Once the table is full, `count` stays at the limit, so later regions add nothing either.
      if (count == kMostFlashSectors) {
        printf("ERROR: too many flash sectors\n");
        break;
      }
      info->start[count++] = next;
      next += region.size;
    }
  }
  info->sector_count = u16(count);
  info->size = next - info->start[0];  // flash without an entry in the table of sectors can't be used
}

// The uniform layout takes precedence, then small sectors at both ends, then at the top; otherwise
// they are at the bottom. Small sectors replace large ones of the same total size: 16 * 4 KiB +
// 192 KiB and 32 * 4 KiB + 128 KiB are both 256 KiB. So 64 MiB has 256 uniform sectors, or 288 in
// each of the other layouts.
void flash_fixup_s26(flash_info_t *info) {
  constexpr u16 kUniform = 1 << 9, kSmallAtTop = 1 << 8, kSmallAtBothEnds = 1 << 2;
  u16 first = read_configuration(info, kReadConfiguration1), second = read_configuration(info, kReadConfiguration2);
  reset(info);

  constexpr u32 k4K = 4 << 10, k128K = 128 << 10, k192K = 192 << 10, k256K = 256 << 10;
  // Taken from the chip's full size, before lay_out() replaces that with the sum of the listed
  // sectors.
  u32 count = u32(info->size / k256K);
  if (first & kUniform) {
    const Region regions[] = {{k256K, count}};
    lay_out(info, regions);
  } else if (second & kSmallAtBothEnds) {
    const Region regions[] = {{k4K, 16}, {k192K, 1}, {k256K, count - 2}, {k192K, 1}, {k4K, 16}};
    lay_out(info, regions);
  } else if (first & kSmallAtTop) {
    const Region regions[] = {{k256K, count - 1}, {k128K, 1}, {k4K, 32}};
    lay_out(info, regions);
  } else {
    const Region regions[] = {{k4K, 32}, {k128K, 1}, {k256K, count - 1}};
    lay_out(info, regions);
  }
}

}  // namespace

bool identify_hyperflash(flash_info_t *info) {
  command(info, 0, kQueryOffset, kQuery);
  const sfdp_flash_info *chip = detect_s26(info->start[0]);
  // Leaves query mode whether or not a chip was found. Without a match, `info` keeps the caller's
  // defaults for the general query that follows.
  reset(info);
  if (!chip) return false;
  fill(info, *chip);
  flash_fixup_s26(info);
  return true;
}

}  // namespace tarn::cfi
