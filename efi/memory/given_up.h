// The memory that a program gives up when it ends.
#pragma once

#include "lib/types.h"

namespace tarn {

class GivenUpMemory {
 public:
  GivenUpMemory(const void *start, u64 size) : start_{reinterpret_cast<u64>(start)}, size_{size} {}

  // Whether an address is in this memory, or in memory that was freed before.
  bool holds(const void *place) const;
  // Whether the interface, or one of the functions at its start, is in this memory. Remembering which program was
  // running when an interface was installed wouldn't help: drivers and the loader also install theirs while another
  // program connects a device.
  bool holds_interface(const void *interface) const;

 private:
  u64 start_, size_;
};

}  // namespace tarn
