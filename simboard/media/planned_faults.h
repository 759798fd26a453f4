// What will go wrong with a storage medium, and when: a few operations from now, once or for good.
#pragma once

#include <cstdint>

#include "simboard/clock.h"

namespace tarn::simboard {

enum MediumOperation : unsigned {  // transfers of data, not of registers
  kReads = 1,
  kWrites = 2,
  kErases = 4,
  kSwitches = 8,  // changes of an eMMC's settings
};

// Part of a medium's state, beside the faults that it has now.
template <class Faults>
struct PlannedFaults {
  uint64_t at = 0;  // 1 is the next operation; 0 when it has happened
  Faults faults{};
  bool lasting = false;  // they stay, also over power cycles
  unsigned among = kReads | kWrites | kErases;

  // Each operation begins by asking what is wrong while it lasts.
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

// Of a chip or card that needs a reset or its power cut to be ready again.
constexpr Nanoseconds kForever = ~Nanoseconds(0);

}  // namespace tarn::simboard
