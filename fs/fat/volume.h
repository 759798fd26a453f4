// A FAT volume: its geometry and its allocation table. Every operation opens the volume anew, because the medium may
// have been exchanged.
#pragma once

#include <expected>

#include "common/heap/owner.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/part.h"
#include "fs/fat/format.h"

namespace tarn {

// Sector numbers are relative to the start of the volume; cluster numbers start at 2.
struct FatVolume {
  FatVolume(blk_desc *device, const disk_partition &partition) : device{device}, partition{partition} {}

  blk_desc *device;
  disk_partition partition;
  boot_sector boot;
  volume_info info;

  uint fat_bits;  // 12, 16 or 32
  u32 sector_size, cluster_sectors, cluster_size;
  u32 fat_start, fat_length, fats;
  u32 root_start, root_length;  // of the root directory on FAT12 and FAT16, in sectors
  u32 root_cluster;             // on FAT32
  u64 data_start;
  u32 clusters_end;  // after the last cluster

  bool is_cluster(u32 number) const { return number >= 2 && number < clusters_end; }
  u64 sector_of(u32 cluster) const { return data_start + u64(cluster - 2) * cluster_sectors; }

  bool read(u64 sector, u64 offset, u64 size, void *buffer) const;
  bool write(u64 sector, u64 count, const void *buffer) const;
};

// Reads and checks the boot sector, and works out the geometry. Prints a message if that is invalid.
[[nodiscard]] int open_volume(FatVolume &volume);
// Reads the boot sector with the type, label and ID of the volume, but doesn't check the geometry.
[[nodiscard]] int read_bootsectandvi(FatVolume &volume);

// Special values in the allocation table.
constexpr u32 kEndOfChain = 0x0fffffff, kFreeCluster = 0;

// The allocation table. A window of some sectors is kept in memory.
class AllocationTable {
 public:
  // A window is a multiple of 3 sectors long, so that no 12-bit entry crosses its end. Readers access the table at
  // random, and benefit from the block cache, which keeps pieces of this size. Writers search through the table from
  // front to back, for which a larger window is better.
  static constexpr u32 kReaderSectors = 6, kWriterSectors = 48;
  explicit AllocationTable(const FatVolume &volume, u32 sectors = kReaderSectors)
      : volume_{volume}, sectors_{sectors} {}

  // The table's entry for this cluster: the next cluster, kFreeCluster, or another value for which is_cluster() is
  // false.
  [[nodiscard]] std::expected<u32, int> get(u32 cluster) {
    if (cluster - first_entry_ >= entries_) {
      if (int error = load(cluster)) return std::unexpected{error};
    }
    return at(cluster - first_entry_);
  }
  // Returns the next cluster in a chain, or 0 after the last one. If the chain is damaged, this prints a message and
  // fails. A chain that ends in a cluster marked as free is good enough for reading, but not for writing: that cluster
  // could be allocated to another file.
  [[nodiscard]] std::expected<u32, int> next(u32 cluster) {
    auto value = get(cluster);
    return !value || volume_.is_cluster(*value) ? value : check_end(*value);
  }
  // The change is written to the disk by flush(), or when another window is loaded.
  [[nodiscard]] int set(u32 cluster, u32 value);
  [[nodiscard]] int flush();

  // Consecutive clusters of a chain, which can be transferred at once.
  struct Run {
    u32 first, length;
    u32 next;  // 0 after the last cluster
  };
  [[nodiscard]] std::expected<Run, int> run(u32 first, u32 most);

 private:
  template <class T>
  T &entry(u32 index) const {
    return *static_cast<T *>(__builtin_assume_aligned(&window_[index * sizeof(T)], sizeof(T)));
  }
  u32 at(u32 index) const {
    if (volume_.fat_bits == 32) return entry<le32>(index) & kEntryMask32;
    if (volume_.fat_bits == 16) return entry<le16>(index);
    u32 pair = *reinterpret_cast<const le16 *>(&window_[index * 3 / 2]);
    return index & 1 ? pair >> 4 : pair & 0xfff;
  }
  bool is_for_reading() const { return sectors_ == kReaderSectors; }
  [[nodiscard]] int load(u32 cluster);
  [[nodiscard]] std::expected<u32, int> check_end(u32 value) const;
  [[nodiscard]] int forget_free_count();

  static constexpr u32 kEntryMask32 = 0x0fffffff;  // the other bits are reserved, and are kept

  const FatVolume &volume_;
  const u32 sectors_;
  HeapPtr<u8> window_;
  u32 first_sector_ = 0;                   // of the window, in the table
  u32 first_entry_ = 0, entries_ = 0;      // in the window; none before the first use
  u32 dirty_start_ = ~0u, dirty_end_ = 0;  // sectors of the window
  bool free_count_forgotten_ = false;
};

}  // namespace tarn
