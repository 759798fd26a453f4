// On-chip memory: plain bytes that the processor and the secure firmware both see at once.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "simboard/peripheral.h"

namespace tarn::simboard {

// Keeps a block of memory as one byte vector that bus accesses and direct spans share, so a change
// made either way shows in the other at once.
class Sram : public StatefulPeripheral<std::vector<std::byte>> {
 public:
  Sram(std::string name, uint64_t base, uint64_t size) : StatefulPeripheral(std::move(name), base, size) {
    state.resize(size);
  }

  uint32_t read(uint32_t offset, unsigned width) override {
    uint32_t value = 0;
    // An access that would reach past the last byte reads as 0.
    if (offset + width <= state.size()) std::memcpy(&value, &state[offset], width);
    return value;
  }
  void write(uint32_t offset, unsigned width, uint32_t value) override {
    if (offset + width <= state.size()) std::memcpy(&state[offset], &value, width);
  }
  void reset(Reset) override { std::ranges::fill(state, std::byte{}); }

  // The span is a view into state, not a copy; subspan checks nothing, so the caller must keep
  // offset and length inside the memory.
  std::span<std::byte> bytes(size_t offset, size_t length) { return std::span(state).subspan(offset, length); }
};

}  // namespace tarn::simboard
