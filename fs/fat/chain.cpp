// Follows, allocates and releases chains of clusters.
#include "fs/fat/chain.h"

#include <algorithm>

#include "lib/error_codes.h"

namespace tarn {
namespace {

// Looks for `count` free clusters from `start` on. Returns the number after the last of them, or 0 if there are too
// few.
std::expected<u32, int> find_free(const FatVolume &volume, AllocationTable &table, u32 start, u64 count) {
  if (count > volume.clusters_end) return 0;
  for (u32 cluster = start; cluster < volume.clusters_end; ++cluster) {
    auto value = table.get(cluster);
    if (!value) return value;
    if (*value == kFreeCluster && !--count) return cluster + 1;
  }
  return 0;
}

}  // namespace

std::expected<ChainCursor::Extent, int> ChainCursor::take(u64 most) {
  u64 run_size = u64(run_.length) * volume_.cluster_size;
  if (offset_ == run_size) {
    if (!volume_.is_cluster(run_.next)) return std::unexpected{-EIO};
    auto run = table_.run(run_.next, u32(std::min<u64>(most / volume_.cluster_size + 1, volume_.clusters_end)));
    if (!run) return std::unexpected{run.error()};
    run_ = *run;
    offset_ = 0;
    run_size = u64(run_.length) * volume_.cluster_size;
  }
  Extent extent{volume_.sector_of(run_.first), offset_, std::min(most, run_size - offset_)};
  offset_ += extent.size;
  return extent;
}

int ChainCursor::skip(u64 bytes) {
  while (bytes) {
    auto extent = take(bytes);
    if (!extent) return extent.error();
    bytes -= extent->size;
  }
  return 0;
}

int check_chain(const FatVolume &volume, AllocationTable &table, u32 first) {
  if (!volume.is_cluster(first)) return -EBADMSG;
  for (u32 cluster = first, length = 0; length < volume.clusters_end; ++length) {
    auto following = table.next(cluster);
    if (!following) return following.error();
    if (!*following) return 0;
    cluster = *following;
  }
  return -EBADMSG;  // it contains a loop
}

bool has_free_clusters(const FatVolume &volume, AllocationTable &table, u64 count) {
  return !count || find_free(volume, table, kFirstAllocated, count).value_or(0);
}

std::expected<u32, int> allocate_chain(const FatVolume &volume, AllocationTable &table, u64 count, u32 after) {
  if (!count) return 0;
  auto end = find_free(volume, table, std::max(after + 1, kFirstAllocated), count);
  if (end && !*end && after) end = find_free(volume, table, kFirstAllocated, count);
  if (!end) return end;
  if (!*end) return std::unexpected{-ENOSPC};

  // Link the clusters from last to first, so that the next one is always known.
  u32 first = kEndOfChain;
  for (u32 cluster = *end; count;) {
    auto value = table.get(--cluster);
    if (!value) return value;
    if (*value != kFreeCluster) continue;
    if (int error = table.set(cluster, first)) return std::unexpected{error};
    first = cluster;
    --count;
  }
  if (int error = table.flush()) return std::unexpected{error};
  return first;
}

int release_chain(const FatVolume &volume, AllocationTable &table, u32 first) {
  for (u32 cluster = first; volume.is_cluster(cluster);) {
    auto following = table.get(cluster);
    if (!following) return following.error();
    if (int error = table.set(cluster, kFreeCluster)) return error;
    cluster = *following;
  }
  return table.flush();
}

}  // namespace tarn
