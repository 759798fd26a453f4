// Chains of clusters, which hold the contents of files: following, allocating and releasing them.
#pragma once

#include "fs/fat/volume.h"

namespace tarn {

// Cluster 2, which holds the root directory of most FAT32 volumes, is never allocated.
constexpr u32 kFirstAllocated = 3;

// Follows a chain and returns where its next bytes are. Adjacent clusters form one extent.
class ChainCursor {
 public:
  ChainCursor(const FatVolume &volume, AllocationTable &table, u32 first)
      : volume_{volume}, table_{table}, run_{0, 0, first} {}

  struct Extent {
    u64 sector;
    u64 offset, size;  // in bytes
  };
  // Returns where the next bytes are, 1 to `most` of them. Fails at the end of the chain.
  [[nodiscard]] std::expected<Extent, int> take(u64 most);
  [[nodiscard]] int skip(u64 bytes);

 private:
  const FatVolume &volume_;
  AllocationTable &table_;
  AllocationTable::Run run_;
  u64 offset_ = 0;  // in the run
};

// Returns 0 if the chain is intact, so that it can be followed and released; -EBADMSG if it is damaged or there is
// none.
[[nodiscard]] int check_chain(const FatVolume &volume, AllocationTable &table, u32 first);

[[nodiscard]] bool has_free_clusters(const FatVolume &volume, AllocationTable &table, u64 count);
// Makes a chain of `count` free clusters, preferably ones after `after`, and returns the first. Returns -ENOSPC if
// there are too few; nothing has changed then.
[[nodiscard]] std::expected<u32, int> allocate_chain(const FatVolume &volume, AllocationTable &table, u64 count,
                                                     u32 after = 0);
[[nodiscard]] int release_chain(const FatVolume &volume, AllocationTable &table, u32 first);

}  // namespace tarn
