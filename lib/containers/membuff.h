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
// Room that can be written in one piece; `update` also claims it. A negative limit means no limit.
int membuff_putraw(membuff *buffer, int limit, bool update, char **data);
// Takes a line up to a newline or a character below `minimum`; 0 when none is complete.
[[nodiscard]] int membuff_readline(membuff *buffer, char *line, int line_size, int minimum);

}  // namespace tarn
