// The resource-isolation firewall. The secure firmware decides who may use a peripheral; the loader (compartment 1) can
// only read the rules, and take or return the semaphore of a shared peripheral.
#pragma once

#include <array>

#include "simboard/peripheral.h"

namespace tarn::simboard {

struct RifscState {
  std::array<uint32_t, 6> secure{}, privileged{};
  std::array<uint32_t, 178> compartment{}, semaphore{};
};

class Rifsc : public StatefulPeripheral<RifscState> {
 public:
  static constexpr uint64_t kBase = 0x42080000;
  Rifsc() : StatefulPeripheral("rifsc", kBase, 0x1000) {}

  uint32_t read(uint32_t offset, unsigned) override {
    uint32_t *reg = find(offset);
    return reg ? *reg : 0;
  }

  void write(uint32_t offset, unsigned, uint32_t value) override {
    if (!is_semaphore(offset)) return;
    constexpr uint32_t kLoader = 1, kSemaphoreMode = 1 << 1, kFiltering = 1 << 0;
    uint32_t id = (offset - 0x100) / 8, &semaphore = state.semaphore[id], rules = state.compartment[id];
    uint32_t holder = semaphore >> 4 & 7;
    if (!(rules & kFiltering) || !(rules & kSemaphoreMode) || !(rules >> (16 + kLoader) & 1)) return;
    if ((semaphore & 1) == 0 && (value & 1)) semaphore = 1 | kLoader << 4;
    if ((semaphore & 1) && holder == kLoader && !(value & 1)) semaphore = 0;
  }

  void preset(uint32_t offset, uint32_t value) override {
    if (uint32_t *reg = find(offset)) *reg = value;
  }

  void reset(Reset) override { state = {}; }

  // Whether the loader may use a peripheral. If a semaphore controls the access, the loader must hold the semaphore or,
  // with `holding` false, at least be able to take it.
  bool grants(unsigned id, bool holding) const {
    constexpr uint32_t kLoader = 1;
    uint32_t rules = state.compartment.at(id), semaphore = state.semaphore.at(id);
    if (state.secure[id / 32] >> (id % 32) & 1) return false;
    if (!(rules & 1)) return true;
    if (!(rules & 2)) return (rules >> 4 & 7) == kLoader;
    if (!(rules >> (16 + kLoader) & 1)) return false;
    return semaphore & 1 ? (semaphore >> 4 & 7) == kLoader : !holding;
  }

  // Another processor takes or, with compartment 0, returns the semaphore of a peripheral.
  void hold(unsigned id, unsigned compartment) { state.semaphore.at(id) = compartment ? 1 | compartment << 4 : 0; }

 private:
  bool is_semaphore(uint32_t offset) const {
    return offset >= 0x100 && offset < 0x100 + 8 * state.semaphore.size() && offset % 8 == 4;
  }
  uint32_t *find(uint32_t offset) {
    if (offset >= 0x10 && offset < 0x10 + 4 * state.secure.size()) return &state.secure[(offset - 0x10) / 4];
    if (offset >= 0x30 && offset < 0x30 + 4 * state.privileged.size()) return &state.privileged[(offset - 0x30) / 4];
    if (offset < 0x100 || offset >= 0x100 + 8 * state.compartment.size()) return nullptr;
    uint32_t id = (offset - 0x100) / 8;
    return is_semaphore(offset) ? &state.semaphore[id] : &state.compartment[id];
  }
};

}  // namespace tarn::simboard
