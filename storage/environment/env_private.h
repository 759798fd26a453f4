// What the files of the environment share among themselves.
#pragma once

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "lib/error_codes.h"
#include "storage/environment/environment.h"

namespace tarn {

// The counter of the stored copy that was read or last written.
extern u8 env_counter;

// Which of two copies counts; null for one that could not be read.
env_valid env_current_copy(const environment_s *first, const environment_s *second);

// What could not be read when the variables were loaded. It may be good, and newer than they are.
enum class Unread { kNothing, kOneCopy, kEverything };
extern Unread env_unread;

// The two copies that every medium keeps. A save goes to the one that is not current, so that whatever interrupts it
// leaves the old settings.
struct EnvironmentCopies {
  HeapPtr<environment_s> block[2] = {allocate(), allocate()};
  bool readable[2] = {};
  bool unknown = false;  // whether one that can't be read holds settings

  explicit operator bool() const { return block[0] && block[1]; }
  // `read_copy(0 or 1, block)` returns 0, or -ENOENT where there is surely none.
  template <class Read>
  void read(Read read_copy) {
    unknown = false;
    for (int copy = 0; copy < 2; copy++) {
      int error = read_copy(copy, block[copy].get());
      readable[copy] = !error;
      if (error && error != -ENOENT) unknown = true;
    }
  }
  [[nodiscard]] int import() const;
  // Before a save. What the medium holds now decides which copy it must not touch, and not what was loaded at the
  // start, perhaps from another card. False, with a message, when it would replace settings that the loader has never
  // seen because of a read error.
  [[nodiscard]] bool follow() const;

  static bool saves_to_second() { return gd->env_valid == ENV_VALID; }
  static void saved(bool second) {
    gd->env_valid = second ? ENV_REDUND : ENV_VALID;
    env_unread = Unread::kNothing;
  }

  // Controllers may transfer by themselves, into whole cache lines.
  static HeapPtr<environment_s> allocate();
};

}  // namespace tarn
