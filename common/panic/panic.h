// The ends of the road: tell the user, then reset or stop.
#pragma once

#include "common/text/checked_format.h"
#include "lib/containers/linker_list.h"

namespace tarn {

[[noreturn]] void panic_unchecked(const char *format, ...);
template <class... Arguments>
[[noreturn, gnu::always_inline]] inline void panic(Format<Arguments...> format, Arguments... arguments) {
  panic_unchecked(format.text, arguments...);
}
// For text that is not a format.
[[noreturn]] void panic_str(const char *text);
// Stops without a reset.
[[noreturn]] void hang();

// What resets the board; the first one that is registered does it.
struct reset_function {
  void (*reset)();
};
LINKER_LIST(reset_function, reset_function)
#define RESET_FUNCTION(entry) LINKER_LIST_ENTRY(::tarn::reset_function, reset_function, entry)

}  // namespace tarn
