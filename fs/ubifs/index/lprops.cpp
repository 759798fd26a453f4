// Sorts eraseblocks into categories by how their space can be used, and keeps the totals.
#include "lprops.h"

#include <algorithm>
#include <utility>

#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kSmallestNode = 56;  // if a block has dark_wm bytes of space or more, at least this many aren't dark

bool is_on_heap(int cat) { return cat >= LPROPS_DIRTY && cat <= LPROPS_FREE; }
// The array starts with category 1, so this may only be called if is_on_heap() holds.
ubifs_lpt_heap &heap_of(ubifs_info *c, int cat) { return c->lpt_heap[cat - 1]; }

// The amount by which a heap is sorted, largest first. For index blocks, free and dirty space
// count together.
int heap_key(const ubifs_lprops *lprops, int cat) {
  switch (cat) {
    case LPROPS_FREE: return lprops->free;
    case LPROPS_DIRTY_IDX: return lprops->free + lprops->dirty;
    default: return lprops->dirty;
  }
}

// Each move within a heap goes through here, so that `hpos` agrees with the slot.
// remove_from_cat() finds the entry by it.
void place(ubifs_lpt_heap *heap, int hpos, ubifs_lprops *lprops) {
  heap->arr[size_t(hpos)] = lprops;
  lprops->hpos = hpos;
}

void swap_places(ubifs_lpt_heap *heap, int a, int b) {
  ubifs_lprops *first = heap->arr[size_t(a)];
  place(heap, a, heap->arr[size_t(b)]);
  place(heap, b, first);
}

void move_up_heap(ubifs_lpt_heap *heap, int hpos, int cat) {
  auto key = [&](int slot) { return heap_key(heap->arr[size_t(slot)], cat); };
  // The children of slot n are 2n + 1 and 2n + 2, so the parent of both 5 and 6 is 2. Equal keys
  // don't move.
  for (int parent; hpos && key(parent = (hpos - 1) / 2) < key(hpos); hpos = parent) swap_places(heap, parent, hpos);
}

// Restores the order after the key at `hpos` has grown or shrunk. If the entry moves up, its
// former parent takes the slot; that one is at least as large as everything below, so the loop
// ends at once.
void adjust_heap(ubifs_lpt_heap *heap, int hpos, int cat) {
  auto key = [&](int slot) { return heap_key(heap->arr[size_t(slot)], cat); };
  move_up_heap(heap, hpos, cat);
  for (;;) {
    int largest = hpos;
    for (int child : {2 * hpos + 1, 2 * hpos + 2}) {
      if (child < heap->cnt && key(child) > key(largest)) largest = child;
    }
    if (largest == hpos) return;
    swap_places(heap, hpos, largest);
    hpos = largest;
  }
}

void set_category(ubifs_lprops *lprops, int cat) { lprops->flags = (lprops->flags & ~LPROPS_CAT_MASK) | cat; }

list_head *list_of(ubifs_info *c, int cat) {
  switch (cat) {
    case LPROPS_EMPTY: return &c->empty_list;
    case LPROPS_FREEABLE: return &c->freeable_list;
    case LPROPS_FRDI_IDX: return &c->frdi_idx_list;
    default: return &c->uncat_list;
  }
}

// If the heap is full, this replaces an entry in its lower half. Returns false if the new entry isn't better than that
// one.
bool add_to_heap(ubifs_info *c, ubifs_lprops *lprops, int cat) {
  ubifs_lpt_heap &heap = heap_of(c, cat);
  int hpos = heap.cnt;
  if (hpos < LPT_HEAP_SZ) {
    heap.cnt++;
  } else {
    constexpr int kWorseHalf = LPT_HEAP_SZ / 2;
    // The block number spreads replacements over the lower half. The new key is larger than the
    // victim's, so it can't be smaller than a child's, and moving up is enough.
    hpos = kWorseHalf - 1 + lprops->lnum % kWorseHalf;
    ubifs_lprops *victim = heap.arr[size_t(hpos)];
    if (heap_key(lprops, cat) <= heap_key(victim, cat)) return false;
    list_add(&victim->list, &c->uncat_list);
    set_category(victim, LPROPS_UNCAT);
  }
  place(&heap, hpos, lprops);
  move_up_heap(&heap, hpos, cat);
  return true;
}

