// The system controller: plain settings, and the read-only register that names the SoC family.
#pragma once

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

class Syscfg : public RegisterBlock {
 public:
  static constexpr uint64_t kBase = 0x44230000;
  static constexpr uint32_t kDeviceId = 0x6400;

  Syscfg() : RegisterBlock("syscfg", kBase, 0x10000) {}

  void write(uint32_t offset, unsigned width, uint32_t value) override {
    if ((offset & ~3u) != kDeviceId) RegisterBlock::write(offset, width, value);
  }
  void preset(uint32_t offset, uint32_t value) override { state[offset & ~3u] = value; }
  void reset(Reset) override { state = {{kDeviceId, 0x20000505}}; }
};

}  // namespace tarn::simboard
