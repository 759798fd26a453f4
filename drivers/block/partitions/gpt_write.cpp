// Writing, checking and repairing GUID partition tables. At any time during a change, one complete copy is on the disk,
// so that a power cut leaves the old table or the new one.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/gpt_format.h"
#include "drivers/core/device.h"
#include "drivers/rng/random_uuid.h"
#include "lib/error_codes.h"
#include "lib/text/uuid.h"

namespace tarn {
namespace {

// Builds partition tables in memory, checks them and writes them as two copies, each with a header
// and an array of entries. New tables come from a list of partitions or from a ready image;
// repairs derive a lost copy from the remaining one. All of these go through write_one_gpt_table,
// which recalculates the header's checksum, so headers can be altered freely before that. Checks
// that can refuse a new table come before the first write, and the first block of the disk is
// written last. Afterwards part_changed is called even if writing failed, because the disk may
// have been altered in part.
constexpr u32 kRevision = 0x00010000;
// 128 entries of 128 bytes are 16384 bytes, which fill all 32 blocks of 512 bytes but only 4
// blocks of 4096 bytes.
constexpr u64 kEntriesArea = 32;  // blocks set aside for the entries at each end of the disk
constexpr u8 kBasicData[16] = {0xa2, 0xa0, 0xd0, 0xeb, 0xe5, 0xb9, 0x33, 0x44,
                               0x87, 0xc0, 0x68, 0xb6, 0xb7, 0x26, 0x99, 0xc7};

bool write_blocks(blk_desc *desc, lbaint_t start, lbaint_t count, const void *data) {
  // Catches short writes as well as error codes, which blk_dwrite returns as huge unsigned
  // numbers.
  return blk_dwrite(desc, start, count, data) == count;
}

// Returns a block that contains the header with its checksum.
HeapPtr<u8> seal_header(const blk_desc *desc, gpt_header header) {
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block) return block;
  // The whole block goes to the disk, so the part behind the 92 bytes of the header must not
  // contain leftovers from the heap.
  memset(block.get(), 0, desc->blksz);
  header.header_size = sizeof header;
  // The checksum covers its own field, which has to be zero during the calculation.
  header.header_crc32 = 0;
  header.header_crc32 = crc32(0, &header, sizeof header);
  memcpy(block.get(), &header, sizeof header);
  return block;
}

// Writes the header last, because it makes the entries valid.
int write_one_gpt_table(blk_desc *desc, const gpt_header &header, const gpt_entry *entries) {
  // Allocated before anything is written, so running out of memory leaves this copy untouched.
  HeapPtr<u8> block = seal_header(desc, header);
  if (!block) return -ENOMEM;
  // Whole blocks are written, so `entries` must be readable up to the end of its last block, even
  // beyond the last entry.
  bool written = write_blocks(desc, header.partition_entry_lba, gpt_entries_blocks(desc, header), entries) &&
                 write_blocks(desc, header.my_lba, 1, block.get());
  return written ? 0 : -EIO;
}

gpt_header prepare_backup_gpt_header(gpt_header header) {
  std::swap(header.my_lba, header.alternate_lba);
  // The backup's entries lie between the last usable block and the backup header. On a new table
  // for 1000 blocks of 512 bytes, the last usable block is 966, the entries take 967 to 998 and
  // the header is in 999.
  header.partition_entry_lba = header.last_usable_lba + 1;
  return header;
}

// Writes both copies. The one in use is only overwritten when the other one is complete.
int write_both_copies(blk_desc *desc, const gpt_header &primary, const gpt_entry *entries) {
  const gpt_header backup = prepare_backup_gpt_header(primary);
  GptTable present;
  bool primary_in_use = read_gpt_copy(desc, GPT_PRIMARY_PARTITION_TABLE_LBA, &present) == GptCopy::kGood;
  // If the primary copy isn't valid, the backup may be the only one left, so the primary is then
  // written first.
  const gpt_header &first = primary_in_use ? backup : primary, &second = primary_in_use ? primary : backup;
  if (int err = write_one_gpt_table(desc, first, entries)) return err;
  return write_one_gpt_table(desc, second, entries);
}

struct LegacyPartition {
  u8 boot_ind, head, sector, cyl;
  u8 sys_ind, end_head, end_sector, end_cyl;
  le32 start_sect, nr_sects;
};

struct LegacyMbr {
  u8 boot_code[440];
  le32 unique_mbr_signature;
  le16 unknown;
  LegacyPartition partition_record[4];
  le16 signature;
};
// The struct is laid directly over the block read from the disk: 440 + 4 + 2 + 4 * 16 + 2 = 512
// bytes.
static_assert(sizeof(LegacyMbr) == 512);

// Keeps the boot code. If the disk had another kind of table, this single write is what replaces it with the GPT.
int write_protective_mbr(blk_desc *desc) {
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block) return -ENOMEM;
  if (blk_dread(desc, 0, 1, block.get()) != 1) return -EIO;
  auto &mbr = *reinterpret_cast<LegacyMbr *>(block.get());
  LegacyMbr fresh{};
  memcpy(fresh.boot_code, mbr.boot_code, sizeof fresh.boot_code);
  // One record of type 0xee covers everything behind the first block. Its 32-bit size is capped: a
  // disk of 1000 blocks gives 999, one with more than 2^32 blocks gives 0xffffffff.
  fresh.partition_record[0] = {
      .sys_ind = 0xee, .start_sect = 1, .nr_sects = u32(std::min<u64>(desc->lba - 1, 0xffffffff))};
  fresh.signature = 0xaa55;
  // Replaces only the first 512 bytes; with larger blocks, the rest of the block is written back
  // as it was read.
  mbr = fresh;
  return write_blocks(desc, 0, 1, block.get()) ? 0 : -EIO;
}