void remove_from_cat(ubifs_info *c, ubifs_lprops *lprops, int cat) {
  if (!is_on_heap(cat)) return list_del(&lprops->list);
  ubifs_lpt_heap &heap = heap_of(c, cat);
  int hpos = lprops->hpos;
  // The last entry leaves no gap. Otherwise the last one fills it: with 10 entries, removing slot
  // 3 moves slot 9 there. It comes from another branch, so it may have to go up or down.
  if (hpos == --heap.cnt) return;
  place(&heap, hpos, heap.arr[size_t(heap.cnt)]);
  adjust_heap(&heap, hpos, cat);
}

// Adds or removes a block's share of the totals, depending on `sign`. Index blocks don't count as
// dead, dark or used space.
void count_space(ubifs_info *c, const ubifs_lprops *lp, int sign) {
  if (lp->flags & LPROPS_TAKEN && lp->free == c->leb_size) c->lst.taken_empty_lebs += sign;
  if (lp->flags & LPROPS_INDEX) return;
  int spc = lp->free + lp->dirty;
  if (spc < c->dead_wm) c->lst.total_dead += sign * spc;
  else c->lst.total_dark += sign * ubifs_calc_dark(c, spc);
  c->lst.total_used += sign * (c->leb_size - spc);
}

int change_flags(const ubifs_lprops *lp, int set, int clean) { return (lp->flags | set) & ~clean; }

}  // namespace

// The order of the tests matters: an entirely free block also satisfies the second size test, and
// a taken one must stay out of the lists and heaps whatever its space. A block without free space
// whose dirty space is below `dead_wm` stays uncategorized.
int ubifs_categorize_lprops(const ubifs_info *c, const ubifs_lprops *lprops) {
  int free = lprops->free, dirty = lprops->dirty;
  bool index = lprops->flags & LPROPS_INDEX;
  if (lprops->flags & LPROPS_TAKEN) return LPROPS_UNCAT;
  if (free == c->leb_size) return LPROPS_EMPTY;
  if (free + dirty == c->leb_size) return index ? LPROPS_FRDI_IDX : LPROPS_FREEABLE;
  if (index) return free + dirty >= c->min_idx_node_sz ? LPROPS_DIRTY_IDX : LPROPS_UNCAT;
  if (dirty >= c->dead_wm && dirty > free) return LPROPS_DIRTY;
  return free > 0 ? LPROPS_FREE : LPROPS_UNCAT;
}

void ubifs_add_to_cat(ubifs_info *c, ubifs_lprops *lprops, int cat) {
  // An entry refused by a full heap goes to the uncategorized list, and its flags must say so,
  // because removal relies on them.
  if (is_on_heap(cat) && !add_to_heap(c, lprops, cat)) cat = LPROPS_UNCAT;
  if (!is_on_heap(cat)) list_add(&lprops->list, list_of(c, cat));
  set_category(lprops, cat);
}

// With a `dark_wm` of 2000, all of 1999 bytes are dark. Of 2000 bytes, 1944 are, which leaves room
// for one smallest node, and from 2056 on it is 2000.
int ubifs_calc_dark(const ubifs_info *c, int spc) {
  if (spc < c->dark_wm) return spc;
  return spc - c->dark_wm < kSmallestNode ? spc - kSmallestNode : c->dark_wm;
}

