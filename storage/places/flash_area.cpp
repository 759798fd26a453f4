// Images on raw flash: skipping bad blocks, and the requirements of UBI.
#include <algorithm>

#include "common/dma/dma.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/ubi/ubi_format.h"
#include "lib/error_codes.h"
#include "storage/place.h"

namespace tarn::storage {
namespace {

bool is_erased(ByteView bytes) {
  return std::ranges::all_of(bytes, [](std::byte byte) { return byte == std::byte{0xff}; });
}

// Lifts the write protection of one block for as long as this exists. The block may consist of smaller sectors, each
// with a protection of its own.
class OpenBlock {
 public:
  OpenBlock(mtd_info *flash, u64 place) : flash_{flash}, place_{loff_t(place)}, piece_{flash->erasesize / kPieces} {
    if (mtd_is_locked(flash, place_, flash->erasesize) <= 0) return;
    for (uint i = 0; i < kPieces; i++) locked_ |= u64{mtd_is_locked(flash, place_ + i * piece_, piece_) > 0} << i;
    error_ = mtd_unlock(flash, place_, flash->erasesize);
    if (error_) printf("MTD device unlock failed\n");
  }
  OpenBlock(const OpenBlock &) = delete;
  ~OpenBlock() {
    int error = 0;
    for (uint i = 0; i < kPieces; i++)
      if (locked_ >> i & 1) error |= mtd_lock(flash_, place_ + i * piece_, piece_);
    if (error) printf("MTD device lock failed\n");
  }
  int error() const { return error_; }

