// Offers the boot images of a CD or DVD as partitions. They are listed in a catalogue, whose address is in a boot
// record after the primary volume descriptor. All addresses are in sectors of 2048 bytes.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>

#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr size_t kSector = 2048;
constexpr u32 kFirstDescriptor = 16;
constexpr u32 kMostDescriptors = 64;  // a handful is usual

struct iso_pri_rec {
  u8 desctype;
  char stand_ident[5];
  u8 not_used1[134];
  le32 firstsek_LEpathtab1_LE;
};
static_assert(offsetof(iso_pri_rec, firstsek_LEpathtab1_LE) == 140);

struct iso_boot_rec {
  u8 desctype;
  char stand_ident[5];
  u8 vers;
  char ident_str[32];
  char not_used[32];
  le32 pointer;
};
static_assert(offsetof(iso_boot_rec, pointer) == 71);

struct iso_init_def_entry {
  u8 boot_ind, boot_media;
  le16 ld_seg;
  u8 systype, res;
  le16 sec_cnt;
  le32 rel_block_addr;
  u8 not_used[20];
};
static_assert(sizeof(iso_init_def_entry) == 32);

enum DescriptorType : u8 { kBootRecord = 0, kPrimary = 1, kLast = 0xff };
enum BootIndicator : u8 { kNotBootable = 0, kExtension = 0x44, kBootable = 0x88, kHeader = 0x90, kLastHeader = 0x91 };

struct alignas(64) SectorReader {
  explicit SectorReader(blk_desc *desc) : desc{desc} {}

  // Reads a sector as a record. Returns null on failure.
  template <class Record>
  const Record *read(u32 sector) {
    lbaint_t blocks = kSector / desc->blksz;
    if (blk_dread(desc, sector * blocks, blocks, data) == blocks) return reinterpret_cast<const Record *>(data);
    error = -EIO;
    return nullptr;
  }

  u8 data[kSector];
  blk_desc *desc;
  int error = -ENOENT;  // why no record was found
};

std::optional<u32> find_catalogue(SectorReader &sectors) {
  const auto *volume = sectors.read<iso_pri_rec>(kFirstDescriptor);
  if (!volume || volume->desctype != kPrimary || memcmp(volume->stand_ident, "CD001", 5)) return {};
  u32 end = std::min<u32>(volume->firstsek_LEpathtab1_LE, kFirstDescriptor + kMostDescriptors);
  for (u32 sector = kFirstDescriptor; sector < end; ++sector) {
    const auto *record = sectors.read<iso_boot_rec>(sector);
    if (!record || record->desctype == kLast) return {};
    if (record->desctype != kBootRecord) continue;
    constexpr char kIdentification[] = "EL TORITO SPECIFICATION";
    if (memcmp(record->ident_str, kIdentification, strlen(kIdentification))) return {};
    return record->pointer;
  }
  return {};
}

// Checks the first entry, whose checksum and signature show whether this is a catalogue.
bool is_valid(const iso_init_def_entry &validation) {
  auto words = std::bit_cast<std::array<le16, sizeof validation / 2>>(validation);
  u16 sum = 0;
  for (u16 word : words) sum += word;
  return sum == 0 && words.back() == 0xaa55;
}

const iso_init_def_entry *find_entry(std::span<const iso_init_def_entry> entries, int number) {
  for (const iso_init_def_entry &entry : entries) {
    switch (entry.boot_ind) {
      case kBootable:
      case kNotBootable:
        if (--number == 0) return entry.boot_ind == kBootable ? &entry : nullptr;
        break;
      case kHeader:
      case kLastHeader:
      case kExtension: break;
      default: return nullptr;
    }
  }
  return nullptr;
}

u32 size_in_sectors(const iso_init_def_entry &entry) {
  constexpr u32 kEmulated[] = {0, 600, 720, 1440, 720};  // three floppies and a hard disk
  if (entry.boot_media == 0) return entry.sec_cnt / 4;
  return entry.boot_media < std::size(kEmulated) ? kEmulated[entry.boot_media] : 0;
}

int part_get_info_iso(blk_desc *desc, int part, disk_partition *info) {
  if ((desc->blksz != kSector && desc->blksz != 512) || part < 1) return -1;
  SectorReader sectors{desc};
  std::optional<u32> place = find_catalogue(sectors);
  if (!place) return sectors.error;
  const auto *catalogue = sectors.read<iso_init_def_entry>(*place);
  if (!catalogue || !is_valid(*catalogue)) return sectors.error;
  const auto *entry = find_entry({catalogue + 1, kSector / sizeof *catalogue - 1}, part);
  if (!entry) return -1;

  lbaint_t blocks = kSector / desc->blksz;
  *info = {.start = entry->rel_block_addr * blocks, .size = size_in_sectors(*entry) * blocks, .blksz = desc->blksz};
  part_set_generic_name(desc, part, info->name);
  strlcpy(info->type, BOOT_PART_TYPE, sizeof info->type);
  return 0;
}

void part_print_iso(blk_desc *desc) {
  disk_partition info;
  if (part_get_info_iso(desc, 1, &info)) {
    printf("** No boot partition found on device %d **\n", desc->devnum);
    return;
  }
  printf("Part   Start     Sect x Size Type\n");
  for (int part = 1; !part_get_info_iso(desc, part, &info); ++part)
    printf(" %2d %8llu %8llu %6ld %.32s\n", part, info.start, info.size, info.blksz, info.type);
}

int part_test_iso(blk_desc *desc) {
  disk_partition info;
  return part_get_info_iso(desc, 1, &info);
}

}  // namespace

PART_DRIVER(order3_iso) = {
    .name = "ISO",
    .part_type = PART_TYPE_ISO,
    .max_entries = 64,
    .get_info = part_get_info_iso,
    .print = part_print_iso,
    .test = part_test_iso,
};

}  // namespace tarn
