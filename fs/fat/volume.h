// A FAT volume: its geometry and its allocation table. Every operation opens the volume anew, so that nothing outlives
// a change of the medium.
#pragma once

#include <expected>

#include "common/heap/owner.h"
#include "drivers/block/block_buffer.h"
#include "drivers/block/partitions/part.h"
#include "fs/fat/format.h"

namespace tarn {

// Sectors count from the start of the volume; cluster numbers from 2.
struct FatVolume {
  FatVolume(blk_desc *device, const disk_partition &partition) : device{device}, partition{partition} {}

  blk_desc *device;
  disk_partition partition;
  boot_sector boot;
  volume_info info;

  uint fat_bits;  // 12, 16 or 32
  u32 sector_size, cluster_sectors, cluster_size;
  u32 fat_start, fat_length, fats;
  u32 root_start, root_length;  // of the root directory, where it lies outside the clusters
  u32 root_cluster;             // otherwise
  u64 data_start;
  u32 clusters_end;  // behind the last cluster

  bool is_cluster(u32 number) const { return number >= 2 && number < clusters_end; }
  u64 sector_of(u32 cluster) const { return data_start + u64(cluster - 2) * cluster_sectors; }

  bool read(u64 sector, u64 offset, u64 size, void *buffer) const;
  bool write(u64 sector, u64 count, const void *buffer) const;
};

// Reads and checks the boot sector. Tells what is wrong with it.
[[nodiscard]] int open_volume(FatVolume &volume);
// The part of it that tells what the volume is, without its geometry.
[[nodiscard]] int read_bootsectandvi(FatVolume &volume);

// What a chain of clusters ends with, and the value of a free cluster.
constexpr u32 kEndOfChain = 0x0fffffff, kFreeCluster = 0;

// The allocation table, seen through a window of some sectors.
class AllocationTable {
 public:
  // Windows are a multiple of 3 sectors long, so that entries of 12 bits don't cross their ends. Readers jump about and
  // profit from the block cache, which keeps pieces of this size; who searches and writes moves along the table.
  static constexpr u32 kReaderSectors = 6, kWriterSectors = 48;
  explicit AllocationTable(const FatVolume &volume, u32 sectors = kReaderSectors)
      : volume_{volume}, sectors_{sectors} {}

  // What stands in the table for this cluster: a cluster, kFreeCluster, or a value that is_cluster() denies.
  [[nodiscard]] std::expected<u32, int> get(u32 cluster) {
    if (cluster - first_entry_ >= entries_) {
      if (int error = load(cluster)) return std::unexpected{error};
    }
    return at(cluster - first_entry_);
  }
  // The cluster that follows in a chain, 0 behind the last. A damaged chain is an error, which is reported. Readers
  // take a chain that leads to no cluster as ended; for a writer its last cluster would be free, and given to another
  // file.
  [[nodiscard]] std::expected<u32, int> next(u32 cluster) {
    auto value = get(cluster);
    return !value || volume_.is_cluster(*value) ? value : check_end(*value);
  }
  // The change reaches the disk when another window is needed, or with flush().
  [[nodiscard]] int set(u32 cluster, u32 value);
  [[nodiscard]] int flush();

  // Consecutive clusters of a chain, which can be transferred at once.
  struct Run {
    u32 first, length;
    u32 next;  // 0 behind the last cluster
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

  static constexpr u32 kEntryMask32 = 0x0fffffff;  // the other bits belong to nobody and are kept

  const FatVolume &volume_;
  const u32 sectors_;
  HeapPtr<u8> window_;
  u32 first_sector_ = 0;                   // of the window, in the table
  u32 first_entry_ = 0, entries_ = 0;      // in the window; none before the first use
  u32 dirty_start_ = ~0u, dirty_end_ = 0;  // sectors of the window
  bool free_count_forgotten_ = false;
};

}  // namespace tarn
