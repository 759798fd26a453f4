#include "general_heap.h"

#include <bit>
#include <cstring>

#include "common/heap/heap.h"
#include "lib/containers/list.h"

namespace tarn {

static ulong mem_malloc_start, mem_malloc_end, mem_malloc_brk;

namespace general_heap {
static void forget_all();
}

// The memory is not cleared here, but by sbrk() as the heap grows into it: most boots never use the larger part.
void mem_malloc_init(ulong start, ulong size) {
  mem_malloc_start = mem_malloc_brk = start;
  mem_malloc_end = start + size;
  general_heap::forget_all();
}

void *sbrk(ptrdiff_t increment) {
  ulong old_break = mem_malloc_brk;
  if (increment < 0 ? ulong(-increment) > old_break - mem_malloc_start : ulong(increment) > mem_malloc_end - old_break)
    return reinterpret_cast<void *>(-1);
  mem_malloc_brk = old_break + increment;
  if (increment > 0) memset(reinterpret_cast<void *>(old_break), 0, increment);
  return reinterpret_cast<void *>(old_break);
}

namespace general_heap {
namespace {

constexpr size_t kAlignment = 16;
constexpr size_t kGrowth = 64 * KiB;

struct Block {
  size_t previous_size;  // 0 for the first block
  size_t size_and_state;
  list_head free_link;  // in a used block the caller's data begins here

