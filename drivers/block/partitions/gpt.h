// GUID partition tables: a header and an array of entries near the start of the disk, and a backup copy at its end.
#pragma once

#include "common/heap/owner.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"

namespace tarn {

constexpr int GPT_ENTRY_NUMBERS = 128;
constexpr int GPT_ENTRY_SIZE = 128;
constexpr u64 GPT_PRIMARY_PARTITION_TABLE_LBA = 1;

struct gpt_header {
  char signature[8];
  le32 revision;
  le32 header_size;
  le32 header_crc32;
  le32 reserved1;
  le64 my_lba, alternate_lba;
  le64 first_usable_lba, last_usable_lba;
  u8 disk_guid[16];
  le64 partition_entry_lba;
  le32 num_partition_entries;
  le32 sizeof_partition_entry;
  le32 partition_entry_array_crc32;
};
static_assert(sizeof(gpt_header) == 92);

struct gpt_entry {
  u8 partition_type_guid[16];
  u8 unique_partition_guid[16];
  le64 starting_lba, ending_lba;  // both belong to the partition
  le64 attributes;
  le16 partition_name[36];
};
static_assert(sizeof(gpt_entry) == GPT_ENTRY_SIZE);
constexpr u64 kLegacyBootable = 1 << 2;  // in gpt_entry::attributes

struct GptTable {
  gpt_header header;
  HeapPtr<gpt_entry> entries;
};

// Copies the disk's GUID to `guid` as a string, which takes 37 bytes.
[[nodiscard]] int get_disk_guid(blk_desc *desc, char *guid);

// Writes a new table. Sizes and starts are in blocks. Start 0 means directly after the previous partition; size 0 gives
// the last partition the rest of the disk. Nothing is written if the partitions do not fit.
[[nodiscard]] int gpt_restore(blk_desc *desc, const char *str_disk_guid, const disk_partition *partitions,
                              int parts_count);

// Returns 0 if both copies are valid and where they should be; `table` is the backup copy then.
[[nodiscard]] int gpt_verify_headers(blk_desc *desc, GptTable *table);
[[nodiscard]] int gpt_verify_partitions(blk_desc *desc, const disk_partition *partitions, int parts, GptTable *table);
// Rewrites a damaged copy or a differing backup, and the protective MBR if the first block has no boot signature.
[[nodiscard]] int gpt_repair_headers(blk_desc *desc);

// The first block of the entries of a new table.
u64 partition_entries_offset(const blk_desc *desc);

// These take an image of the start of a disk: protective master boot record, header and entries. They return 0 if the
// image is valid or was written.
int is_valid_gpt_buf(blk_desc *desc, const void *buffer, size_t size);
[[nodiscard]] int write_mbr_and_gpt_partitions(blk_desc *desc, const void *buffer, size_t size);

}  // namespace tarn
