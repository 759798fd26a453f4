// The question before fuses are burnt.
#pragma once

namespace tarn {

// Warns the user and asks; says so when nothing will be burnt.
bool confirm_programming();

}  // namespace tarn
