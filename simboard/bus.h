// The door through which peripherals that transfer memory themselves reach the board's RAM.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simboard/cpu.h"
#include "simboard/memory.h"

namespace tarn::simboard {

class Bus {
 public:
  Bus(Memory &memory, Cpu &cpu) : memory_(memory), cpu_(cpu) {}

  // False where there is no RAM; then nothing is transferred.
  bool read(uint64_t address, std::span<std::byte> bytes);
  bool write(uint64_t address, std::span<const std::byte> bytes);

 private:
  Memory &memory_;
  Cpu &cpu_;
};

}  // namespace tarn::simboard