// Writes a protective MBR if the first block is empty or damaged, because the GPT isn't found without one. A first
// block with a boot signature is kept, as it may belong to another system.
int repair_protective_mbr(blk_desc *desc) {
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block) return -ENOMEM;
  if (blk_dread(desc, 0, 1, block.get()) != 1) return -EIO;
  return reinterpret_cast<LegacyMbr *>(block.get())->signature == 0xaa55 ? 0 : write_protective_mbr(desc);
}

int write_gpt_table(blk_desc *desc, gpt_header &header, const gpt_entry *entries) {
  // Must be set before the copies are made, as the backup header takes it over from this one.
  header.partition_entry_array_crc32 = crc32(0, entries, gpt_entries_size(header));
  int err = write_both_copies(desc, header, entries);
  if (!err) err = write_protective_mbr(desc);
  part_changed(desc);
  return err;
}

int gpt_fill_header(const blk_desc *desc, gpt_header *header, const char *str_guid) {
  u64 entries_lba = partition_entries_offset(desc);
  // Requires room for one usable block. With blocks of 512 bytes and entries at block 2, the
  // minimum is 2 + 2 * 33 = 68 blocks, and then both the first and the last usable block are 34.
  if (desc->lba < entries_lba + 2 * (kEntriesArea + 1)) return -ENOSPC;
  *header = {.signature = {'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'},
             .revision = kRevision,
             .header_size = sizeof *header,
             .my_lba = GPT_PRIMARY_PARTITION_TABLE_LBA,
             .alternate_lba = desc->lba - 1,
             .first_usable_lba = entries_lba + kEntriesArea,
             .last_usable_lba = desc->lba - 2 - kEntriesArea,
             .partition_entry_lba = entries_lba,
             .num_partition_entries = GPT_ENTRY_NUMBERS,
             .sizeof_partition_entry = GPT_ENTRY_SIZE};
  return uuid_str_to_bin(str_guid, header->disk_guid, UUID_STR_FORMAT_GUID) ? -1 : 0;
}

int set_guid(const char *text, u8 (&guid)[16]) {
  return uuid_str_to_bin(text, guid, UUID_STR_FORMAT_GUID) ? -EINVAL : 0;
}

// Ends are inclusive: 34 to 99 and 100 to 199 don't overlap, as 100 <= 99 is false, but 34 to 100
// and 100 to 199 do.
bool overlap(u64 a_start, u64 a_end, u64 b_start, u64 b_end) { return a_start <= b_end && b_start <= a_end; }

