// What the files of the environment share among themselves.
#pragma once

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "storage/environment/environment.h"

namespace tarn {

// The counter of the stored copy that was read or last written.
extern u8 env_counter;

// Which of two copies counts; null for one that could not be read.
env_valid env_current_copy(const environment_s *first, const environment_s *second);

// The two copies that every medium keeps. A save goes to the one that is not current, so that whatever interrupts it
// leaves the old settings.
struct EnvironmentCopies {
  HeapPtr<environment_s> block[2] = {allocate(), allocate()};
  bool readable[2] = {};

  explicit operator bool() const { return block[0] && block[1]; }
  // `read_copy(0 or 1, block)` tells whether it succeeded.
  template <class Read>
  void read(Read read_copy) {
    for (int copy = 0; copy < 2; copy++) readable[copy] = read_copy(copy, block[copy].get());
  }
  int import() const;
  // What the medium holds now decides which copy a save must not touch, and not what was loaded at the start, perhaps
  // from another card or with a read error. False when neither copy is good; then nothing changes.
  bool follow() const;

  static bool saves_to_second() { return gd->env_valid == ENV_VALID; }
  static void saved(bool second) { gd->env_valid = second ? ENV_REDUND : ENV_VALID; }

  // Controllers may transfer by themselves, into whole cache lines.
  static HeapPtr<environment_s> allocate();
};

}  // namespace tarn
