#include "cmd/memory_operand.h"

#include <bit>

namespace tarn {

ulong memory_up_to(ulong address, ulong most, AddressTest &exists) {
  if (exists(address, most)) return most;
  ulong room = 0;
  for (ulong step = std::bit_floor(most); step; step /= 2)
    if (room + step < most && exists(address, room + step)) room += step;
  return room;
}

bool check_range(AddressTest &exists, ulong address, ulong size) {
  if (exists(address, size)) return true;
  printf("There is no memory at 0x%lx\n", address + memory_up_to(address, size, exists));
  return false;
}

}  // namespace tarn
