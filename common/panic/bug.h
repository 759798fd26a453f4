// Checks of the program against itself: what fails here is our own mistake, not the user's or a device's.
#pragma once

namespace tarn {

// Names the place and ends in a panic.
[[noreturn]] void bug(const char *file = __builtin_FILE(), int line = __builtin_LINE(),
                      const char *function = __builtin_FUNCTION());
inline void bug_on(bool wrong, const char *file = __builtin_FILE(), int line = __builtin_LINE(),
                   const char *function = __builtin_FUNCTION()) {
  if (wrong) [[unlikely]]
    bug(file, line, function);
}

// Names the place and goes on; returns `wrong`.
bool warn_on(bool wrong, const char *file = __builtin_FILE(), int line = __builtin_LINE(),
             const char *function = __builtin_FUNCTION());

}  // namespace tarn
