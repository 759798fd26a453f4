// Checks of GPT copies, for both reading and writing.
#pragma once

#include "drivers/block/partitions/gpt.h"

namespace tarn {

enum class GptCopy { kDamaged, kUnreadable, kSkipped, kGood };

// Reads the copy whose header is in block `lba`. `table` is only filled if the copy is valid. kSkipped means that the
// header is marked as one to be ignored.
GptCopy read_gpt_copy(blk_desc *desc, u64 lba, GptTable *table);

// Whether `block` is a valid header for block `lba` of the device.
bool is_valid_gpt_header(const blk_desc *desc, u64 lba, ByteView block);
u32 gpt_header_crc(const gpt_header &header, ByteView block);
inline size_t gpt_entries_size(const gpt_header &header) {
  return size_t(header.num_partition_entries) * GPT_ENTRY_SIZE;
}
inline lbaint_t gpt_entries_blocks(const blk_desc *desc, const gpt_header &header) {
  return (gpt_entries_size(header) + desc->blksz - 1) / desc->blksz;
}

}  // namespace tarn
