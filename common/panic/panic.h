// Fatal errors: print a message, then reset the board or stop.
#pragma once

#include "common/text/checked_format.h"
#include "lib/containers/linker_list.h"

namespace tarn {

[[noreturn]] void panic_unchecked(const char *format, ...);
template <class... Arguments>
[[noreturn, gnu::always_inline]] inline void panic(Format<Arguments...> format, Arguments... arguments) {
  panic_unchecked(format.text, arguments...);
}
// For a string that is not a format.
[[noreturn]] void panic_str(const char *text);
// Stops without a reset.
[[noreturn]] void hang();

// A function that resets the board. A panic calls the registered ones in turn, until one doesn't return.
struct reset_function {
  void (*reset)();
};
LINKER_LIST(reset_function, reset_function)
#define RESET_FUNCTION(entry) LINKER_LIST_ENTRY(::tarn::reset_function, reset_function, entry)

}  // namespace tarn
