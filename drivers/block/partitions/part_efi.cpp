// Reading GUID partition tables.
#include <algorithm>
#include <cstring>

#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/gpt_format.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "lib/text/uuid.h"

namespace tarn {
namespace {

// Recognises GUID partition tables by the protective entry in block 0, checks their two copies and
// looks up partitions by number. read_gpt_copy() validates one copy, and read_gpt() chooses
// between them. The first lookup stores the position and number of the entries in desc->table, so
// that later ones read a single block without computing checksums again. Printing and
// get_disk_guid() validate the table on each call.
constexpr u8 kProtective = 0xee;
constexpr u8 kNoGuid[16] = {};
constexpr u8 kSystemPartition[16] = {0x28, 0x73, 0x2a, 0xc1, 0x1f, 0xf8, 0xd2, 0x11,
                                     0xba, 0x4b, 0x00, 0xa0, 0xc9, 0x3e, 0xc9, 0x3b};
constexpr u32 kMostEntries = 4096;  // 128 are usual; limited, because checking a table reads them all

bool same_guid(const u8 (&a)[16], const u8 (&b)[16]) { return !memcmp(a, b, 16); }

// Reads small pieces, which the block cache keeps, because tables are read again and again.
bool read_blocks(blk_desc *desc, lbaint_t start, lbaint_t count, u8 *buffer) {
  constexpr lbaint_t kPiece = 8;
  for (lbaint_t piece; count; start += piece, count -= piece, buffer += piece * desc->blksz) {
    // The loop header advances by the piece just read: 34 blocks are read as 8, 8, 8, 8 and 2.
    piece = std::min(count, kPiece);
    if (blk_dread(desc, start, piece, buffer) != piece) return false;
  }
  return true;
}

// Prefers the disk GUID and falls back to the signature in block 0, at the offset of
// BootRecord::signature. The first one found stays until sig_type is reset.
void remember_signature(blk_desc *desc, const gpt_header &header) {
  if (desc->sig_type != SIG_TYPE_NONE) return;
  if (!same_guid(header.disk_guid, kNoGuid)) {
    desc->sig_type = SIG_TYPE_GUID;
    memcpy(desc->guid_sig, header.disk_guid, sizeof desc->guid_sig);
    return;
  }
  constexpr size_t kSignature = 440;
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  le32 signature;
  if (!block || blk_dread(desc, 0, 1, block.get()) != 1) return;
  memcpy(static_cast<void *>(&signature), block.get() + kSignature, sizeof signature);
  if (!signature) return;
  desc->sig_type = SIG_TYPE_MBR;
  desc->mbr_sig = signature;
}

bool is_used(const gpt_entry &entry) { return !same_guid(entry.partition_type_guid, kNoGuid); }

// Keeps the low byte of each 16-bit unit and puts a dot for whatever isn't printable ASCII, so
// 0xe9 becomes '.'. Names are cut after 31 characters; part_get_info_by_name() compares with this
// form.
void read_name(const gpt_entry &entry, char (&name)[PART_NAME_LEN]) {
  size_t length = 0;
  for (u16 unit : entry.partition_name) {
    u8 c = u8(unit);
    if (!c || length == sizeof name - 1) break;
    name[length++] = c >= ' ' && c < 0x7f ? char(c) : '.';
  }
  name[length] = '\0';
}

int complain(blk_desc *desc) {
  printf("** Can't read the partition table of %s %d **\n", blk_get_uclass_name(desc->uclass_id), desc->devnum);
  // The negative count makes count_entries() return at once, so that a failing disk isn't read,
  // and the message not printed, for every partition number.
  desc->table = {.state = partition_table::kUnreadable, .gpt_entries = -EIO};  // until the next blk_probe()
  return -EIO;
}

// Reads the primary copy or, if that isn't valid, the backup. If neither is valid, returns -EIO if one of them couldn't
// be read, as that one may be intact.
int read_gpt(blk_desc *desc, GptTable *table) {
  GptCopy first = read_gpt_copy(desc, GPT_PRIMARY_PARTITION_TABLE_LBA, table);
  if (first == GptCopy::kGood) return 0;
  // On a disk without blocks, lba - 1 wraps round to a huge number, which read_gpt_copy() rejects
  // as out of range.
  GptCopy second = read_gpt_copy(desc, desc->lba - 1, table);
  if (second == GptCopy::kGood) return 0;
  return first == GptCopy::kUnreadable || second == GptCopy::kUnreadable ? complain(desc) : -EINVAL;
}

// Counts only once: checking a copy takes time, and callers ask for each possible partition in turn.
int count_entries(blk_desc *desc) {
  // Zero means not counted yet, so a result must never be 0. Errors are kept as well.
  if (desc->table.gpt_entries) return desc->table.gpt_entries;
  GptTable gpt;
  int entries = read_gpt(desc, &gpt);
  if (!entries) {
    desc->table.gpt_start = gpt.header.partition_entry_lba;
    // Drops unused entries at the end only. If 1, 2 and 5 of 128 are used, the count is 5, and the
    // lookup rejects 3 and 4 itself. An empty table gives 1, which keeps it apart from "not
    // counted".
    entries = int(gpt.header.num_partition_entries);
    while (entries > 1 && !is_used(gpt.entries[entries - 1])) entries--;
  }
  return desc->table.gpt_entries = entries;
}

// Looks at block 0 only. A disk with a protective entry is thus taken as EFI even if both copies
// of its table are damaged.
int part_test_efi(blk_desc *desc) {
  constexpr size_t kRecords = 446, kRecordSize = 16, kType = 4, kStart = 8, kMagic = 510;
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block || blk_dread(desc, 0, 1, block.get()) != 1) return -1;
  if (block[kMagic] != 0x55 || block[kMagic + 1] != 0xaa) return -1;
  // Visits four records, as 446 + 4 * 16 = 510, where the magic begins.
  for (size_t at = kRecords; at < kMagic; at += kRecordSize) {
    le32 start;
    memcpy(static_cast<void *>(&start), &block[at + kStart], sizeof start);
    if (block[at + kType] == kProtective && start == 1) return 0;
  }
  return -1;
}

int part_get_info_efi(blk_desc *desc, int part, disk_partition *info) {
  if (part < 1) return -EINVAL;
  const int entries = count_entries(desc);
  if (entries < 0) return entries;
  if (part > entries) return -1;
  // With four entries to a block, part 6 has index 5: slot 1 of the second block of entries.
  const ulong index = ulong(part - 1), in_block = desc->blksz / GPT_ENTRY_SIZE;
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block || blk_dread(desc, desc->table.gpt_start + index / in_block, 1, block.get()) != 1) return complain(desc);
  const gpt_entry &entry = reinterpret_cast<const gpt_entry *>(block.get())[index % in_block];
  lbaint_t start = entry.starting_lba, end = entry.ending_lba;
  // The last block is inclusive, hence `end >= lba` here and the + 1 below: 2048 to 4095 are 2048
  // blocks.
  if (!is_used(entry) || start > end || end >= desc->lba) return -1;

