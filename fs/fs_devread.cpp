// Reads any bytes of a partition, regardless of block boundaries.
#include <cstring>

#include "common/console/log.h"
#include "fs/fs_types.h"

namespace tarn {
namespace {

constexpr ulong kLargestBlock = 4096;

// Copies part of one block by way of a whole-block buffer. `offset + size` must not exceed the
// block size, which the caller has limited to kLargestBlock.
bool read_part(blk_desc *blk, lbaint_t block, ulong offset, ulong size, void *buf) {
  alignas(64) u8 bounce[kLargestBlock];  // aligned for direct memory access
  if (blk_dread(blk, block, 1, bounce) != 1) return false;
  memcpy(buf, bounce + offset, size);
  return true;
}

// Subtracts instead of adding, so that a huge `blocks` can't overflow. The first test keeps the
// difference positive.
bool within(const disk_partition *partition, lbaint_t sector, u64 blocks) {
  return sector < partition->size && blocks <= partition->size - sector;
}

}  // namespace

bool fs_devread(blk_desc *blk, const disk_partition *partition, lbaint_t sector, u64 byte_offset, u64 byte_len,
                void *buf) {
  if (!blk) {
    log_err(LOGC_CORE, "** Invalid Block Device Descriptor (NULL)\n");
    return false;
  }
  if (!byte_len) return true;
  ulong blksz = blk->blksz;
  // A block size of 0 wraps around in the subtraction and is refused here, before it is used as a
  // divisor.
  if (blksz - 1 >= kLargestBlock || byte_offset / blksz > partition->size) return false;
  sector += byte_offset / blksz;
  byte_offset %= blksz;
  // With 512-byte blocks, 100 bytes at offset 500 end at byte 599, so two blocks must lie within
  // the partition. The head then takes 12 bytes and the tail 88. A sum that overflows gives a
  // `last` below `byte_offset`.
  u64 last = byte_offset + byte_len - 1;
  if (last < byte_offset || !within(partition, sector, last / blksz + 1)) return false;

  auto *to = static_cast<u8 *>(buf);
  lbaint_t block = partition->start + sector;
  if (byte_offset) {
    u64 head = byte_len < blksz - byte_offset ? byte_len : blksz - byte_offset;
    if (!read_part(blk, block, byte_offset, head, to)) {
      log_err(LOGC_CORE, " ** %s read error **\n", __func__);
      return false;
    }
    to += head;
    byte_len -= head;
    ++block;
  }
  // Whole blocks go straight to the caller's buffer, without a copy in between.
  u64 whole = byte_len / blksz, tail = byte_len % blksz;
  if (whole && blk_dread(blk, block, whole, to) != whole) {
    log_err(LOGC_CORE, " ** %s read error - block\n", __func__);
    return false;
  }
  if (tail && !read_part(blk, block + whole, 0, tail, to + whole * blksz)) {
    log_err(LOGC_CORE, "* %s read error - last part\n", __func__);
    return false;
  }
  return true;
}

}  // namespace tarn
