// Block devices as applications see and provide them.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_block_io_media {
  u32 media_id;
  bool removable_media, media_present, logical_partition, read_only, write_caching;
  u8 pad[3];
  u32 block_size;
  u32 io_align;
  u8 pad2[4];
  u64 last_block;
  // Revisions 2 and 3
  u64 lowest_aligned_lba;
  u32 logical_blocks_per_physical_block, optimal_transfer_length_granularity;
};

struct efi_block_io {
  u64 revision;
  efi_block_io_media *media;
  efi_status_t (*reset)(efi_block_io *self, bool extended_verification);
  efi_status_t (*read_blocks)(efi_block_io *self, u32 media_id, u64 lba, size_t buffer_size, void *buffer);
  efi_status_t (*write_blocks)(efi_block_io *self, u32 media_id, u64 lba, size_t buffer_size, void *buffer);
  efi_status_t (*flush_blocks)(efi_block_io *self);
};

inline constexpr efi_guid_t efi_block_io_guid = "964e5b21-6459-11d2-8e39-00a0c969723b"_guid;
// Marks the handle of an EFI system partition; it has no interface.
inline constexpr efi_guid_t efi_system_partition_guid = "c12a7328-f81f-11d2-ba4b-00a0c93ec93b"_guid;

}  // namespace tarn