  *info = {.start = start, .size = end - start + 1, .blksz = desc->blksz};
  read_name(entry, info->name);
  strlcpy(info->type, BOOT_PART_TYPE, sizeof info->type);
  if (same_guid(entry.partition_type_guid, kSystemPartition)) info->bootable |= PART_EFI_SYSTEM_PARTITION;
  if (entry.attributes & kLegacyBootable) info->bootable |= PART_BOOTABLE;
  uuid_bin_to_str(entry.unique_partition_guid, info->uuid, UUID_STR_FORMAT_GUID);
  uuid_bin_to_str(entry.partition_type_guid, info->type_guid, UUID_STR_FORMAT_GUID);
  return 0;
}

void part_print_efi(blk_desc *desc) {
  GptTable table;
  // Reads the whole table rather than the stored count, since the header and all entries are
  // needed at once.
  if (read_gpt(desc, &table)) return;
  printf("Part\tStart LBA\tEnd LBA\t\tName\n\tAttributes\n\tType GUID\n\tPartition GUID\n");
  for (u32 i = 0; i < table.header.num_partition_entries; ++i) {
    const gpt_entry &entry = table.entries[i];
    if (!is_used(entry)) continue;
    char name[PART_NAME_LEN];
    read_name(entry, name);
    printf("%3d\t0x%08llx\t0x%08llx\t\"%s\"\n", i + 1, u64(entry.starting_lba), u64(entry.ending_lba), name);
    printf("\tattrs:\t0x%016llx\n", u64(entry.attributes));
    printf("\ttype:\t%pUl\n\t\t(%pUs)\n", entry.partition_type_guid, entry.partition_type_guid);
    printf("\tguid:\t%pUl\n", entry.unique_partition_guid);
  }
}

}  // namespace

