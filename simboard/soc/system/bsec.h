// The one-time-programmable fuses. The normal world sees only the lock bits of this controller; words are read and
// programmed through the secure firmware, which uses the functions below.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "simboard/media/planned_faults.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct FuseFaults {
  bool refuses = false;  // words can't be written, overridden or locked
};

struct BsecState {
  static constexpr uint32_t kWords = 368;
  std::array<uint32_t, kWords> fuses{}, shadow{};
  std::array<uint32_t, (kWords + 31) / 32> locked{};
  FuseFaults faults;
  PlannedFaults<FuseFaults> planned_faults;
};

class Bsec : public StatefulPeripheral<BsecState> {
 public:
  static constexpr uint64_t kBase = 0x44000000;
  static constexpr uint32_t kWords = BsecState::kWords, kLocks = 0x4c;

  Bsec() : StatefulPeripheral("bsec", kBase, 0x1000) { state = new_module(); }

  uint32_t read(uint32_t offset, unsigned) override {
    uint32_t index = (offset - kLocks) / 4;
    return offset >= kLocks && index < state.locked.size() ? state.locked[index] : 0;
  }
  void write(uint32_t, unsigned, uint32_t) override {}

  void reset(Reset) override { state.shadow = state.fuses; }

  std::optional<uint32_t> read_fuse(uint64_t word) const {
    return word < kWords ? std::optional(state.fuses[word]) : std::nullopt;
  }
  std::optional<uint32_t> read_shadow(uint64_t word) const {
    return word < kWords ? std::optional(state.shadow[word]) : std::nullopt;
  }
  bool write_shadow(uint64_t word, uint32_t value) {
    if (word >= kWords || refuses()) return false;
    state.shadow[word] = value;
    return true;
  }
  // A fuse can be blown but never mended: bits only go from 0 to 1.
  bool program(uint64_t word, uint32_t value) {
    if (word >= kWords || is_locked(word) || refuses()) return false;
    state.fuses[word] |= value;
    state.shadow[word] = state.fuses[word];
    return true;
  }
  bool lock(uint64_t word) {
    if (word >= kWords || refuses()) return false;
    state.locked[word / 32] |= 1u << (word % 32);
    return true;
  }
  bool is_locked(uint64_t word) const { return state.locked[word / 32] >> (word % 32) & 1; }

  // All words at once, as host tools exchange them with the secure firmware: a header, then each word with its state.
  static constexpr size_t kImageHead = 8, kImageSize = kImageHead + 8 * kWords;
  std::vector<std::byte> image() const;
  // Burns and locks what is set in the image. Returns false, and changes nothing, if the size is wrong or a locked word
  // would have to change.
  bool program_image(std::span<const std::byte> image);

  FuseFaults &faults() { return state.faults; }
  PlannedFaults<FuseFaults> &planned_faults() { return state.planned_faults; }  // reads don't count

  // Sets a word to any value, as if it had been burnt at the factory.
  void set_word(uint32_t word, uint32_t value) { state.fuses.at(word) = state.shadow.at(word) = value; }

 private:
  bool refuses() { return state.planned_faults.during(kWrites, state.faults).refuses; }
  static BsecState new_module();
};

}  // namespace tarn::simboard
