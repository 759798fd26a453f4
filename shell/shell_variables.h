// Shared by the shell and its local variables.
#pragma once

#include "lib/types.h"

namespace tarn {

extern uint last_return_code;  // the value of "$?"

// Creates the predefined variables.
void start_local_variables();

}  // namespace tarn
