// The partition table of PCs: four entries in the disk's first block. One of them may be an extended partition, which
// begins a chain of further records with one logical partition each.
#include "drivers/block/partitions/part_dos.h"

#include <algorithm>
#include <cstring>
#include <expected>

#include "common/text/format.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Looks up, prints, recognises and writes DOS partition tables. Lookup and printing each walk the
// chain of records with their own RecordReader, which limits the number of reads. Both must number
// entries by the same rule, so that a printed number can be looked up. classify() tells a table
// from a FAT boot sector with the same magic bytes. Detection also stores the disk's signature in
// the descriptor if that has none yet.
struct dos_partition {
  u8 boot_ind, head, sector, cyl;
  u8 sys_ind, end_head, end_sector, end_cyl;
  le32 start4, size4;
};

// Overlays the first 512 bytes of a block: 440 + 4 + 2 + 4 * 16 + 2. The entries start at offset
// 446, which isn't a multiple of 4, so the assertion below fails if le32 ever brings in padding.
struct BootRecord {
  u8 code[440];
  le32 signature;
  le16 reserved;
  dos_partition entries[4];
  u8 magic[2];
};
static_assert(sizeof(BootRecord) == 512);

constexpr u8 kActive = 0x80, kEfiSystemPartition = 0xef;
constexpr int kMostRecords = 256, kMostPartitions = 256;

bool has_magic(const BootRecord &record) { return record.magic[0] == 0x55 && record.magic[1] == 0xaa; }
bool has_valid_indicator(const dos_partition &entry) { return entry.boot_ind == 0 || entry.boot_ind == kActive; }
bool is_extended(const dos_partition &entry) { return is_extended_partition(entry.sys_ind); }

enum class RecordKind { kForeign, kPartitionTable, kFatBootSector };

// A sector that names FAT is still a partition table if all four indicators are valid and at least
// one entry is used. With "FAT" at offset 54 and four zero type bytes, it is a FAT boot sector. An
// empty table without such a name counts as a partition table.
RecordKind classify(const BootRecord &record) {
  if (!has_magic(record)) return RecordKind::kForeign;
  bool valid = std::ranges::all_of(record.entries, has_valid_indicator);
  bool used = std::ranges::any_of(record.entries, &dos_partition::sys_ind);
  bool names_fat = !memcmp(record.code + 54, "FAT", 3) || !memcmp(record.code + 82, "FAT32", 5);
  if (names_fat && (!valid || !used)) return RecordKind::kFatBootSector;
  return valid ? RecordKind::kPartitionTable : RecordKind::kForeign;
}

// Reads the records of one disk. Their number is limited, because a damaged chain may be circular.
class RecordReader {
 public:
  // A failed allocation shows up only in read(), as -ENOMEM.
  explicit RecordReader(blk_desc *desc) : desc_{desc}, block_{allocate_blocks(desc, 1)} {}

  std::expected<BootRecord, int> read(lbaint_t sector) {
    if (!block_) return std::unexpected(-ENOMEM);
    if (++records_ > kMostRecords) return std::unexpected(nested_too_deeply());
    if (blk_dread(desc_, sector, 1, block_.get()) != 1) {
      printf("** Can't read partition table on %d:%llu **\n", desc_->devnum, sector);
      // A sector behind the end of the disk means a damaged chain, not a failing disk. It must not
      // give -EIO, which callers take as a reason to stop looking at further partitions.
      return std::unexpected(sector < desc_->lba ? -EIO : -EINVAL);
    }
    // Returns a copy, as the next read() overwrites the block.
    BootRecord record;
    memcpy(&record, block_.get(), sizeof record);
    return record;
  }

  int nested_too_deeply() {
    if (!std::exchange(gave_up_, true)) printf("** Nested DOS partitions detected, stopping **\n");
    return -ELOOP;
  }
  bool gave_up() const { return gave_up_; }

 private:
  blk_desc *desc_;
  HeapPtr<u8> block_;
  int records_ = 0;
  bool gave_up_ = false;
};

void complain_about_magic(const BootRecord &record) {
  printf("bad MBR sector signature 0x%02x%02x\n", record.magic[0], record.magic[1]);
}

// The start in an entry is relative to the record that holds it: start4 63 in the record at 1000
// gives block 1063. The assignment also clears `bootable`, to which flags are added below.
// Signature 0x1234abcd and part 10 give the UUID "1234abcd-0a".
void fill_info(const blk_desc *desc, int part, lbaint_t sector, u32 signature, const dos_partition &entry,
               disk_partition *info) {
  *info = {.start = sector + entry.start4, .size = entry.size4, .blksz = desc->blksz, .sys_ind = entry.sys_ind};
  part_set_generic_name(desc, part, info->name);
  strlcpy(info->type, BOOT_PART_TYPE, sizeof info->type);
  if (entry.sys_ind == kEfiSystemPartition) info->bootable |= PART_EFI_SYSTEM_PARTITION;
  if (entry.boot_ind == kActive) info->bootable |= PART_BOOTABLE;
  snprintf(info->uuid, sizeof info->uuid, "%08x-%02x", signature, part);
}