// Removes the block's share of the totals with its old values and adds it with the new ones, so
// nothing may change the block between the two count_space() calls except the code here. LPROPS_NC
// leaves a value as it is.
void ubifs_change_lp(ubifs_info *c, ubifs_lprops *lp, int free, int dirty, int flags) {
  count_space(c, lp, -1);
  if (free != LPROPS_NC) {
    free = align_up(free, 8);
    c->lst.total_free += free - lp->free;
    // The difference is 1 if the block becomes empty, -1 if it stops being empty, and 0 otherwise.
    c->lst.empty_lebs += int(free == c->leb_size) - int(lp->free == c->leb_size);
    lp->free = free;
  }
  if (dirty != LPROPS_NC) {
    dirty = align_up(dirty, 8);
    c->lst.total_dirty += dirty - lp->dirty;
    lp->dirty = dirty;
  }
  if (flags != LPROPS_NC) {
    c->lst.idx_lebs += int((flags & LPROPS_INDEX) != 0) - int((lp->flags & LPROPS_INDEX) != 0);
    lp->flags = flags;
  }
  count_space(c, lp, +1);

  // The old category is read from the flags just stored, so `flags` must still contain the block's
  // present category bits. change_flags() keeps them unless told to clear them.
  int old_cat = lp->flags & LPROPS_CAT_MASK, new_cat = ubifs_categorize_lprops(c, lp);
  if (old_cat != new_cat) {
    remove_from_cat(c, lp, old_cat);
    ubifs_add_to_cat(c, lp, new_cat);
  } else if (is_on_heap(new_cat)) {
    // The category is the same, but the key may have changed.
    adjust_heap(&heap_of(c, new_cat), lp->hpos, new_cat);
  }
}

// Sets `free` and `dirty` to the given amounts, while ubifs_update_one_lp() adds `dirty` to the
// present amount.
int ubifs_change_one_lp(ubifs_info *c, int lnum, int free, int dirty, int flags_set, int flags_clean) {
  ubifs_lprops *lp = ubifs_lpt_lookup_dirty(c, lnum);
  if (is_error(lp)) {
    ubifs_err(c, "ubifs_change_one_lp", "cannot change properties of LEB %d, error %d", lnum, pointer_error(lp));
    return pointer_error(lp);
  }
  ubifs_change_lp(c, lp, free, dirty, change_flags(lp, flags_set, flags_clean));
  return 0;
}

int ubifs_update_one_lp(ubifs_info *c, int lnum, int free, int dirty, int flags_set, int flags_clean) {
  ubifs_lprops *lp = ubifs_lpt_lookup_dirty(c, lnum);
  if (is_error(lp)) {
    ubifs_err(c, "ubifs_update_one_lp", "cannot update properties of LEB %d, error %d", lnum, pointer_error(lp));
    return pointer_error(lp);
  }
  // A damaged index can mark the same space as dirty again and again.
  constexpr int kMost = 1 << 30;
  // The limit keeps repeated additions from overflowing an int.
  ubifs_change_lp(c, lp, free, std::min(lp->dirty + dirty, kMost), change_flags(lp, flags_set, flags_clean));
  return 0;
}

// Three times the index size, rounded up to whole blocks, plus one block, and at least 2. With
// 1000 usable bytes per block and an index of 1300 bytes, 3900 bytes take 4 blocks, so the result
// is 5.
int ubifs_calc_min_idx_lebs(const ubifs_info *c) {
  s64 size = 3 * (c->bi.old_idx_sz + c->bi.uncommitted_idx);
  return std::max(2, int((size + c->idx_leb_size - 1) / c->idx_leb_size) + 1);
}

s64 ubifs_reported_space(const ubifs_info *c, s64 free) {
  // What a full data block takes on the flash, including its share of half-full index nodes.
  int branches = c->fanout > 3 ? c->fanout / 2 : 2;
  // With a fanout of 8, `branches` is 4 and the share is exactly one index node of maximum size.
  // `branches` is at least 2, so the divisor can't be zero.
  int flash_bytes = UBIFS_MAX_DATA_NODE_SZ + 3 * c->max_idx_node_sz / (branches - 1);
  return s64(u64(free) * UBIFS_BLOCK_SIZE / u64(flash_bytes));
}

}  // namespace tarn