// Determines the partition's first and last block; both belong to it.
int place(const blk_desc *desc, const gpt_header &header, const disk_partition &partition, bool last, u64 next_free,
          gpt_entry *entry) {
  u64 start = partition.start ? partition.start : next_free, end;
  // Size 0 means the rest of the disk, which only the last partition can take.
  if (!partition.size && !last) return -EINVAL;
  if (!partition.size) end = header.last_usable_lba;
  else if (__builtin_add_overflow(start, partition.size - 1, &end)) return -E2BIG;
  // start > end happens if the last partition asks for the rest of the disk and nothing is left.
  if (end > header.last_usable_lba || start > end) return -E2BIG;
  u64 entries_end = header.partition_entry_lba + gpt_entries_blocks(desc, header) - 1;
  // An explicit start may lie before the first usable block, so it is compared with the blocks
  // that the header and the entries really occupy.
  if (overlap(start, end, header.my_lba, header.my_lba) || overlap(start, end, header.partition_entry_lba, entries_end))
    return -ENOSPC;
  entry->starting_lba = start;
  entry->ending_lba = end;
  return 0;
}

int fill_entry(const disk_partition &partition, gpt_entry *entry) {
  memcpy(entry->partition_type_guid, kBasicData, sizeof kBasicData);
  // Without a type of its own, the partition keeps the basic data type copied above. The unique
  // GUID has no such default, so text that can't be parsed is an error.
  if (partition.type_guid[0])
    if (int err = set_guid(partition.type_guid, entry->partition_type_guid)) return err;
  if (int err = set_guid(partition.uuid, entry->unique_partition_guid)) return err;
  entry->attributes = partition.bootable & PART_BOOTABLE ? kLegacyBootable : 0;
  // The cast to u8 prevents sign extension: where char is signed, the byte 0xe9 would otherwise
  // become 0xffe9. The terminator isn't copied; the caller has zeroed the entry.
  for (size_t i = 0; i < sizeof partition.name && partition.name[i]; ++i)
    entry->partition_name[i] = u8(partition.name[i]);
  return 0;
}

int gpt_fill_pte(const blk_desc *desc, const gpt_header &header, gpt_entry *entries, const disk_partition *partitions,
                 int parts) {
  if (parts > GPT_ENTRY_NUMBERS) return -E2BIG;
  u64 next_free = header.first_usable_lba;
  for (int i = 0; i < parts; ++i) {
    gpt_entry &entry = entries[i];
    if (int err = place(desc, header, partitions[i], i == parts - 1, next_free, &entry)) return err;
    if (int err = fill_entry(partitions[i], &entry)) return err;
    // Comparing with the earlier entries is enough, since each pair is checked when its later
    // member is placed.
    for (const gpt_entry &other : std::span(entries, i))
      if (overlap(entry.starting_lba, entry.ending_lba, other.starting_lba, other.ending_lba)) return -ENOSPC;
    // Follows the previous partition in the list, not the highest one on the disk, so mixing
    // explicit and automatic starts can end in -ENOSPC.
    next_free = entry.ending_lba + 1;
  }
  return 0;
}

// Returns the first of the blocks where the entries of a lost primary copy can be written without overwriting a
// partition, or 0 if there is no such space.
u64 find_room_for_entries(const blk_desc *desc, const gpt_header &header) {
  // Tries the configured place first, then block 2. 32 blocks of entries at block 2 end before
  // block 34, so they fit if the first usable block is 34 or later.
  for (u64 lba : {partition_entries_offset(desc), GPT_PRIMARY_PARTITION_TABLE_LBA + 1})
    if (lba + gpt_entries_blocks(desc, header) <= header.first_usable_lba) return lba;
  return 0;
}

int restore_primary(blk_desc *desc, const GptTable &backup) {
  gpt_header header = backup.header;
  std::swap(header.my_lba, header.alternate_lba);
  // The backup's header points to the backup's own entries, so the place for the primary's has to
  // be found anew.
  header.partition_entry_lba = find_room_for_entries(desc, header);
  // After the swap, my_lba is what the backup named as its counterpart; a primary copy is only
  // written if that is block 1.
  if (header.my_lba != GPT_PRIMARY_PARTITION_TABLE_LBA || !header.partition_entry_lba) return -ENOSPC;
  return write_one_gpt_table(desc, header, backup.entries.get());
}