 private:
  static constexpr uint kPieces = 64;
  mtd_info *flash_;
  loff_t place_;
  u32 piece_;
  u64 locked_ = 0;  // a bit for each locked piece
  int error_ = 0;
};

int transfer_failed(const char *doing, u64 place, int err) {
  printf("Failure while %s at offset 0x%llx\n", doing, place);
  return err;
}

}  // namespace

int FlashArea::find_block(u64 number, u64 *place) {
  bool onward = known_place_ != ~u64{0} && known_number_ <= number;
  u64 at = onward ? known_place_ : start_, found = onward ? known_number_ : 0;
  for (; at < end(); at += flash_->erasesize) {
    int bad = mtd_block_isbad(flash_, loff_t(at));
    if (bad < 0) return bad;
    if (bad) continue;
    if (found == number) {
      known_number_ = number;
      known_place_ = at;
      break;
    }
    found++;
  }
  *place = std::min(at, end());
  return 0;
}

int FlashArea::begin(u64 size) {
  if (!size) return 0;
  u64 last;
  int err = find_block((size - 1) / flash_->erasesize, &last);
  return !err && last == end() ? -ENOSPC : err;
}

// Returns 0 or a negative error. -EAGAIN: the block was bad, and is now marked as such.
int FlashArea::erase_block(u64 place) {
  OpenBlock open{flash_, place};
  if (open.error()) return open.error();
  erase_info erase = {.mtd = flash_, .addr = place, .len = flash_->erasesize};
  int err = mtd_erase(flash_, &erase);
  schedule();
  if (err == -EIO && mtd_has_bad_blocks(flash_)) {
    printf("Marking bad block at 0x%08llx (%d)\n", place, err);
    known_place_ = ~u64{0};
    err = mtd_block_markbad(flash_, loff_t(place));
    if (!err) return -EAGAIN;
  }
  if (err) printf("Failure while erasing at offset 0x%llx (%d)\n", place, err);
  return err;
}

// Finds and erases the block in which the image continues.
int FlashArea::open_block(u64 number, u64 *place) {
  const u32 block = flash_->erasesize;
  u64 told = start_;  // bad blocks before this offset have been reported
  int err;
  do {
    if ((err = find_block(number, place))) return err;
    if (*place == end()) {
      printf("Limit reached 0x%llx while erasing at offset 0x%llx, remaining 0x%x\n", end(), end(), block);
      return -ENOSPC;
    }
    u64 bad = *place;
    while (bad > told && mtd_block_isbad(flash_, loff_t(bad - block)) > 0) bad -= block;
    for (; bad < *place; bad += block) printf("Skipping bad block at 0x%08llx\n", bad);
    told = *place + block;
    err = erase_block(*place);
  } while (err == -EAGAIN);
  return err;
}

int FlashArea::write_pages(u64 place, ByteView pages) {
  if (content_ == kUbi && is_erased(pages)) return 0;
  size_t written;
  int err = mtd_write(flash_, loff_t(place), pages.size(), &written, reinterpret_cast<const u8 *>(pages.data()));
  if (!err && written != pages.size()) err = -EIO;
  return err ? transfer_failed("writing", place, err) : 0;
}

int FlashArea::write_within(u64 place, ByteView piece) {
  OpenBlock open{flash_, place - place % flash_->erasesize};
  if (open.error()) return open.error();
  constexpr size_t kShortest = 4096;  // if the page size is 1: writing single bytes would take far too long
  const u32 page = flash_->writesize;
  size_t whole = piece.size() - piece.size() % page;
  size_t step = content_ != kUbi ? whole : page > 1 ? page : kShortest;
  for (size_t done = 0; done < whole; done += step)
    if (int err = write_pages(place + done, piece.subspan(done, std::min(step, whole - done)))) return err;
  if (whole == piece.size()) return 0;
  HeapPtr<std::byte> last = dma_buffer<std::byte>(page);
  if (!last) return -ENOMEM;
  auto end = std::ranges::copy(piece.subspan(whole), last.get()).out;
  std::fill(end, last.get() + page, std::byte{0xff});
  return write_pages(place + whole, {last.get(), page});
}

// Marks the area as incomplete, so that UBI rejects it. The mark is in the last good block, which is written or erased
// last. If that block can't be written, an earlier one is used: images that end before it can still be written.
int FlashArea::mark_incomplete() {
  const ubi_ec_hdr mark = ubi_incomplete_mark();
  int refusals_left = 4;  // after more failures, the blocks are not the cause
  int err = -ENOSPC;
  for (u64 place = end(); place > start_ && refusals_left;) {
    place -= flash_->erasesize;
    int bad = mtd_block_isbad(flash_, loff_t(place));
    if (bad < 0) return bad;
    err = bad ? -EAGAIN : erase_block(place);
    if (err == -EAGAIN) continue;
    if (err) return err;
    err = write_within(place, bytes_at(&mark, sizeof mark));
    if (err != -EIO) return err;
    refusals_left--;
  }
  return err == -EAGAIN ? -ENOSPC : err;
}

int FlashArea::write_blocks(u64 offset, ByteView piece) {
  const u32 block = flash_->erasesize;
  while (!piece.empty()) {
    u64 place, within = offset % block;
    int err = within ? find_block(offset / block, &place) : open_block(offset / block, &place);
    if (err) return err;
    if (place == end()) {
      printf("Limit reached 0x%llx while writing at offset 0x%llx\n", end(), end());
      return -ENOSPC;
    }
    ByteView part = piece.first(std::min<u64>(piece.size(), block - within));
    if ((err = write_within(place + within, part))) return err;
    offset += part.size();
    piece = piece.subspan(part.size());
    schedule();
  }
  return 0;
}

int FlashArea::write(u64 offset, ByteView piece) {
  if (offset % flash_->writesize) {
    printf("Offset not aligned with a page (0x%x)\n", flash_->writesize);
    return -EINVAL;
  }
  if (content_ == kUbi && !offset && !piece.empty())
    if (int err = mark_incomplete()) return err;
  int err = write_blocks(offset, piece);
  // If the image was too long, it has overwritten the mark.
  if (err && content_ == kUbi) (void)mark_incomplete();
  return err;
}

// Erases all blocks from `place` on. Blocks that turn out to be bad are marked and skipped.
int FlashArea::erase_from(u64 place) {
  for (; place < end(); place += flash_->erasesize) {
    int bad = mtd_block_isbad(flash_, loff_t(place));
    if (bad > 0) printf("Skipping bad block at 0x%08llx\n", place);
    int err = bad ? std::min(bad, 0) : erase_block(place);
    if (err && err != -EAGAIN) return err;
  }
  return 0;
}

int FlashArea::finish_step(u64 *done) {
  const u32 block = flash_->erasesize;
  const u64 number = (*done + block - 1) / block;
  u64 place;
  if (content_ != kUbi || !*done) return 0;  // if nothing was written, the old image stays
  if (int err = find_block(number, &place)) return err;
  if (place == end()) return 0;
  int err = erase_block(place);
  if (err && err != -EAGAIN) return err;
  if (!err) *done = (number + 1) * block;
  return 1;
}

int FlashArea::finish(u64 size) {
  int more;
  while ((more = finish_step(&size)) > 0) {
  }
  return more;
}

int FlashArea::erase() { return erase_from(start_); }

s64 FlashArea::read(u64 offset, ByteSpan buffer) {
  const u32 block = flash_->erasesize;
  size_t done = 0;
  while (done < buffer.size()) {
    u64 place, within = offset % block;
    if (int err = find_block(offset / block, &place)) return err;
    if (place == end()) break;
    ByteSpan part = buffer.subspan(done, std::min<u64>(buffer.size() - done, block - within));
    size_t got;
    int err = mtd_read(flash_, loff_t(place + within), part.size(), &got, reinterpret_cast<u8 *>(part.data()));
    if (err && err != -EUCLEAN) return transfer_failed("reading", place + within, err);
    if (got != part.size()) return transfer_failed("reading", place + within, -EIO);
    offset += got;
    done += got;
    schedule();
  }
  return s64(done);
}

}  // namespace tarn::storage
