// Identifies memory-mapped NOR chips by the common flash interface (CFI). Their answers may be damaged, so sizes and
// counts are limited before they are used.
#include <algorithm>
#include <span>

#include "cfi.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "lib/bytes.h"

namespace tarn::cfi {
namespace {

// Probes a bank for its query record and turns the record into the geometry, sectors and time
// limits of a flash_info_t. flash_get_size() leads: it tries bus shapes until a chip answers, lets
// the setup for the command set read the ids, corrects the record, then lays out the sectors. The
// shape that answered stays in `info` for the later accesses. The chip's mode is shared state:
// query data and ids are readable only after their own command, so the order of the steps matters.
constexpr uint kMostRegions = 4;

struct cfi_qry {
  u8 qry[3];
  le16 p_id, p_adr, a_id, a_adr;
  u8 vcc_min, vcc_max, vpp_min, vpp_max;
  u8 word_write_timeout_typ, buf_write_timeout_typ, block_erase_timeout_typ, chip_erase_timeout_typ;
  u8 word_write_timeout_max, buf_write_timeout_max, block_erase_timeout_max, chip_erase_timeout_max;
  u8 dev_size;
  le16 interface_desc, max_buf_write_size;
  u8 num_erase_regions;
  le32 erase_region_info[kMostRegions];
};
// read_record() fills the record byte by byte, so padding would shift the fields: 3 + 8 + 4 + 4 +
// 4 + 1 + 4 + 1 + 16 = 45.
static_assert(sizeof(cfi_qry) == 45);
constexpr uint kRecordPlace = 0x10;

// Tried in this order. The one that works stays in `cfi_offset`, because flash_get_size() has to
// enter query mode a second time.
constexpr u16 flash_offset_cfi[] = {0x55, 0x555};

enum Interface : u16 { kBy8 = 0, kBy16 = 1, kBy8Or16 = 2, kBy16Or32 = 5 };

// --- Finding the chip ---

// With `chip_lsb`, the chip ignores the lowest address line, so it must answer at two adjacent addresses. If there are
// two chips side by side instead, only the one that has received the query answers.
bool answers_query(const flash_info_t *info) {
  constexpr char kMark[] = {'Q', 'R', 'Y'};
  for (uint i = 0; i < sizeof kMark; i++) {
    ulong address = command_address(info, 0, kRecordPlace + i);
    u64 wanted = make_command(info, u8(kMark[i]));
    if (read_port(info, address) != wanted) return false;
    if (info->chip_lsb && read_port(info, address + info->portwidth) != wanted) return false;
  }
  return true;
}

void read_record(flash_info_t *info, cfi_qry *query) {
  auto *bytes = reinterpret_cast<u8 *>(query);
  for (uint i = 0; i < sizeof *query; i++) bytes[i] = read_answer(info, kRecordPlace + i);
  info->interface = query->interface_desc;
  if (info->interface == kBy8Or16 && info->portwidth == 1) info->interface = kBy8;
  // Behind a port of two bytes, such a chip counts as a plain 16-bit one, so it isn't narrow
  // below.
  if (info->interface == kBy16Or32 && info->portwidth == 2) info->interface = kBy16;
  // A chip in its narrower mode counts addresses in the smaller unit.
  bool narrow =
      (info->chipwidth == 1 && info->interface == kBy8Or16) || (info->chipwidth == 2 && info->interface == kBy16Or32);
  info->addr_unlock1 = narrow ? 0xaaa : 0x555;
  info->addr_unlock2 = narrow ? 0x555 : 0x2aa;
  info->name = "CFI conformant";
}

// On success the chip is left in query mode. flash_get_size() relies on this when it reads the
// version from the vendor's table.
bool __flash_detect_cfi(flash_info_t *info, cfi_qry *query) {
  reset(info);
  for (u16 offset : flash_offset_cfi) {
    info->cfi_offset = offset;
    command(info, 0, offset, kQuery);
    if (answers_query(info)) {
      read_record(info, query);
      return true;
    }
    // A chip may be in query mode now. Reset it, because the commands of the next attempt may not reach it.
    command(info, 0, offset, kAmdReset);
    command(info, 0, offset, kIntelReset);
  }
  return false;
}

// Tries up to 18 shapes: 9 pairs of port and chip width, each with and without `chip_lsb`. The
// first that answers wins and stays in `info`.
bool flash_detect_cfi(flash_info_t *info, cfi_qry *query) {
  for (u8 port : {2, 4, 8}) {
    for (u8 chip = 1; chip <= port; chip *= 2) {
      for (u8 shift : {0, 1}) {
        info->portwidth = port;
        info->chipwidth = chip;
        info->chip_lsb = shift;
        if (__flash_detect_cfi(info, query)) return true;
      }
    }
  }
  return false;
}

// --- The chip's ids ---

// Returns the id of the first chip.
u16 read_device_id(const flash_info_t *info) {
  constexpr uint kPlace = 1;
  return info->chipwidth == 2 ? flash_read16(command_address(info, 0, kPlace)) : read_answer(info, kPlace);
}

// Ends with a reset, so the query data must be requested again afterwards.
void cmdset_intel_init(flash_info_t *info) {
  info->cmd_reset = kIntelReset;
  command(info, 0, 0, kIntelReset);
  udelay(1);
  command(info, 0, 0, kReadIds);
  udelay(1000);
  info->manufacturer_id = read_answer(info, 0);
  info->device_id = read_device_id(info);
  command(info, 0, 0, kIntelReset);
}

// 0x7f means that the maker's code continues in the next bank. At most 8 further banks are read,
// 0x100 to 0x800; if all of them say 0x7f, that is the result.
u8 read_amd_maker(const flash_info_t *info) {
  constexpr u8 kContinued = 0x7f;
  uint bank = 0;
  u8 maker = read_answer(info, 0);
  while (maker == kContinued && bank < 0x800) maker = read_answer(info, bank += 0x100);
  return maker;
}

void cmdset_amd_init(flash_info_t *info) {
  constexpr u16 kWithStatusRegister = '1' << 8 | '4';
  constexpr u8 kMoreIds = 0x7e;
  info->cmd_reset = kAmdReset;
  info->cmd_erase_sector = kAmdEraseSector;
  // Read this first: it is part of the query data, which is no longer readable after kReadIds.
  u8 features = info->ext_addr ? read_answer(info, info->ext_addr + 0x13u) : 0;
  // The version has its major digit in the high byte, so it compares like a number: '1' '3' is
  // 0x3133, below 0x3134. Older chips, and those without a vendor table, get 0.
  info->sr_supported = info->ext_addr && info->cfi_version >= kWithStatusRegister ? features & 1 : 0;
  command(info, 0, 0, kAmdReset);
  unlock(info, 0);
  command(info, 0, uint(info->addr_unlock1), kReadIds);
  udelay(1000);
  info->manufacturer_id = read_amd_maker(info);
  if (info->chipwidth <= 2) info->device_id = read_device_id(info);
  // This low byte announces two more id bytes. For example, 0x22 and 0x01 become 0x2201.
  if (u8(info->device_id) == kMoreIds) info->device_id2 = u16(read_answer(info, 0x0e) << 8 | read_answer(info, 0x0f));
  command(info, 0, 0, kAmdReset);
  udelay(1);
}

// --- Differences between makers ---

std::span<le32> regions_of(cfi_qry *query) {
  return {query->erase_region_info, std::min<size_t>(query->num_erase_regions, kMostRegions)};
}

bool in_table(std::span<const u16> table, u16 value) { return std::ranges::find(table, value) != table.end(); }

// Some chips with small sectors at the top list their erase regions in reverse order.
bool is_reversed(const flash_info_t *info, const cfi_qry *query) {
  constexpr u16 kFirstVersionWithBootType = '1' << 8 | '1';
  constexpr u8 kTopBoot = 3;
  constexpr u16 kUpsideDown1[] = {0x22ca, 0x2256, 0x22d7}, kUpsideDown2[] = {0xd6, 0xd2};
  bool has_boot_type = info->cfi_version >= kFirstVersionWithBootType, several = query->num_erase_regions > 1;
  auto has_top_boot = [&] { return read_answer(info, info->ext_addr + 0x0fu) == kTopBoot; };
  switch (info->manufacturer_id) {
    case 0x01:
    case 0x37: return several && (has_boot_type ? has_top_boot() : info->device_id & 0x80);
    case 0x1f: {
      bool reversed = info->ext_addr && !(read_answer(info, info->ext_addr + 6u) & 1);
      // For the listed ids the bit has the opposite meaning. With id 0xd6, a clear bit gives true
      // != true, so the order is kept, while a set bit reverses it.
      return reversed != in_table(kUpsideDown2, info->device_id);
    }
    case 0x20: return several && (has_boot_type ? has_top_boot() : in_table(kUpsideDown1, info->device_id));
    default: return is_amd_style(info) && several && has_boot_type && has_top_boot();
  }
}

// Runs after the ids are known and before lay_out(), which uses the order of the regions.
void fix_up(flash_info_t *info, cfi_qry *query) {
  constexpr u16 k4KSectors[] = {0x5d23, 0x5c23}, kSmallBuffers[] = {0x2201, 0x2301, 0x2801, 0x4801};
  if (is_reversed(info, query)) std::ranges::reverse(regions_of(query));
  if (info->manufacturer_id == 0xbf && in_table(k4KSectors, info->device_id)) info->cmd_erase_sector = kSstEraseSector;
  // The field is an exponent, so 8 limits the buffer to 256 bytes.
  if (info->manufacturer_id == 0x89 && info->device_id == 0x7e && in_table(kSmallBuffers, info->device_id2) &&
      query->max_buf_write_size > 8)
    query->max_buf_write_size = 8;
}

// --- Sizes and times ---

ulong power_of_two(uint exponent, uint most) { return 1ul << std::min(exponent, most); }

// Both arguments are exponents, and the result is rounded up, so it is at least 1. With typical 4,
// factor 5 and unit 1000, 2^9 = 512 becomes 1.
ulong time_out(u8 typical, u8 factor, ulong unit) {
  constexpr uint kLongest = 31;
  return (power_of_two(uint(typical) + factor, kLongest) + unit - 1) / unit;
}

// Leaves the chip out of query mode, so everything needed from the query data must have been read
// before lay_out().
bool is_locked(const flash_info_t *info, ulong sector) {
  if (!is_intel_style(info)) return false;
  command(info, sector, 0, kReadIds);
  bool locked = all_chips_set(info, sector, 2, 1);
  command(info, sector, 0, kIntelReset);
  return locked;
}

// The low half of a region is its number of sectors minus 1, the high half their size in units of
// 256 bytes, where 0 means 128 bytes. With ratio 2, 0x0100007f gives 128 sectors of 128 KiB.
// Without regions, the size becomes 0.
void lay_out(flash_info_t *info, cfi_qry *query, ulong ratio) {
  if (query->num_erase_regions > kMostRegions)
    printf("%d erase regions found, only %d used\n", query->num_erase_regions, kMostRegions);
  ulong offset = 0;
  uint count = 0;
  for (u32 region : regions_of(query)) {
    constexpr ulong kUnit = 256, kSmallest = 128;
    ulong block = (region >> 16 ? (region >> 16) * kUnit : kSmallest) * ratio;
    for (uint i = 0; i <= u16(region) && offset < info->size; i++, offset += block) {
      if (count == kMostFlashSectors) {
        printf("ERROR: too many flash sectors\n");
        // Leaves only the inner loop. `count` stays at the limit, so later regions can't add
        // sectors either.
        break;
      }
      info->start[count] = info->base + offset;
      info->protect[count] = is_locked(info, count);
      count++;
    }
  }
  info->sector_count = u16(count);
  info->size = std::min(info->size, offset);  // flash without an entry in the table of sectors can't be used
}

}  // namespace

ulong flash_get_size(phys_addr_t base, flash_info_t *info) {
  cfi_qry query{};
  // A chip without a vendor table leaves `cfi_version` unassigned below, so an old value would
  // survive.
  info->ext_addr = info->cfi_version = 0;
  info->start[0] = info->base = base;
  // If no chip answers, the caller gets the size that `info` already had.
  if (!flash_detect_cfi(info, &query)) return info->size;

  info->vendor = query.p_id;
  info->ext_addr = query.p_adr;
  // Must come before the setup for the command set, which ends query mode and tests this version.
  if (info->ext_addr)
    info->cfi_version = u16(read_answer(info, info->ext_addr + 3u) << 8 | read_answer(info, info->ext_addr + 4u));
  if (is_intel_style(info)) {
    cmdset_intel_init(info);
  } else if (is_amd_style(info)) {
    cmdset_amd_init(info);
  } else {
    printf("CFI: Unknown command set 0x%x\n", info->vendor);
    command(info, 0, 0, kIntelReset);
    return 0;
  }
  // The setup has reset the chip, but fix_up() may read the vendor's table.
  command(info, 0, info->cfi_offset, kQuery);
  fix_up(info, &query);

  constexpr uint kLargestChip = 40, kLargestBuffer = 15;
  bool narrow = info->interface == kBy8Or16 && info->chipwidth == 1;
  // The number of chips side by side. A narrow chip occupies two bytes of the port although its
  // width is 1, so port 4 with chip width 1 means 2 chips, not 4.
  ulong ratio = std::max(info->portwidth / info->chipwidth / (narrow ? 2 : 1), 1);
  // `dev_size` is an exponent: 25 means 32 MiB for each chip, so 64 MiB with ratio 2. The limit
  // keeps a damaged value from shifting too far.
  info->size = power_of_two(query.dev_size, kLargestChip) * ratio;
  // Must precede lay_out(), which stops adding sectors at this size.
  if (info->addr_size) info->size = std::min<ulong>(info->size, info->addr_size);
  lay_out(info, &query, ratio);

  // 2^15 is the largest power of two that fits into the u16. An exponent of 0 gives 1, which means
  // no buffer.
  info->buffer_size = u16(power_of_two(query.max_buf_write_size, kLargestBuffer));
  // Erase times are given in milliseconds, write times in microseconds, hence the units 1 and
  // 1000.
  info->erase_blk_tout = time_out(query.block_erase_timeout_typ, query.block_erase_timeout_max, 1);
  info->buffer_write_tout = time_out(query.buf_write_timeout_typ, query.buf_write_timeout_max, 1000);
  info->write_tout = time_out(query.word_write_timeout_typ, query.word_write_timeout_max, 1000);
  info->flash_id = FLASH_ID_CFI;
  // The ratio and the accesses above need the width found by detection, so it is halved only now.
  if (narrow) info->portwidth /= 2;
  command(info, 0, 0, info->cmd_reset);
  return info->size;
}

}  // namespace tarn::cfi
