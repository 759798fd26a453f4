// The cache for small reads, which avoids reading tables and directories again and again: a list of runs of blocks, the
// most recently used first.
#include <cstring>

#include "common/heap/owner.h"
#include "drivers/block/blk.h"
#include "lib/containers/list.h"

namespace tarn {
namespace {

// Keeps copies of recently read runs of blocks, so that repeated small reads need no access to the
// device. A hit moves its node to the front of the list; once the entry limit is reached, a fill
// takes over the node at the back. Nodes are matched by class, device number and block size, never
// by content, so the entries of a device have to be invalidated when it is written to or
// renumbered.
struct block_cache_node {
  list_head lh;
  int iftype, devnum;
  lbaint_t start, blkcnt;
  ulong blksz;
  u8 *cache;
};

constinit list_head block_cache{};
constinit u32 generation = 1;
constinit block_cache_stats stats = {.max_blocks_per_entry = 8, .max_entries = 32};

auto nodes() { return list_range<&block_cache_node::lh>(&block_cache); }

void move_to_front(block_cache_node *node) {
  // The head starts out zeroed and is only linked to itself when the first node is added.
  if (!block_cache.next) INIT_LIST_HEAD(&block_cache);
  list_add(&node->lh, &block_cache);
}

// Subtracting avoids the overflow that adding up end blocks could cause. In a node of 8 blocks
// from 100, a request for 4 blocks at 104 fits (4 <= 4), but one at 105 does not (5 > 4).
bool holds(const block_cache_node &node, lbaint_t start, lbaint_t blkcnt) {
  return start >= node.start && blkcnt <= node.blkcnt && start - node.start <= node.blkcnt - blkcnt;
}

block_cache_node *find(int iftype, int devnum, lbaint_t start, lbaint_t blkcnt, ulong blksz) {
  for (block_cache_node &node : nodes())
    if (node.iftype == iftype && node.devnum == devnum && node.blksz == blksz && holds(node, start, blkcnt))
      return &node;
  return nullptr;
}

void drop(block_cache_node *node) {
  list_del(&node->lh);
  free(node->cache);
  free(node);
  --stats.entries;
}

// Returns a node that isn't in the list, with a buffer for `bytes`: a new one or, if the cache is full, the least
// recently used.
block_cache_node *obtain_node(size_t bytes) {
  HeapPtr<block_cache_node> node;
  if (stats.entries < stats.max_entries) {
    node = HeapPtr<block_cache_node>::zeroed();
    if (!node) return nullptr;
  } else {
    node.reset(container_of<&block_cache_node::lh>(block_cache.prev));
    list_del(&node->lh);
    --stats.entries;
    // The node still describes its previous run, so a buffer for 8 blocks that was reused for 2
    // counts as 2 here. This may cost a needless allocation, but the buffer is never too small.
    if (node->blkcnt * node->blksz < bytes) {
      free(node->cache);
      node->cache = nullptr;
    }
  }
  if (!node->cache) node->cache = static_cast<u8 *>(malloc(bytes));
  // If malloc failed, the HeapPtr frees the node, which is neither listed nor counted at this
  // point.
  return node->cache ? node.release() : nullptr;
}

}  // namespace

int blkcache_read(int iftype, int devnum, lbaint_t start, lbaint_t blkcnt, ulong blksz, void *buffer) {
  block_cache_node *node = find(iftype, devnum, start, blkcnt, blksz);
  if (!node) {
    ++stats.misses;
    return 0;
  }
  if (block_cache.next != &node->lh) {
    list_del(&node->lh);
    move_to_front(node);
  }
  memcpy(buffer, node->cache + (start - node->start) * blksz, blkcnt * blksz);
  ++stats.hits;
  return 1;
}

void blkcache_fill(int iftype, int devnum, lbaint_t start, lbaint_t blkcnt, ulong blksz, const void *buffer) {
  if (blkcnt > stats.max_blocks_per_entry || !stats.max_entries || !blkcnt) return;
  if (iftype == UCLASS_EFI_LOADER) return;  // UEFI applications may change their disks unnoticed
  block_cache_node *node = obtain_node(blkcnt * blksz);
  if (!node) return;
  node->iftype = iftype;
  node->devnum = devnum;
  node->start = start;
  node->blkcnt = blkcnt;
  node->blksz = blksz;
  memcpy(node->cache, buffer, blkcnt * blksz);
  move_to_front(node);
  // Counts new and reused nodes alike, because obtain_node has subtracted a reused one.
  ++stats.entries;
}

void blkcache_invalidate(int iftype, int devnum) {
  ++generation;
  for (block_cache_node &node : nodes())
    if (iftype == -1 || (node.iftype == iftype && node.devnum == devnum)) drop(&node);
}

u32 blkcache_generation() { return generation; }

void blkcache_configure(u32 blocks, u32 entries) {
  // A fill evicts one entry at most, so after lowering the limit from 32 to 8 the list would stay
  // at 32 if it weren't emptied here.
  if (blocks != stats.max_blocks_per_entry || entries != stats.max_entries) blkcache_invalidate(-1, 0);
  stats.hits = stats.misses = 0;
  stats.max_blocks_per_entry = blocks;
  stats.max_entries = entries;
}

void blkcache_stats(block_cache_stats *out) {
  *out = stats;
  // Each query starts a new count of hits and misses; the limits and the number of entries stay.
  stats.hits = stats.misses = 0;
}

}  // namespace tarn
