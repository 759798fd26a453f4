// Shared by the files of the stored environment.
#pragma once

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "lib/error_codes.h"
#include "storage/environment/environment.h"

namespace tarn {

// The counter of the stored copy that was read or last written.
extern u8 env_counter;

// Returns which of two copies is current. Null stands for a copy that could not be read.
env_valid env_current_copy(const environment_s *first, const environment_s *second);

// What could not be read when the variables were loaded. It may be valid, and newer than the loaded variables.
enum class Unread { kNothing, kOneCopy, kEverything };
extern Unread env_unread;

// The two copies of the environment on a medium. Saving overwrites the one that is not current, so that the old
// settings survive an interruption.
struct EnvironmentCopies {
  HeapPtr<environment_s> block[2] = {allocate(), allocate()};
  bool readable[2] = {};
  bool unknown = false;  // a copy could not be read, but may hold settings

  explicit operator bool() const { return block[0] && block[1]; }
  // `read_copy(copy, block)` reads copy 0 or 1. It returns 0, -ENOENT if the copy certainly doesn't exist, or another
  // error.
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
  // To be called before saving. Finds out which copy is current and must not be overwritten. This depends on what the
  // medium holds now: the variables may have been loaded from another card. Returns false, after a message, if saving
  // would replace settings that the loader could never read.
  [[nodiscard]] bool follow() const;

  static bool saves_to_second() { return gd->env_valid == ENV_VALID; }
  static void saved(bool second) {
    gd->env_valid = second ? ENV_REDUND : ENV_VALID;
    env_unread = Unread::kNothing;
  }

  // Returns zeroed memory that is suitable for DMA.
  static HeapPtr<environment_s> allocate();
};

}  // namespace tarn
