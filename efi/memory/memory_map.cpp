// The map of physical memory: ranges of pages in ascending order, without overlaps. Adjacent ranges of the same type
// are merged.
#include "efi/memory/memory_map.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <span>

#include "common/heap/heap.h"
#include "efi/core/event.h"
#include "efi/memory/held_pages.h"
#include "efi/memory/memory.h"
#include "efi/memory/pool_owner.h"

namespace tarn {

size_t efi_memory_map_key;

namespace {

// This flag above the 32 bits of the type marks padding: pages that fill the last large page of an allocated block, and
// are freed together with the block.
constexpr u64 kPadding = 1ull << 32;

struct PageRange {
  u64 first, end;  // numbers of pages
  u64 type;
};

PageRange *ranges;
size_t range_count, range_room;

std::span<PageRange> known_ranges() { return {ranges, range_count}; }

// Makes space for two more ranges, because a new range can split an old one in two.
bool reserve_room() {
  constexpr size_t kStep = 64;
  if (range_count + 2 <= range_room) return true;
  void *grown = realloc(ranges, (range_room + kStep) * sizeof *ranges);
  if (!grown) return false;
  ranges = static_cast<PageRange *>(grown);
  range_room += kStep;
  return true;
}

// Gives the pages their new type, whatever they were.
void set_type(PageRange added) {
  auto known = known_ranges();
  auto begin = std::ranges::find_if(known, [&](auto &range) { return range.end >= added.first; });
  auto end = std::find_if(begin, known.end(), [&](auto &range) { return range.first > added.end; });
  PageRange result[3];
  size_t count = 0;
  if (begin != end && begin->first < added.first) {
    if (begin->type == added.type) added.first = begin->first;
    else result[count++] = {begin->first, std::min(begin->end, added.first), begin->type};
  }
  PageRange after{};
  if (begin != end && end[-1].end > added.end) {
    if (end[-1].type == added.type) added.end = end[-1].end;
    else after = {std::max(end[-1].first, added.end), end[-1].end, end[-1].type};
  }
  result[count++] = added;
  if (after.end) result[count++] = after;

  size_t position = size_t(begin - known.begin()), old_end = size_t(end - known.begin());
  memmove(ranges + position + count, ranges + old_end, (range_count - old_end) * sizeof *ranges);
  std::copy_n(result, count, ranges + position);
  range_count = position + count + (range_count - old_end);
}

bool is_all_free(u64 first, u64 end) {
  // Adjacent free ranges are always merged.
  return std::ranges::any_of(known_ranges(), [&](const PageRange &range) {
    return range.type == EFI_CONVENTIONAL_MEMORY && range.first <= first && end <= range.end;
  });
}

u64 attributes_of(u64 type) {
  switch (u32(type)) {
    case EFI_RUNTIME_SERVICES_CODE:
    case EFI_RUNTIME_SERVICES_DATA: return EFI_MEMORY_WB | EFI_MEMORY_RUNTIME;
    case EFI_MMAP_IO: return EFI_MEMORY_RUNTIME;
    default: return EFI_MEMORY_WB;
  }
}

efi_mem_desc describe(const PageRange &range) {
  u64 start = range.first << EFI_PAGE_SHIFT;
  return {.type = u32(range.type),
          .physical_start = start,
          .virtual_start = start,
          .num_pages = range.end - range.first,
          .attribute = attributes_of(range.type)};
}

// Whether a range belongs to the same descriptor as the previous one: outside this file, padding isn't distinguished
// from the block before it.
bool continues_previous(const PageRange &range) {
  const PageRange *before = &range - 1;
  return &range != ranges && before->end == range.first && u32(before->type) == u32(range.type);
}

}  // namespace

efi_status_t efi_add_memory_map_pg(u64 start, u64 pages, int memory_type, bool overlap_only_ram) {
  constexpr u64 kAllPages = 1ull << (64 - EFI_PAGE_SHIFT);
  u64 first = start >> EFI_PAGE_SHIFT;
  if (memory_type >= EFI_MAX_MEMORY_TYPE || start % EFI_PAGE_SIZE || pages > kAllPages - first)
    return EFI_INVALID_PARAMETER;
  if (!pages) return EFI_SUCCESS;
  ++efi_memory_map_key;
  if (overlap_only_ram && !is_all_free(first, first + pages)) return EFI_NO_MAPPING;
  if (!reserve_room()) return EFI_OUT_OF_RESOURCES;
  set_type({first, first + pages, u32(memory_type)});
  efi_signal_event_group(efi_guid_event_group_memory_map_change);
  return EFI_SUCCESS;
}

efi_status_t efi_add_memory_map(u64 start, u64 size, int memory_type) {
  u64 first = align_down(start, EFI_PAGE_SIZE);
  return efi_add_memory_map_pg(first, efi_size_in_pages(size + (start - first)), memory_type, false);
}

efi_status_t efi_reserve_memory(u64 start, u64 size, int memory_type) {
  const u64 end = (start >> EFI_PAGE_SHIFT) + efi_size_in_pages(size + start % EFI_PAGE_SIZE);
  for (u64 first = start >> EFI_PAGE_SHIFT, next; first < end; first = next) {
    const auto runtime = std::ranges::find_if(known_ranges(), [&](const PageRange &range) {
      return attributes_of(range.type) & EFI_MEMORY_RUNTIME && range.end > first && range.first < end;
    });
    const bool found = runtime != known_ranges().end();
    const u64 stop = found ? std::max(first, runtime->first) : end;
    next = found ? runtime->end : end;
    efi_status_t status = efi_add_memory_map_pg(first << EFI_PAGE_SHIFT, stop - first, memory_type, false);
    if (status != EFI_SUCCESS) return status;
  }
  return EFI_SUCCESS;
}

static u64 find_free_memory(u64 length, u64 alignment, u64 max_addr, bool include_lists) {
  for (size_t i = range_count; i--;) {
    if (ranges[i].type != EFI_CONVENTIONAL_MEMORY) continue;
    const u64 start = ranges[i].first << EFI_PAGE_SHIFT;
    u64 end = align_down(std::min(ranges[i].end << EFI_PAGE_SHIFT, max_addr), alignment);
    while (end > start && length <= end - start) {
      const u64 held = HeldPages::first_in(end - length, end, include_lists);
      if (held == end) return end - length;
      end = align_down(held, alignment);
    }
  }
  return 0;
}

u64 efi_find_free_memory(u64 length, u64 alignment, u64 max_addr) {
  const u64 place = find_free_memory(length, alignment, max_addr, true);
  return place ? place : find_free_memory(length, alignment, max_addr, false);
}

void efi_mark_padding(u64 address, u64 pages, int memory_type) {
  const u64 first = address >> EFI_PAGE_SHIFT;
  if (pages && reserve_room()) set_type({first, first + pages, u32(memory_type) | kPadding});
}

u64 efi_padding_at(u64 address) {
  for (const PageRange &range : known_ranges())
    if (range.first == address >> EFI_PAGE_SHIFT && range.type & kPadding) return range.end - range.first;
  return 0;
}

bool efi_check_allocated(u64 address, bool must_be_allocated) {
  u64 page = address >> EFI_PAGE_SHIFT;
  return std::ranges::any_of(known_ranges(), [&](const PageRange &range) {
    return range.first <= page && page < range.end && (range.type != EFI_CONVENTIONAL_MEMORY) == must_be_allocated;
  });
}

efi_status_t efi_get_memory_map(size_t *size, efi_mem_desc *map, size_t *key, size_t *descriptor_size, u32 *version) {
  if (!size) return EFI_INVALID_PARAMETER;
  size_t room = *size;
  *size = size_t(std::ranges::count_if(known_ranges(), std::not_fn(continues_previous))) * sizeof *map;
  if (descriptor_size) *descriptor_size = sizeof *map;
  if (version) *version = EFI_MEMORY_DESCRIPTOR_VERSION;
  if (room < *size) return EFI_BUFFER_TOO_SMALL;
  if (!map) return EFI_INVALID_PARAMETER;
  for (const PageRange &range : known_ranges()) {
    if (continues_previous(range)) map[-1].num_pages += range.end - range.first;
    else *map++ = describe(range);
  }
  if (key) *key = efi_memory_map_key;
  return EFI_SUCCESS;
}

efi_status_t efi_get_memory_map_alloc(size_t *size, efi_mem_desc **map) {
  *size = 0;
  *map = nullptr;
  efi_status_t status = efi_get_memory_map(size, nullptr, nullptr, nullptr, nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) return status;
  *size += 2 * sizeof **map;  // the copy's own memory may split a range
  PoolPtr<efi_mem_desc> copy{static_cast<efi_mem_desc *>(efi_alloc(*size))};
  if (!copy) return EFI_OUT_OF_RESOURCES;
  status = efi_get_memory_map(size, copy.get(), nullptr, nullptr, nullptr);
  if (status == EFI_SUCCESS) *map = copy.release();
  return status;
}

}  // namespace tarn
