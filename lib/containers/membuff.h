// A ring of bytes over the caller's storage. One byte always stays free.
#pragma once

#include "lib/types.h"

namespace tarn {

struct membuff {
  char *start, *end;
  char *head;  // where the next byte is written
  char *tail;  // where the next byte is read
};

void membuff_init(membuff *buffer, char *storage, int size);
// Returns how many bytes can be written in one piece, up to `limit` unless that is negative, and stores their address.
// With `update`, the bytes count as written.
int membuff_putraw(membuff *buffer, int limit, bool update, char **data);
// Reads a line up to a newline or another character below `minimum`. Returns its length, including the terminator that
// replaces this character, or 0 if there is no complete line that fits.
[[nodiscard]] int membuff_readline(membuff *buffer, char *line, int line_size, int minimum);

}  // namespace tarn
