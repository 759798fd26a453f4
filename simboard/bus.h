// The door through which peripherals that transfer memory themselves reach the board's RAM. They see what the processor
// has cleaned out of its caches, and the processor sees their data after it invalidated them; see caches.h.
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

  // False where there is no RAM; then nothing is transferred.
  bool read(uint64_t address, std::span<std::byte> bytes);
  bool write(uint64_t address, std::span<const std::byte> bytes);
  // For a device that reads the same memory all the time: what the processor has not cleaned yet, it sees a little
  // later.
  bool scan(uint64_t address, std::span<std::byte> bytes) const;

 private:
  Memory &memory_;
  Caches &caches_;
};

}  // namespace tarn::simboard