int restore_backup(blk_desc *desc, const GptTable &primary) {
  gpt_header header = prepare_backup_gpt_header(primary.header);
  u64 entries_end = header.partition_entry_lba + gpt_entries_blocks(desc, header);
  // The entries must end before the backup header, and the header must lie on this device. It goes
  // where the primary says, which on a disk copied from a smaller one isn't the last block.
  if (entries_end > header.my_lba || header.my_lba >= desc->lba) return -ENOSPC;
  return write_one_gpt_table(desc, header, primary.entries.get());
}

}  // namespace

u64 partition_entries_offset(const blk_desc *desc) {
  // The cast keeps offsets of 2 GiB and more from turning into huge 64-bit numbers through sign
  // extension.
  u64 bytes = u32(ofnode_conf_read_int("q-tarn,efi-partition-entries-offset", 0));
  // Rounds up to whole blocks, and to at least block 2, behind the header. With blocks of 512
  // bytes, 0 and 1024 both give 2, and 1025 gives 3.
  return std::max<u64>((bytes + desc->blksz - 1) / desc->blksz, GPT_PRIMARY_PARTITION_TABLE_LBA + 1);
}

int gpt_restore(blk_desc *desc, const char *str_disk_guid, const disk_partition *partitions, int parts_count) {
  gpt_header header;
  if (int err = gpt_fill_header(desc, &header, str_disk_guid)) return err;
  lbaint_t blocks = gpt_entries_blocks(desc, header);
  HeapPtr<u8> buffer = allocate_blocks(desc, blocks);
  if (!buffer) return -ENOMEM;
  // Clears unused entries, the ends of names and the padding of the last block. The checksum
  // covers all 128 entries, not just those in use.
  memset(buffer.get(), 0, blocks * desc->blksz);
  auto *entries = reinterpret_cast<gpt_entry *>(buffer.get());
  // Everything is laid out in memory first, so a partition that can't be placed leaves the disk as
  // it was.
  if (int err = gpt_fill_pte(desc, header, entries, partitions, parts_count)) return err;
  return write_gpt_table(desc, header, entries);
}

// Compares only what both copies have in common. Their positions differ by design, and so do the
// header checksums.
static bool is_same_table(const gpt_header &one, const gpt_header &other) {
  return one.partition_entry_array_crc32 == other.partition_entry_array_crc32 &&
         !memcmp(one.disk_guid, other.disk_guid, sizeof one.disk_guid) &&
         one.first_usable_lba == other.first_usable_lba && one.last_usable_lba == other.last_usable_lba;
}

int gpt_repair_headers(blk_desc *desc) {
  GptTable primary, backup;
  GptCopy first = read_gpt_copy(desc, GPT_PRIMARY_PARTITION_TABLE_LBA, &primary);
  GptCopy second = read_gpt_copy(desc, desc->lba - 1, &backup);
  // If the disk was copied from a smaller one, the backup copy is where the smaller disk ended.
  if (first == GptCopy::kGood && second != GptCopy::kGood)
    second = read_gpt_copy(desc, primary.header.alternate_lba, &backup);
  if (first != GptCopy::kGood && second != GptCopy::kGood) return -1;
  // If the copies differ, the primary counts, so don't replace it with the backup just because it can't be read now.
  if (first == GptCopy::kUnreadable) return -EIO;
  int err = 0;
  bool differ = first == GptCopy::kGood && second == GptCopy::kGood && !is_same_table(primary.header, backup.header);
  // If the second copy isn't good, the first one must be, as the case of two bad copies has
  // returned above. So `primary` is filled whenever it is used here.
  if (second != GptCopy::kGood || differ) err = restore_backup(desc, primary);
  else if (first == GptCopy::kDamaged) err = restore_primary(desc, backup);
  if (!err) err = repair_protective_mbr(desc);
  part_changed(desc);
  return err;
}

int gpt_verify_headers(blk_desc *desc, GptTable *table) {
  GptTable primary;
  if (read_gpt_copy(desc, GPT_PRIMARY_PARTITION_TABLE_LBA, &primary) != GptCopy::kGood) return -1;
  // A valid primary isn't enough: on a disk that has become larger, it still names the old end as
  // the place of the backup.
  if (primary.header.alternate_lba != desc->lba - 1) return -1;
  return read_gpt_copy(desc, desc->lba - 1, table) == GptCopy::kGood ? 0 : -1;
}

