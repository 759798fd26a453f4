// Access to the board's RAM for peripherals with DMA. They see only what the processor has cleaned from its caches, and
// the processor sees their data only after it has invalidated its caches; see caches.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simboard/cpu/caches.h"
#include "simboard/memory.h"

namespace tarn::simboard {

class Bus {
 public:
  Bus(Memory &memory, Caches &caches) : memory_(memory), caches_(caches) {}

  // Return false, without transferring anything, if the range isn't all in RAM.
  bool read(uint64_t address, std::span<std::byte> bytes);
  bool write(uint64_t address, std::span<const std::byte> bytes);
  // Like read(), but doesn't report stale data: for a device that reads the same memory all the time, such as a display
  // controller, and so sees the new data a little later.
  bool scan(uint64_t address, std::span<std::byte> bytes) const;

 private:
  Memory &memory_;
  Caches &caches_;
};

}  // namespace tarn::simboard
