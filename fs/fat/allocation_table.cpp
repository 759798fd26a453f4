// The allocation table, which marks free clusters and links those of each file.
#include <algorithm>

#include "common/console/log.h"
#include "common/time/cyclic.h"
#include "fs/fat/volume.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

u32 end_mark(uint fat_bits) { return fat_bits == 32 ? kEndOfChain : (1u << fat_bits) - 1; }

}  // namespace

int AllocationTable::load(u32 cluster) {
  if (int error = flush()) return error;
  if (!window_) window_ = allocate_blocks(volume_.device, sectors_);
  if (!window_) return -ENOMEM;
  schedule();
  u32 in_window = sectors_ * volume_.sector_size * 8 / volume_.fat_bits, window = cluster / in_window;
  entries_ = 0;
  first_sector_ = window * sectors_;
  u64 size = u64(std::min(sectors_, volume_.fat_length - first_sector_)) * volume_.sector_size;
  if (!volume_.read(volume_.fat_start + first_sector_, 0, size, window_.get())) return -EIO;
  first_entry_ = window * in_window;
  entries_ = in_window;
  return 0;
}

int AllocationTable::set(u32 cluster, u32 value) {
  auto old = get(cluster);  // loads the window
  if (!old) return old.error();
  u32 index = cluster - first_entry_, offset = index * volume_.fat_bits / 8, width = volume_.fat_bits == 32 ? 4 : 2;
  value &= end_mark(volume_.fat_bits);
  if (volume_.fat_bits == 32) {
    le32 &all_bits = entry<le32>(index);
    all_bits = (all_bits & ~kEntryMask32) | value;
  } else if (volume_.fat_bits == 16) {
    entry<le16>(index) = u16(value);
  } else {
    auto &pair = *reinterpret_cast<le16 *>(&window_[offset]);
    pair = u16(index & 1 ? (pair & 0x000f) | value << 4 : (pair & 0xf000) | value);
  }
  dirty_start_ = std::min(dirty_start_, offset / volume_.sector_size);
  dirty_end_ = std::max(dirty_end_, (offset + width - 1) / volume_.sector_size + 1);
  return 0;
}

// Writes the first copy of the table last: that is the one that systems read, and until then only the others are
// inconsistent.
int AllocationTable::flush() {
  if (!dirty_end_) return 0;
  if (!free_count_forgotten_ && volume_.fat_bits == 32) {
    if (int error = forget_free_count()) return error;
    free_count_forgotten_ = true;
  }
  u32 sector = first_sector_ + dirty_start_;
  for (u32 copy = volume_.fats; copy--;) {
    u64 start = volume_.fat_start + u64(copy) * volume_.fat_length + sector;
    if (!volume_.write(start, dirty_end_ - dirty_start_, &window_[dirty_start_ * volume_.sector_size])) return -EIO;
  }
  dirty_start_ = ~0u;
  dirty_end_ = 0;
  return 0;
}

// Marks the number of free clusters in the summary as unknown. Systems that need the number then count them.
int AllocationTable::forget_free_count() {
  u32 sector = volume_.boot.info_sector;
  if (!sector || sector >= volume_.fat_start) return 0;
  HeapPtr<u8> buffer = allocate_blocks(volume_.device, 1);
  if (!buffer) return -ENOMEM;
  if (!volume_.read(sector, 0, volume_.sector_size, buffer.get())) return -EIO;
  auto *summary = reinterpret_cast<info_sector *>(buffer.get());
  if (summary->lead_signature != kInfoLeadSignature || summary->signature != kInfoSignature) return 0;
  if (summary->free_clusters == kFreeClustersUnknown) return 0;
  summary->free_clusters = kFreeClustersUnknown;
  return volume_.write(sector, 1, buffer.get()) ? 0 : -EIO;
}

std::expected<u32, int> AllocationTable::check_end(u32 value) const {
  // A chain also ends at the mark of a bad cluster and, for reading only, at that of a free one: see next().
  if (value >= end_mark(volume_.fat_bits) - 8 || (value == kFreeCluster && is_for_reading())) return 0;
  log_err(LOGC_FS, "Invalid FAT entry: %#08x\n", value);
  return std::unexpected{-EBADMSG};
}

std::expected<AllocationTable::Run, int> AllocationTable::run(u32 first, u32 most) {
  Run run{first, 1, 0};
  for (;; ++run.length) {
    auto following = next(first + run.length - 1);
    if (!following) return std::unexpected{following.error()};
    run.next = *following;
    if (run.next != first + run.length || run.length == most) return run;
  }
}

}  // namespace tarn
