// The SoC's microcontroller. Its program is not executed; the model only knows whether it would run, and from where. It
// accesses memory as any device does, and boots from the vector table at the start of its memory.
#pragma once

#include <any>
#include <cstdint>
#include <cstring>
#include <span>

#include "simboard/bus.h"

namespace tarn::simboard {

struct CoprocessorState {
  enum class Condition {
    kStopped,
    kRunning,
    kCrashed,  // there was no program at its boot address
  };
  Condition condition = Condition::kStopped;
  bool held = true;  // it stops before its first instruction when it is reset
  uint32_t stack = 0, entry = 0;
  unsigned starts = 0;
};

class Coprocessor {
 public:
  // The part of the DRAM that is reserved for the coprocessor, and its address as the coprocessor sees it.
  static constexpr uint64_t kMemory = 0x84000000, kMemorySize = 0x800000;
  static constexpr uint32_t kDeviceMemory = 0x10000000;

  explicit Coprocessor(Bus &bus) : bus_(bus) {}

  // The two lines from the reset controller. The reset ends by itself.
  void reset_pulse() {
    state.condition = CoprocessorState::Condition::kStopped;
    if (!state.held) boot();
  }
  void hold_boot(bool held) {
    state.held = held;
    if (!held && state.condition == CoprocessorState::Condition::kStopped) boot();
  }

  bool running() const { return state.condition == CoprocessorState::Condition::kRunning; }

  // Addresses are the coprocessor's.
  bool read(uint32_t address, std::span<std::byte> bytes) {
    return inside(address, bytes.size()) && bus_.read(translate(address), bytes);
  }
  bool write(uint32_t address, std::span<const std::byte> bytes) {
    return inside(address, bytes.size()) && bus_.write(translate(address), bytes);
  }
  static uint64_t translate(uint32_t address) { return address - kDeviceMemory + kMemory; }

  void reset() { state = {}; }

  CoprocessorState state;

 private:
  static bool inside(uint32_t address, uint64_t length) {
    return address >= kDeviceMemory && uint64_t(address - kDeviceMemory) + length <= kMemorySize;
  }

  void boot() {
    uint32_t vectors[2]{};
    read(kDeviceMemory, std::as_writable_bytes(std::span(vectors)));
    state.stack = vectors[0];
    state.entry = vectors[1];
    state.starts++;
    bool plausible = inside(state.stack - 4, 4) && state.entry % 2 == 1 && inside(state.entry - 1, 2);
    state.condition = plausible ? CoprocessorState::Condition::kRunning : CoprocessorState::Condition::kCrashed;
  }

  Bus &bus_;
};

}  // namespace tarn::simboard
