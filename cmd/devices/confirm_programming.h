// The confirmation that is required before fuses are burnt.
#pragma once

namespace tarn {

// Warns the user and asks for confirmation. If it isn't given, prints a message and returns false.
bool confirm_programming();

}  // namespace tarn
