#include "efi/memory/held_pages.h"

namespace tarn {

static constinit HeldPages *latest = nullptr;

HeldPages::HeldPages(const void *start, size_t size)
    : range_{reinterpret_cast<u64>(start), size, LMB_NONE}, ranges_{&range_, 1}, earlier_{latest} {
  latest = this;
}
HeldPages::HeldPages(const lmb &list) : ranges_{lmb_entries(list.reserved)}, earlier_{latest} { latest = this; }
HeldPages::~HeldPages() { latest = earlier_; }  // objects are destroyed in the reverse order

u64 HeldPages::first_in(u64 start, u64 end, bool spares_lists) {
  for (const HeldPages *held = latest; held; held = held->earlier_) {
    if (!held->range_.size && !spares_lists) continue;
    for (const lmb_property &range : held->ranges_)
      if (range.base < end && start < range.base + range.size) return range.base;
  }
  return end;
}

}  // namespace tarn
