// Reserves the memory that UEFI has allocated, so that files, kernels and device trees aren't loaded there.
#include <algorithm>
#include <span>

#include "common/events/event.h"
#include "common/heap/owner.h"
#include "efi/memory/memory.h"
#include "efi/memory/memory_map.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

// If the list is full, no range can be added, but the nearest one can be extended. It is better to reserve too much
// than too little.
void reserve_with_neighbour(lmb &list, u64 start, u64 end) {
  lmb_property widened = {0, ~0ull, LMB_NONE};
  for (const lmb_property &known : lmb_entries(list.reserved)) {
    u64 from = std::min(start, known.base + known.size), to = std::max(end, known.base);
    if (to - from < widened.size) widened = {from, to - from, known.flags};
  }
  // The range is adjacent to a reserved one, so they are merged, which always succeeds.
  (void)lmb_reserve_flags(&list, widened.base, widened.size, widened.flags);
}

// The list rejects a range that overlaps a reserved one, so each gap between these is reserved separately.
void reserve_gaps(lmb &list, u64 start, u64 end, lmb_flags flags) {
  for (lmb_property gap; (gap = lmb_next_gap(&list, start, end)).size; start = gap.base + gap.size)
    if (lmb_reserve_flags(&list, gap.base, gap.size, flags) < 0)
      reserve_with_neighbour(list, gap.base, gap.base + gap.size);
}

// The copy of the map is on the loader's heap, because allocating pool memory would change the map.
int reserve_uefi_memory(void *, event *event) {
  size_t size = 0;
  if (efi_get_memory_map(&size, nullptr, nullptr, nullptr, nullptr) != EFI_BUFFER_TOO_SMALL) return 0;
  auto map = HeapPtr<efi_mem_desc>::zeroed(size / sizeof(efi_mem_desc));
  if (!map || efi_get_memory_map(&size, map.get(), nullptr, nullptr, nullptr) != EFI_SUCCESS) return 0;
  bool behind_large_pages = false;
  for (const efi_mem_desc &entry : std::span{map.get(), size / sizeof(efi_mem_desc)}) {
    // A small gap after memory that is aligned to large pages is useless, but would cost an entry in the list. So it is
    // reserved, too.
    const bool is_filling = behind_large_pages && entry.num_pages < kLargestPage / EFI_PAGE_SIZE;
    behind_large_pages = efi_outlives_loader(entry.type);
    if (entry.type == EFI_CONVENTIONAL_MEMORY && !is_filling) continue;
    reserve_gaps(*event->data.memory_claimed.lmb, entry.physical_start,
                 entry.physical_start + (entry.num_pages << EFI_PAGE_SHIFT),
                 entry.type == EFI_RESERVED_MEMORY_TYPE ? LMB_NOMAP : LMB_NONE);
  }
  return 0;
}
EVENT_LISTENER(EVT_MEMORY_CLAIMED, reserve_uefi_memory);

}  // namespace
}  // namespace tarn
