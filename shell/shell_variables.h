// What the shell and its local variables know of each other.
#pragma once

#include "lib/types.h"

namespace tarn {

extern uint last_return_code;  // the value of "$?"

// The variables that are there from the start.
void start_local_variables();

}  // namespace tarn
