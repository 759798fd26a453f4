// Files, kernels and trees must not be loaded over what UEFI has given away.
#include <algorithm>
#include <span>

#include "common/events/event.h"
#include "common/heap/owner.h"
#include "efi/memory/memory.h"
#include "efi/memory/memory_map.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

// A full list takes no new range, but the nearest one can grow: better too much is kept from others than too little.
void reserve_with_neighbour(lmb &list, u64 start, u64 end) {
  lmb_property widened = {0, ~0ull, LMB_NONE};
  for (const lmb_property &known : lmb_entries(list.reserved)) {
    u64 from = std::min(start, known.base + known.size), to = std::max(end, known.base);
    if (to - from < widened.size) widened = {from, to - from, known.flags};
  }
  (void)lmb_reserve_flags(&list, widened.base, widened.size, widened.flags);  // it touches the known one
}

// A list refuses a range of which it knows a part already, so each gap is reserved by itself.
void reserve_gaps(lmb &list, u64 start, u64 end, lmb_flags flags) {
  for (lmb_property gap; (gap = lmb_next_gap(&list, start, end)).size; start = gap.base + gap.size)
    if (lmb_reserve_flags(&list, gap.base, gap.size, flags) < 0)
      reserve_with_neighbour(list, gap.base, gap.base + gap.size);
}

// The copy of the map comes from the loader's heap: pool memory would change the map.
int reserve_uefi_memory(void *, event *event) {
  size_t size = 0;
  if (efi_get_memory_map(&size, nullptr, nullptr, nullptr, nullptr) != EFI_BUFFER_TOO_SMALL) return 0;
  auto map = HeapPtr<efi_mem_desc>::zeroed(size / sizeof(efi_mem_desc));
  if (!map || efi_get_memory_map(&size, map.get(), nullptr, nullptr, nullptr) != EFI_SUCCESS) return 0;
  bool behind_large_pages = false;
  for (const efi_mem_desc &entry : std::span{map.get(), size / sizeof(efi_mem_desc)}) {
    // The small gap that aligning them leaves is of no use to anybody, and would cost a place in the list.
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