int gpt_verify_partitions(blk_desc *desc, const disk_partition *partitions, int parts, GptTable *table) {
  if (int err = gpt_verify_headers(desc, table)) return err;
  for (int i = 0; i < parts; ++i) {
    // Keeps the index within the entries that were read, as a table may have fewer than 128.
    if (u32(i) >= table->header.num_partition_entries) {
      log_err(LOGC_NONE, "More partitions than allowed!\n");
      return -1;
    }
    const gpt_entry &entry = table->entries[i];
    const disk_partition &wanted = partitions[i];
    // One element more than the longest name, so that a name of 36 characters is terminated too.
    char name[std::size(entry.partition_name) + 1] = {};
    for (size_t c = 0; c < std::size(entry.partition_name) && entry.partition_name[c]; ++c)
      name[c] = char(entry.partition_name[c]);
    if (strncmp(name, wanted.name, sizeof wanted.name)) {
      log_err(LOGC_NONE, "Partition name: %s does not match %s!\n", name, wanted.name);
      return -1;
    }
    u64 size = entry.ending_lba - entry.starting_lba + 1;
    // If the last partition was requested with size 0, whatever size it got is accepted.
    if (size != wanted.size && (i != parts - 1 || wanted.size)) {
      log_err(LOGC_NONE, "Partition %s size: %llu does not match %llu!\n", name, size, wanted.size);
      return -1;
    }
    // Start 0 left the position to the layout, so there is nothing to compare. The start is also
    // not compared if the last partition took the rest of the disk.
    if (size == wanted.size && wanted.start && wanted.start != entry.starting_lba) {
      log_err(LOGC_NONE, "Partition %s start: %llu does not match %llu!\n", name, u64(entry.starting_lba),
              wanted.start);
      return -1;
    }
  }
  return 0;
}

// Returns the partition entries in an image, null unless the image contains a complete and valid table.
static const gpt_entry *entries_in_image(const blk_desc *desc, ByteView image) {
  // The header is in the second block, so the image needs at least two.
  if (image.size() < 2 * desc->blksz) return nullptr;
  ByteView block = image.subspan(desc->blksz, desc->blksz);
  if (!is_valid_gpt_header(desc, GPT_PRIMARY_PARTITION_TABLE_LBA, block)) return nullptr;
  const auto &header = *reinterpret_cast<const gpt_header *>(block.data());
  lbaint_t blocks = gpt_entries_blocks(desc, header), in_image = image.size() / desc->blksz;
  // The first comparison keeps the subtraction from wrapping around. In an image of 34 blocks with
  // entries at block 2, 32 blocks just fit.
  if (header.partition_entry_lba > in_image || blocks > in_image - header.partition_entry_lba) return nullptr;
  const std::byte *entries = image.data() + header.partition_entry_lba * desc->blksz;
  bool intact = crc32(0, entries, gpt_entries_size(header)) == header.partition_entry_array_crc32;
  // The result points into the image and is valid only as long as the caller's buffer.
  return intact ? reinterpret_cast<const gpt_entry *>(entries) : nullptr;
}

int is_valid_gpt_buf(blk_desc *desc, const void *buffer, size_t size) {
  return entries_in_image(desc, bytes_at(buffer, size)) ? 0 : -1;
}

int write_mbr_and_gpt_partitions(blk_desc *desc, const void *buffer, size_t size) {
  const gpt_entry *entries = entries_in_image(desc, bytes_at(buffer, size));
  if (!entries) return -1;
  const auto &header = *reinterpret_cast<const gpt_header *>(static_cast<const u8 *>(buffer) + desc->blksz);
  const gpt_header backup = prepare_backup_gpt_header(header);
  // Checked before any write: the image may have been made for a larger disk, where its backup
  // would lie beyond the end of this one.
  bool fits = backup.my_lba < desc->lba && backup.partition_entry_lba <= backup.my_lba &&
              gpt_entries_blocks(desc, header) <= backup.my_lba - backup.partition_entry_lba;
  if (!fits) return -1;
  // Unlike write_protective_mbr, this replaces the whole first block with the image's, boot code
  // included.
  bool written = !write_both_copies(desc, header, entries) && write_blocks(desc, 0, 1, buffer);
  part_changed(desc);
  // -1 above means that nothing was written; 1 means that writing failed and the disk may have
  // been changed in part.
  return written ? 0 : 1;
}

}  // namespace tarn
