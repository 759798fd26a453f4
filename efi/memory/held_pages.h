// Memory that is still read although nobody has allocated it, such as a program where a user or an image has put it.
#pragma once

#include <span>

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

// As long as this lives in a function, the allocator chooses no place in its ranges. It takes no memory itself and
// leaves the map as it is, so it always succeeds, and whoever has some of a range already keeps that.
class HeldPages {
 public:
  HeldPages(const void *start, size_t size);
  explicit HeldPages(const lmb &list);  // what is reserved there, as long as there is other memory
  HeldPages(const HeldPages &) = delete;
  ~HeldPages();
  void release() { ranges_ = {}; }

  // Where one begins that shares memory with this range; the range's end when there is none.
  static u64 first_in(u64 start, u64 end, bool spares_lists);

 private:
  lmb_property range_{};
  std::span<const lmb_property> ranges_;
  HeldPages *earlier_;
};

}  // namespace tarn
