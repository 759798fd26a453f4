// Fatal errors: a panic resets the board, hang() stops it until the user resets it.
#include "common/panic/panic.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"

namespace tarn {

[[noreturn]] static void panic_finish() {
  puts("\n");
  // Output still waiting in a buffer would be lost in the reset.
  flush();
  for (const reset_function &function : reset_function_entries()) function.reset();
  // Reached if no reset function is registered or all of them return. It keeps the promise of
  // [[noreturn]].
  for (;;) {
  }
}

void panic_unchecked(const char *format, ...) {
  begin_fatal_message();
  va_list arguments;
  va_start(arguments, format);
  vprintf(format, arguments);
  va_end(arguments);
  panic_finish();
}

void panic_str(const char *text) {
  begin_fatal_message();
  puts(text);
  panic_finish();
}

void hang() {
  puts("### ERROR ### Please RESET the board ###\n");
  bootstage_error_name(BOOTSTAGE_ID_NEED_RESET, "hang");
  for (;;) {
  }
}

}  // namespace tarn

// The standard assert() macro calls this by name on failure, hence the C linkage outside the
// namespace.
extern "C" [[noreturn]] void __assert_fail(const char *assertion, const char *file, unsigned line,
                                           const char *function) noexcept {
  tarn::panic("%s:%u: %s: Assertion `%s' failed.", file, line, function, assertion);
}
