// The memory that a program gives up when it ends.
#pragma once

#include "lib/types.h"

namespace tarn {

class GivenUpMemory {
 public:
  GivenUpMemory(const void *start, u64 size) : start_{reinterpret_cast<u64>(start)}, size_{size} {}

  // Also for what the program freed before.
  bool holds(const void *place) const;
  // Whether the interface lies there, or one of the functions that it begins with. Which program runs when it is
  // installed says nothing: drivers and the loader itself install theirs whenever somebody else connects a device.
  bool holds_interface(const void *interface) const;

 private:
  u64 start_, size_;
};

}  // namespace tarn