// The checksum is defined with its own field as zero, so the part up to there comes from a changed
// copy. The rest comes from the block, because header_size may exceed the struct. header_size must
// be at least kBehindCrc, or the subtraction wraps round, and at most the block's size.
u32 gpt_header_crc(const gpt_header &header, ByteView block) {
  constexpr size_t kBehindCrc = offsetof(gpt_header, reserved1);
  gpt_header without_crc = header;
  without_crc.header_crc32 = 0;
  u32 crc = crc32(0, &without_crc, kBehindCrc);
  return crc32(crc, block.data() + kBehindCrc, header.header_size - kBehindCrc);
}

bool is_valid_gpt_header(const blk_desc *desc, u64 lba, ByteView block) {
  if (block.size() < sizeof(gpt_header)) return false;
  const auto &header = *reinterpret_cast<const gpt_header *>(block.data());
  // The order matters: both limits of header_size must hold before gpt_header_crc() uses it.
  // my_lba ties a header to its place, so a primary header copied to the last block isn't valid.
  // count_entries() relies on the number of entries not being zero.
  return !memcmp(header.signature, "EFI PART", sizeof header.signature) && header.header_size >= sizeof(gpt_header) &&
         header.header_size <= block.size() && gpt_header_crc(header, block) == header.header_crc32 &&
         header.my_lba == lba && header.first_usable_lba <= desc->lba && header.last_usable_lba <= desc->lba &&
         header.sizeof_partition_entry == GPT_ENTRY_SIZE && header.num_partition_entries &&
         header.num_partition_entries <= kMostEntries;
}

// Fills `table` only for kGood; otherwise it is left as it was.
GptCopy read_gpt_copy(blk_desc *desc, u64 lba, GptTable *table) {
  if (lba >= desc->lba) return GptCopy::kDamaged;
  HeapPtr<u8> block = allocate_blocks(desc, 1);
  if (!block || blk_dread(desc, lba, 1, block.get()) != 1) return GptCopy::kUnreadable;
  const auto &header = *reinterpret_cast<const gpt_header *>(block.get());
  if (!memcmp(header.signature, "IGNOREME", sizeof header.signature)) return GptCopy::kSkipped;
  if (!is_valid_gpt_header(desc, lba, bytes_at(block.get(), desc->blksz))) return GptCopy::kDamaged;
  remember_signature(desc, header);

  lbaint_t blocks = gpt_entries_blocks(desc, header);
  // Compares by subtraction, because a sum with a huge partition_entry_lba could wrap round. On a
  // disk of 1000 blocks, 32 blocks from 990 fail, as only 10 are left.
  if (header.partition_entry_lba > desc->lba || blocks > desc->lba - header.partition_entry_lba)
    return GptCopy::kDamaged;
  HeapPtr<u8> entries = allocate_blocks(desc, blocks);
  if (!entries || !read_blocks(desc, header.partition_entry_lba, blocks, entries.get())) return GptCopy::kUnreadable;
  // Covers just the entries, not the padding in their last block.
  if (crc32(0, entries.get(), gpt_entries_size(header)) != header.partition_entry_array_crc32) return GptCopy::kDamaged;
  table->header = header;
  // Hands the buffer over without copying; the table now owns it.
  table->entries.reset(reinterpret_cast<gpt_entry *>(entries.release()));
  return GptCopy::kGood;
}

// `guid` needs room for 36 characters and the terminator.
int get_disk_guid(blk_desc *desc, char *guid) {
  GptTable table;
  if (int error = read_gpt(desc, &table)) return error;
  uuid_bin_to_str(table.header.disk_guid, guid, UUID_STR_FORMAT_GUID);
  return 0;
}

// The search by name asks for every number up to max_entries; those above the stored count cost no
// read.
PART_DRIVER(order1_efi) = {
    .name = "EFI",
    .part_type = PART_TYPE_EFI,
    .max_entries = GPT_ENTRY_NUMBERS,
    .get_info = part_get_info_efi,
    .print = part_print_efi,
    .test = part_test_efi,
};

}  // namespace tarn