  static constexpr size_t kUsed = 1;
  size_t size() const { return size_and_state & ~kUsed; }
  bool used() const { return size_and_state & kUsed; }
  Block *next() { return reinterpret_cast<Block *>(reinterpret_cast<ulong>(this) + size()); }
  Block *previous() { return reinterpret_cast<Block *>(reinterpret_cast<ulong>(this) - previous_size); }
  void set(size_t size, bool is_used) {
    size_and_state = size | (is_used ? kUsed : 0);
    next()->previous_size = size;
  }
  void *data() { return &free_link; }
  static Block *of(void *data) {
    return reinterpret_cast<Block *>(reinterpret_cast<ulong>(data) - offsetof(Block, free_link));
  }
};
constexpr size_t kHeader = offsetof(Block, free_link);
constexpr size_t kSmallest = sizeof(Block);

// Free blocks are in lists by size, four lists for each power of two.
constexpr uint kSteps = 4;
constexpr uint kLists = 64;
list_head free_lists[kLists];
u64 filled_lists;

uint list_of(size_t size) {
  uint magnitude = std::bit_width(size) - 1;
  uint index = (magnitude - 5) * kSteps + (size >> (magnitude - 2) & (kSteps - 1));
  return index < kLists ? index : kLists - 1;
}

void add_free(Block *block) {
  uint index = list_of(block->size());
  if (!(filled_lists >> index & 1)) INIT_LIST_HEAD(&free_lists[index]);
  list_add(&block->free_link, &free_lists[index]);
  filled_lists |= u64{1} << index;
}

void take_free(Block *block) {
  uint index = list_of(block->size());
  list_del(&block->free_link);
  if (list_empty(&free_lists[index])) filled_lists &= ~(u64{1} << index);
}

Block *find_free(size_t size) {
  uint index = list_of(size);
  if (filled_lists >> index & 1)
    for (Block &block : list_range<&Block::free_link>(&free_lists[index]))
      if (block.size() >= size) return &block;
  u64 larger = index + 1 < kLists ? filled_lists >> (index + 1) << (index + 1) : 0;
  if (!larger) return nullptr;
  return container_of<&Block::free_link>(free_lists[std::countr_zero(larger)].next);
}

// Frees a block and joins it with free neighbours. The last block of the heap is always followed by a used end mark.
void make_free(Block *block) {
  size_t size = block->size();
  Block *next = block->next();
  if (!next->used()) {
    take_free(next);
    size += next->size();
  }
  if (block->previous_size && !block->previous()->used()) {
    block = block->previous();
    take_free(block);
    size += block->size();
  }
  block->set(size, false);
  add_free(block);
}

// Frees the part of a used block beyond `size`.
void trim(Block *block, size_t size) {
  size_t rest = block->size() - size;
  if (rest < kSmallest) return;
  block->set(size, true);
  Block *tail = block->next();
  tail->set(rest, true);
  make_free(tail);
}

Block *end_mark;

// Extends the heap so that a block of `size` fits at its end, including free space that is already there.
bool grow(size_t size) {
  size_t missing = size + 2 * kAlignment;
  if (end_mark && end_mark->previous_size && !end_mark->previous()->used()) missing -= end_mark->previous()->size();
  size_t wanted = align_up(missing, kGrowth);
  void *area = sbrk(wanted);
  if (area == reinterpret_cast<void *>(-1)) {
    wanted = align_up(missing, kAlignment);
    area = sbrk(wanted);
    if (area == reinterpret_cast<void *>(-1)) return false;
  }
  Block *block;
  if (end_mark && reinterpret_cast<ulong>(area) == reinterpret_cast<ulong>(end_mark) + kHeader) {
    block = end_mark;
  } else {
    // The heap is new, or other code has called sbrk(): there is no block directly before this one.
    block = static_cast<Block *>(area);
    block->previous_size = 0;
    wanted -= kHeader;
  }
  end_mark = reinterpret_cast<Block *>(reinterpret_cast<ulong>(block) + wanted);
  end_mark->size_and_state = Block::kUsed;
  block->set(wanted, true);
  make_free(block);
  return true;
}

size_t block_size(size_t bytes) {
  size_t size = align_up(bytes + kHeader, kAlignment);
  return size < kSmallest ? kSmallest : size;
}

}  // namespace

static void forget_all() {
  filled_lists = 0;
  end_mark = nullptr;
}

void *allocate(size_t bytes) {
  if (ptrdiff_t(bytes) < 0 || bytes > mem_malloc_end - mem_malloc_start) return nullptr;
  size_t size = block_size(bytes);
  Block *block = find_free(size);
  if (!block) {
    if (!grow(size)) return nullptr;
    block = find_free(size);
    if (!block) return nullptr;
  }
  take_free(block);
  block->set(block->size(), true);
  trim(block, size);
  return block->data();
}

void *allocate_aligned(size_t alignment, size_t bytes) {
  if (alignment <= kAlignment) return allocate(bytes);
  if (ptrdiff_t(alignment) < 0 || bytes + alignment + kSmallest < bytes) return nullptr;
  void *data = allocate(bytes + alignment + kSmallest);
  if (!data) return nullptr;
  Block *block = Block::of(data);
  if (ulong address = reinterpret_cast<ulong>(data); address & (alignment - 1)) {
    // The part before the aligned address becomes a free block.
    ulong aligned = align_up(address + kSmallest, alignment);
    size_t size = block->size(), before = aligned - address;
    Block *rest = reinterpret_cast<Block *>(reinterpret_cast<ulong>(block) + before);
    block->set(before, true);
    rest->set(size - before, true);
    make_free(block);
    block = rest;
  }
  trim(block, block_size(bytes));
  return block->data();
}

void release(void *data) {
  // Blocks of the early heap are never freed.
  ulong address = reinterpret_cast<ulong>(data);
  if (address < mem_malloc_start || address >= mem_malloc_brk) return;
  Block *block = Block::of(data);
  if (block->used()) make_free(block);
}

void *resize(void *data, size_t bytes) {
  if (!data) return allocate(bytes);
  if (ptrdiff_t(bytes) < 0) return nullptr;
  Block *block = Block::of(data);
  size_t size = block_size(bytes), old_size = block->size();
  Block *next = block->next();
  if (size > old_size && !next->used() && old_size + next->size() >= size) {
    take_free(next);
    block->set(old_size + next->size(), true);
  }
  if (size <= block->size()) {
    trim(block, size);
    return data;
  }
  void *moved = allocate(bytes);
  if (!moved) return nullptr;
  memcpy(moved, data, old_size - kHeader);
  release(data);
  return moved;
}

}  // namespace general_heap
}  // namespace tarn
