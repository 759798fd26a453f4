#include "efi/memory/held_pages.h"

namespace tarn {

static constinit HeldPages *latest = nullptr;

HeldPages::HeldPages(const void *start, size_t size)
    : start_{reinterpret_cast<u64>(start)}, end_{start_ + size}, earlier_{latest} {
  latest = this;
}

HeldPages::~HeldPages() { latest = earlier_; }  // what began last ends first

u64 HeldPages::first_in(u64 start, u64 end) {
  for (const HeldPages *held = latest; held; held = held->earlier_)
    if (held->start_ < end && start < held->end_) return held->start_;
  return end;
}

}  // namespace tarn
