// Memory that is still needed although it isn't allocated, such as a program at an address that a user or an image has
// chosen.
#pragma once

#include <span>

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

// While an object of this class exists, which must be a local variable, the allocator chooses no address in its ranges.
// The memory map isn't changed, so this always succeeds, and existing allocations in the ranges stay valid.
class HeldPages {
 public:
  HeldPages(const void *start, size_t size);
  explicit HeldPages(const lmb &list);  // the reserved ranges, which are avoided as long as there is other memory
  HeldPages(const HeldPages &) = delete;
  ~HeldPages();
  void release() { ranges_ = {}; }

  // Returns the start of a held range that overlaps this one, or `end` if there is none. Ranges from lists only count
  // with `spares_lists`.
  static u64 first_in(u64 start, u64 end, bool spares_lists);

 private:
  lmb_property range_{};
  std::span<const lmb_property> ranges_;
  HeldPages *earlier_;
};

}  // namespace tarn
