// Memory that is still read although nobody has allocated it, such as a program where a user or an image has put it.
#pragma once

#include "lib/types.h"

namespace tarn {

// As long as this lives in a function, the allocator chooses no place in the range. It takes no memory itself and
// leaves the map as it is, so it always succeeds, and whoever has some of the range already keeps that.
class HeldPages {
 public:
  HeldPages(const void *start, size_t size);
  HeldPages(const HeldPages &) = delete;
  ~HeldPages();
  void release() { end_ = 0; }

  // Where one begins that shares memory with this range; the range's end when there is none.
  static u64 first_in(u64 start, u64 end);

 private:
  u64 start_, end_;
  HeldPages *earlier_;
};

}  // namespace tarn
