// Images on blocks of a card or disk.
#include <algorithm>
#include <cstring>

#include "common/time/cyclic.h"
#include "drivers/block/block_buffer.h"
#include "drivers/core/device.h"
#include "drivers/mmc/mmc.h"
#include "lib/error_codes.h"
#include "storage/place.h"

namespace tarn::storage {
namespace {

constexpr lbaint_t kMostBlocks = 16384;  // per transfer, with schedule() in between

int transfer_failed(ulong done) { return is_error(reinterpret_cast<void *>(done)) ? int(long(done)) : -EIO; }

// Splits a range of blocks into pieces, and calls transfer(start, count, byte offset) for each.
template <class Transfer>
int in_pieces(const blk_desc *device, lbaint_t start, lbaint_t count, Transfer transfer, lbaint_t most = kMostBlocks) {
  for (lbaint_t done = 0; done < count;) {
    lbaint_t piece = std::min(most, count - done);
    ulong moved = transfer(start + done, piece, done * device->blksz);
    if (moved != piece) return transfer_failed(moved);
    done += piece;
    schedule();
  }
  return 0;
}

// Returns how many blocks the device erases together, or 0 if that is unknown.
lbaint_t erase_group(const blk_desc *device) {
  if (device->uclass_id != UCLASS_MMC) return 0;
  const mmc *card = mmc_get_mmc_dev(dev_get_parent(device->bdev));
  return card ? card->erase_grp_size : 0;
}

}  // namespace

int DiskArea::write(u64 offset, ByteView piece) {
  if (offset > size() || piece.size() > size() - offset) return -ENOSPC;
  if (offset % device_->blksz) return -EINVAL;
  lbaint_t start = start_ + offset / device_->blksz, whole = piece.size() / device_->blksz;
  int err = in_pieces(device_, start, whole, [&](lbaint_t block, lbaint_t count, u64 at) {
    return blk_dwrite(device_, block, count, piece.data() + at);
  });
  size_t rest = piece.size() % device_->blksz;
  if (err || !rest) return err;
  HeapPtr<u8> last = allocate_blocks(device_, 1);
  if (!last) return -ENOMEM;
  memcpy(last.get(), piece.data() + whole * device_->blksz, rest);
  memset(last.get() + rest, 0, device_->blksz - rest);
  ulong done = blk_dwrite(device_, start + whole, 1, last.get());
  return done == 1 ? 0 : transfer_failed(done);
}

int DiskArea::finish(u64) {
  part_changed(device_, start_, count_);
  return 0;
}

s64 DiskArea::read(u64 offset, ByteSpan buffer) {
  if (offset % device_->blksz) return -EINVAL;
  if (offset >= size()) return 0;
  buffer = buffer.first(std::min<u64>(buffer.size(), size() - offset));
  lbaint_t start = start_ + offset / device_->blksz, whole = buffer.size() / device_->blksz;
  int err = in_pieces(device_, start, whole, [&](lbaint_t block, lbaint_t count, u64 at) {
    return blk_dread(device_, block, count, buffer.data() + at);
  });
  size_t rest = buffer.size() % device_->blksz;
  if (err || !rest) return err ? err : s64(buffer.size());
  HeapPtr<u8> last = allocate_blocks(device_, 1);
  if (!last) return -ENOMEM;
  ulong done = blk_dread(device_, start + whole, 1, last.get());
  if (done != 1) return transfer_failed(done);
  memcpy(buffer.data() + whole * device_->blksz, last.get(), rest);
  return s64(buffer.size());
}

int DiskArea::write_zeros(lbaint_t start, lbaint_t count) {
  if (!count) return 0;
  constexpr lbaint_t kZeroBlocks = 128;
  HeapPtr<u8> zeros = allocate_blocks(device_, kZeroBlocks);
  if (!zeros) return -ENOMEM;
  memset(zeros.get(), 0, kZeroBlocks * device_->blksz);
  auto write = [&](lbaint_t block, lbaint_t piece, u64) { return blk_dwrite(device_, block, piece, zeros.get()); };
  return in_pieces(device_, start, count, write, kZeroBlocks);
}

int DiskArea::erase() {
  int err = erase_blocks();
  part_changed(device_, start_, count_);
  return err;
}

// Erases the complete groups in the area, and writes zeros to the rest of it. Blocks outside the area are never
// changed, not even if the power fails.
int DiskArea::erase_blocks() {
  lbaint_t group = erase_group(device_), end = start_ + count_;
  lbaint_t first = group ? (start_ + group - 1) / group * group : end, last = group ? end / group * group : end;
  if (first >= last) return write_zeros(start_, count_);
  int err = write_zeros(start_, first - start_);
  if (!err) err = write_zeros(last, end - last);
  if (err) return err;
  auto erase = [&](lbaint_t block, lbaint_t piece, u64) { return blk_derase(device_, block, piece); };
  return in_pieces(device_, first, last - first, erase, std::max(kMostBlocks / group * group, group));
}

}  // namespace tarn::storage
