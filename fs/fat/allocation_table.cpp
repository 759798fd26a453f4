// Which clusters are free, and which follow each other in a file.
#include <algorithm>

#include "common/console/log.h"
#include "fs/fat/volume.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kEntryMask32 = 0x0fffffff;  // the other bits belong to nobody and are kept

u32 end_mark(uint fat_bits) { return fat_bits == 32 ? kEndOfChain : (1u << fat_bits) - 1; }

}  // namespace

int AllocationTable::load(u32 window) {
  if (window == number_) return 0;
  if (int error = flush()) return error;
  u32 size = kWindowSectors * volume_.sector_size;
  if (!window_) window_ = allocate_blocks(volume_.device, kWindowSectors);
  if (!window_) return -ENOMEM;
  number_ = ~0u;
  entries_ = 0;
  u32 first = window * kWindowSectors, sectors = std::min(kWindowSectors, volume_.fat_length - first);
  if (!volume_.read(volume_.fat_start + first, 0, sectors * volume_.sector_size, window_.get())) return -EIO;
  number_ = window;
  entries_ = size * 8 / volume_.fat_bits;
  first_entry_ = window * entries_;
  return 0;
}

std::expected<u32, int> AllocationTable::get(u32 cluster) {
  if (cluster - first_entry_ >= entries_) {
    u32 in_window = kWindowSectors * volume_.sector_size * 8 / volume_.fat_bits;
    if (int error = load(cluster / in_window)) return std::unexpected{error};
  }
  u32 index = cluster - first_entry_;
  switch (volume_.fat_bits) {
    case 32: return reinterpret_cast<const le32 *>(window_.get())[index] & kEntryMask32;
    case 16: return reinterpret_cast<const le16 *>(window_.get())[index];
    default: {
      u32 pair = *reinterpret_cast<const le16 *>(&window_[index * 3 / 2]);
      return index & 1 ? pair >> 4 : pair & 0xfff;
    }
  }
}

int AllocationTable::set(u32 cluster, u32 value) {
  auto old = get(cluster);  // brings the window
  if (!old) return old.error();
  u32 index = cluster - first_entry_, offset = index * volume_.fat_bits / 8, width = volume_.fat_bits == 32 ? 4 : 2;
  value &= end_mark(volume_.fat_bits);
  if (volume_.fat_bits == 32) {
    auto &entry = reinterpret_cast<le32 *>(window_.get())[index];
    entry = (entry & ~kEntryMask32) | value;
  } else if (volume_.fat_bits == 16) {
    reinterpret_cast<le16 *>(window_.get())[index] = u16(value);
  } else {
    auto &pair = *reinterpret_cast<le16 *>(&window_[offset]);
    pair = u16(index & 1 ? (pair & 0x000f) | value << 4 : (pair & 0xf000) | value);
  }
  dirty_start_ = std::min(dirty_start_, offset / volume_.sector_size);
  dirty_end_ = std::max(dirty_end_, (offset + width - 1) / volume_.sector_size + 1);
  return 0;
}

// The first copy, which everybody reads, comes last: until then the others are the ones that are wrong.
int AllocationTable::flush() {
  if (!dirty_end_) return 0;
  if (!free_count_forgotten_ && volume_.fat_bits == 32) {
    if (int error = forget_free_count()) return error;
    free_count_forgotten_ = true;
  }
  u32 sector = number_ * kWindowSectors + dirty_start_;
  for (u32 copy = volume_.fats; copy--;) {
    u64 start = volume_.fat_start + u64(copy) * volume_.fat_length + sector;
    if (!volume_.write(start, dirty_end_ - dirty_start_, &window_[dirty_start_ * volume_.sector_size])) return -EIO;
  }
  dirty_start_ = ~0u;
  dirty_end_ = 0;
  return 0;
}

// Whoever needs the number of free clusters counts them when the summary doesn't know it.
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

std::expected<u32, int> AllocationTable::next(u32 cluster) {
  auto value = get(cluster);
  if (!value || volume_.is_cluster(*value)) return value;
  // The mark of a bad sector ends a chain, too.
  if (*value >= end_mark(volume_.fat_bits) - 8) return 0;
  log_err(LOGC_FS, "Invalid FAT entry: %#08x\n", *value);
  return std::unexpected{-EIO};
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
