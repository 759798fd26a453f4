// Assertions: a failure is a bug in the loader, not a mistake of the user or a device.
#pragma once

namespace tarn {

// Prints the source location, then panics.
[[noreturn]] void bug(const char *file = __builtin_FILE(), int line = __builtin_LINE(),
                      const char *function = __builtin_FUNCTION());
inline void bug_on(bool wrong, const char *file = __builtin_FILE(), int line = __builtin_LINE(),
                   const char *function = __builtin_FUNCTION()) {
  if (wrong) [[unlikely]]
    bug(file, line, function);
}

// Prints the source location if `wrong`, and continues. Returns `wrong`.
bool warn_on(bool wrong, const char *file = __builtin_FILE(), int line = __builtin_LINE(),
             const char *function = __builtin_FUNCTION());

}  // namespace tarn
