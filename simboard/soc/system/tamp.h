// The tamper block: its configuration, which only the secure firmware writes, and the backup registers through which
// the earlier boot stage tells the loader how the board was started and what is fitted on the module.
#pragma once

#include <array>

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

class Tamp : public RegisterBlock {
 public:
  static constexpr uint64_t kBase = 0x46010000;
  static constexpr uint32_t kBackup = 0x100, kBackupEnd = 0x300;  // 128 registers
  static constexpr uint32_t kUpdateBank = 0x1c0, kVariantA = 0x1d0, kVariantB = 0x1d4, kBootContext = 0x280;

  Tamp() : RegisterBlock("tamp", kBase, 0x400) {}

  void write(uint32_t offset, unsigned width, uint32_t value) override {
    if (offset >= kBackup && offset < kBackupEnd) RegisterBlock::write(offset, width, value);
  }
  void preset(uint32_t offset, uint32_t value) override { state[offset & ~3u] = value; }

  // The backup registers have their own supply and survive a reset; only after a power-on do they have these values.
  void reset(Reset kind) override {
    if (kind != Reset::kPowerOn) return;
    state = {
        {0x20, 0x00300010},  // the second to seventh protection zone start at registers 8, 16, 24, 48, 80 and 96
        {0x70, 0x00000008},      {0x74, 0x00000018}, {0x78, 0x00600050},
        {kVariantA, 0x00394637},  // '7', 'F', '9': everything fitted, RAM as described by the device tree
        {kVariantB, 0x39393939},
    };
  }
};

}  // namespace tarn::simboard
