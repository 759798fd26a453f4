// The system controller: plain settings, the read-only register that names the SoC family, and the delay blocks of the
// octal memory interfaces.
#pragma once

#include <algorithm>

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

class Syscfg : public RegisterBlock {
 public:
  static constexpr uint64_t kBase = 0x44230000;
  static constexpr uint32_t kDeviceId = 0x6400;
  // How much of the octal memories' window belongs to the second interface, in steps of 64 MiB.
  static constexpr uint32_t kOctalMapping = 0x2c00, kOctalMappingMask = 7;
  // Delay blocks of the octal memory interfaces: a control register, followed by a status register.
  static constexpr uint32_t kDelayBlocks[] = {0x1000, 0x1400};

  Syscfg() : RegisterBlock("syscfg", kBase, 0x10000) {}

  uint32_t read(uint32_t offset, unsigned width) override {
    for (uint32_t block : kDelayBlocks) {
      constexpr uint32_t kEnable = 1, kBypass = 1 << 16, kLocked = 1, kBothTapsApplied = 6;
      if ((offset & ~3u) != block + 4) continue;
      uint32_t control = word(block);
      return (control & kEnable ? kLocked : 0) | (control & (kEnable | kBypass) ? kBothTapsApplied : 0);
    }
    return RegisterBlock::read(offset, width);
  }
  void write(uint32_t offset, unsigned width, uint32_t value) override {
    if ((offset & ~3u) != kDeviceId) RegisterBlock::write(offset, width, value);
  }
  void preset(uint32_t offset, uint32_t value) override { state[offset & ~3u] = value; }
  void reset(Reset) override { state = {{kDeviceId, 0x20000505}}; }

  uint32_t setting(uint32_t offset) const { return word(offset); }
};

}  // namespace tarn::simboard
