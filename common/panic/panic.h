// The ends of the road: tell the user, then reset or stop.
#pragma once

namespace tarn {

[[noreturn]] void panic(const char *format, ...);
// For text that is not a format.
[[noreturn]] void panic_str(const char *text);
// Stops without a reset.
[[noreturn]] void hang();

}  // namespace tarn
