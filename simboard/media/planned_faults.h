// Planned faults of a storage medium: they start at the n-th operation from now on, and happen once or permanently.
#pragma once

#include <cstdint>

#include "simboard/clock.h"

namespace tarn::simboard {

enum MediumOperation : unsigned {
  kReads = 1,  // of stored data, not of registers
  kWrites = 2,
  kErases = 4,
  kSwitches = 8,  // changes of an eMMC's settings
};

// Part of a medium's state, in addition to its current faults.
template <class Faults>
struct PlannedFaults {
  uint64_t at = 0;  // counts down: 1 is the next operation, 0 means that no fault is planned
  Faults faults{};
  bool lasting = false;                         // the faults become permanent, even over power cycles
  unsigned among = kReads | kWrites | kErases;  // the operations that `at` counts

  // To be called at the start of each operation, with the medium's current faults. Returns the faults that affect this
  // operation.
  Faults during(MediumOperation operation, Faults &present) {
    if (!at || !(among & operation) || --at) return present;
    if (lasting) present = faults;
    return faults;
  }
};

struct FlashFaults {
  bool erase_fails = false, program_fails = false;
  bool unreadable = false;  // NAND only: more bits are wrong than can be corrected
  bool stays_busy = false;
};

// The end of the busy time if only a reset or a power cycle makes the chip or card ready again.
constexpr Nanoseconds kForever = ~Nanoseconds(0);

}  // namespace tarn::simboard
