// See bus.h.
#include "simboard/bus.h"

#include <algorithm>

namespace tarn::simboard {

bool Bus::read(uint64_t address, std::span<std::byte> bytes) {
  if (!memory_.contains(address, bytes.size())) return false;
  std::ranges::copy(memory_.at(address, bytes.size()), bytes.begin());
  return true;
}

bool Bus::write(uint64_t address, std::span<const std::byte> bytes) {
  if (!memory_.contains(address, bytes.size())) return false;
  std::ranges::copy(bytes, memory_.at(address, bytes.size()).begin());
  cpu_.memory_changed(address, bytes.size());
  return true;
}

}  // namespace tarn::simboard
