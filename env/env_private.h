// What the files of the environment share among themselves.
#pragma once

#include "common/global_data.h"
#include "env/env.h"

namespace tarn {

// The counter of the stored copy that was read or last written.
extern u8 env_counter;

// Which of two copies counts; null for one that could not be read.
env_valid env_current_copy(const char *first, const char *second);

// Before a save: what the medium holds now decides which copy stays untouched, and not what was loaded at the start,
// perhaps from another card or with a read error. False when neither copy is good; then nothing changes.
bool env_follow_medium(const char *first, const char *second);

// A save goes to the copy that is not current...
inline bool env_saves_to_second() { return gd->env_valid == ENV_VALID; }
// ...which is the current one from then on.
inline void env_saved(bool second) { gd->env_valid = second ? ENV_REDUND : ENV_VALID; }

}  // namespace tarn
