/*
 * Reports failed checks with their source location: bug() then panics, while warn_on() hands the
 * condition back so that the caller can react.
 */
#include "common/panic/bug.h"

#include "common/panic/panic.h"
#include "common/text/format.h"

namespace tarn {

void bug(const char *file, int line, const char *function) {
  printf("BUG at %s:%d/%s()!\n", file, line, function);
  panic("BUG!");
}

bool warn_on(bool wrong, const char *file, int line, const char *function) {
  if (wrong) [[unlikely]]
    printf("WARNING at %s:%d/%s()!\n", file, line, function);
  return wrong;
}

}  // namespace tarn
