// A byte ring that is filled in pieces and read by lines.
#include "lib/containers/membuff.h"

namespace tarn {

void membuff_init(membuff *buffer, char *storage, int size) {
  buffer->start = buffer->head = buffer->tail = storage;
  buffer->end = storage + size;
}

int membuff_putraw(membuff *buffer, int limit, bool update, char **data) {
  *data = buffer->head;
  if (!buffer->start || buffer->start == buffer->end) return 0;
  // The byte before the tail stays free; it is the storage's last one when the tail is at the start.
  long room = buffer->head < buffer->tail ? buffer->tail - buffer->head - 1
                                          : buffer->end - buffer->head - (buffer->tail == buffer->start);
  if (limit >= 0 && room > limit) room = limit;
  if (update) {
    buffer->head += room;
    if (buffer->head == buffer->end) buffer->head = buffer->start;
  }
  return int(room);
}

int membuff_readline(membuff *buffer, char *line, int line_size, int minimum) {
  if (line_size <= 0) return 0;
  const char *from = buffer->tail;
  for (int length = 0; length < line_size - 1 && from != buffer->head;) {
    char c = *from++;
    if (from == buffer->end) from = buffer->start;
    bool ends = c == '\n' || static_cast<unsigned char>(c) < minimum;
    line[length++] = ends ? '\0' : c;
    if (ends) {
      buffer->tail = const_cast<char *>(from);
      return length;
    }
  }
  line[0] = 0;
  return 0;
}

}  // namespace tarn
