// The clusters of a file, in order: reading along them, taking new ones and giving them back.
#pragma once

#include "fs/fat/volume.h"

namespace tarn {

// Other systems never give away the first cluster, which often holds the root directory.
constexpr u32 kFirstAllocated = 3;

// Goes along a chain and tells which sectors hold its next bytes; neighbouring clusters make one extent.
class ChainCursor {
 public:
  ChainCursor(const FatVolume &volume, AllocationTable &table, u32 first)
      : volume_{volume}, table_{table}, run_{0, 0, first} {}

  struct Extent {
    u64 sector;
    u64 offset, size;  // in bytes
  };
  // The next 1 to `most` bytes. Fails where the chain ends.
  [[nodiscard]] std::expected<Extent, int> take(u64 most);
  [[nodiscard]] int skip(u64 bytes);

 private:
  const FatVolume &volume_;
  AllocationTable &table_;
  AllocationTable::Run run_;
  u64 offset_ = 0;  // in the run
};

// 0 when the chain is whole, so that it can be followed and released; -EBADMSG when it is damaged, or there is none.
[[nodiscard]] int check_chain(const FatVolume &volume, AllocationTable &table, u32 first);

[[nodiscard]] bool has_free_clusters(const FatVolume &volume, AllocationTable &table, u64 count);
// Links free clusters, preferably behind `after`; -ENOSPC when there are too few, and then nothing has changed.
[[nodiscard]] std::expected<u32, int> allocate_chain(const FatVolume &volume, AllocationTable &table, u64 count,
                                                     u32 after = 0);
[[nodiscard]] int release_chain(const FatVolume &volume, AllocationTable &table, u32 first);

}  // namespace tarn
