// Private to this folder: stores whether a bank is accepted or on trial.
#pragma once

#include "lib/types.h"

namespace tarn {

[[nodiscard]] int fwu_bank_state_update(bool trial_state, uint bank);

}  // namespace tarn