// Slots of the first record have the numbers 1 to 4 even when empty, so the first logical
// partition is always 5. Later records number only used entries that aren't extended.
int part_get_info_dos(blk_desc *desc, int part, disk_partition *info) {
  RecordReader reader{desc};
  lbaint_t sector = 0, chain = 0;
  u32 signature = 0;
  for (int number = 1;;) {
    if (number > kMostPartitions) return reader.nested_too_deeply(), -1;
    auto record = reader.read(sector);
    if (!record) return record.error();
    if (!has_magic(*record)) return complain_about_magic(*record), -1;
    const bool first = sector == 0;
    if (first) signature = record->signature;

    for (const dos_partition &entry : record->entries) {
      bool counts = entry.sys_ind && (first || !is_extended(entry));
      // An entry with an invalid indicator keeps its number but isn't returned.
      if (counts && number == part && has_valid_indicator(entry)) {
        fill_info(desc, part, sector, signature, entry, info);
        return 0;
      }
      if (first || counts) ++number;
    }

    const dos_partition *next = std::ranges::find_if(record->entries, is_extended);
    if (next == std::end(record->entries)) {
      // The caller asked for DOS partitions without testing for such a table, and the disk has a file system instead.
      return classify(*record) == RecordKind::kFatBootSector ? part_get_info_whole_disk(desc, info) : -1;
    }
    if (number > part) return -1;  // the rest of the chain has higher numbers
    // Links in later records are relative to the extended partition, not to the record they are
    // in. If the first record links to 1000 and the next one has start4 5000, the third is at
    // 6000.
    sector = chain + next->start4;
    if (!chain) chain = sector;
  }
}

void print_entry(int number, lbaint_t sector, u32 signature, const dos_partition &entry) {
  bool boots = entry.boot_ind == kActive || entry.sys_ind == kEfiSystemPartition;
  printf("%3d\t%-10llu\t%-10llu\t%08x-%02x\t%02x%s%s\n", number, sector + entry.start4, lbaint_t(entry.size4),
         signature, number, entry.sys_ind, is_extended(entry) ? " Extd" : "", boots ? " Boot" : "");
}

// Prints the partitions that part_get_info_dos() finds, and also those in further extended entries of a record.
void part_print_dos(blk_desc *desc) {
  struct Link {
    lbaint_t sector, chain;
  };
  // The stack can't overflow: 1 + 256 * 3 = 769 links.
  constexpr size_t kMostLinks = 3 * kMostRecords + 1;  // each record removes one and may add four
  // Zeroed memory already holds the first link, to sector 0 without a chain, so the loop can start
  // with one link.
  auto pending = HeapPtr<Link>::zeroed(kMostLinks);
  if (!pending) return;
  printf("Part\tStart Sector\tNum Sectors\tUUID\t\tType\n");

  RecordReader reader{desc};
  u32 signature = 0;
  int number = 1;
  for (size_t links = 1; links;) {
    auto [sector, chain] = pending[--links];
    auto record = reader.read(sector);
    // At the limit every further read would fail too, whereas an unreadable record only loses its
    // own branch.
    if (reader.gave_up()) return;
    if (!record) continue;
    if (classify(*record) != RecordKind::kPartitionTable) {
      complain_about_magic(*record);
      continue;
    }
    const bool first = sector == 0;
    if (first) signature = record->signature;
    for (const dos_partition &entry : record->entries) {
      bool counts = entry.sys_ind && (first || !is_extended(entry));
      if (counts) print_entry(number, sector, signature, entry);
      if (first || counts) ++number;
    }
    // Pushed backwards, so that the first extended entry is popped first and its partitions get
    // the numbers that the lookup uses.
    for (int i = 3; i >= 0; --i) {
      if (!is_extended(record->entries[i])) continue;
      lbaint_t next = chain + record->entries[i].start4;
      pending[links++] = {next, chain ? chain : next};
    }
  }
}

int part_test_dos(blk_desc *desc) {
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block || blk_dread(desc, 0, 1, block.get()) != 1 || is_valid_dos_buf(block.get())) return -1;
  u32 signature = reinterpret_cast<const BootRecord *>(block.get())->signature;
  // A zero signature counts as none, and one stored earlier stays.
  if (desc->sig_type == SIG_TYPE_NONE && signature) {
    desc->sig_type = SIG_TYPE_MBR;
    desc->mbr_sig = signature;
  }
  return 0;
}

}  // namespace

int is_valid_dos_buf(const void *buffer) {
  return classify(*static_cast<const BootRecord *>(buffer)) == RecordKind::kPartitionTable ? 0 : -1;
}

// Returns -1 if the buffer isn't a partition table, and 1 if memory or the write fails.
int write_mbr_sector(blk_desc *desc, const void *buffer) {
  if (is_valid_dos_buf(buffer)) return -1;
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block) return 1;
  // Only 512 bytes come from the buffer; with blocks of 4096 bytes, the other 3584 are written as
  // zeros.
  memset(block.get(), 0, desc->blksz);
  memcpy(block.get(), buffer, sizeof(BootRecord));
  if (blk_dwrite(desc, 0, 1, block.get()) != 1) {
    printf("%s: failed writing '%s' (1 blks at 0x0)\n", "write_mbr_sector", "MBR");
    return 1;
  }
  // Must follow the write, as it detects the table again from the disk.
  part_changed(desc);
  return 0;
}

// Has to be tested after order1_efi: the protective record of a GUID table also passes
// part_test_dos().
PART_DRIVER(order2_dos) = {
    .name = "DOS",
    .part_type = PART_TYPE_DOS,
    .max_entries = 8,
    .get_info = part_get_info_dos,
    .print = part_print_dos,
    .test = part_test_dos,
};

}  // namespace tarn
