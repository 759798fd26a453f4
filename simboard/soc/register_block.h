// Registers that simply keep what is written, for blocks that only need to be there for the firmware.
#pragma once

#include <unordered_map>

#include "simboard/peripheral.h"

namespace tarn::simboard {

using Registers = std::unordered_map<uint32_t, uint32_t>;  // by byte offset, a multiple of 4; absent means 0

class RegisterBlock : public StatefulPeripheral<Registers> {
 public:
  using StatefulPeripheral::StatefulPeripheral;

  uint32_t read(uint32_t offset, unsigned) override { return word(offset) >> (offset % 4 * 8); }
  void write(uint32_t offset, unsigned width, uint32_t value) override {
    state[offset & ~3u] = merge(word(offset), offset, width, value);
  }
  void reset(Reset) override { state.clear(); }

  // A register's new value after a write of `width` bytes at `offset`.
  static uint32_t merge(uint32_t old, uint32_t offset, unsigned width, uint32_t value) {
    uint32_t shift = offset % 4 * 8;
    uint32_t mask = width >= 4 ? ~0u : ((1u << (width * 8)) - 1) << shift;
    return (old & ~mask) | ((value << shift) & mask);
  }

 protected:
  uint32_t word(uint32_t offset) const {
    auto found = state.find(offset & ~3u);
    return found == state.end() ? 0 : found->second;
  }
};

}  // namespace tarn::simboard
