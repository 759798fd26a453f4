// Property values as the "fdt" command reads, prints and parses them.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// True for one or more texts, none empty, each with its terminating zero byte.
bool is_string_list(ByteView value);

// Strings in quotation marks, <cells> or [bytes].
void print_property_value(ByteView value);

// Stores a value, or one element of it, in an environment variable; an index of -1 means the whole. 0, or 1 when there
// is no such element.
[[nodiscard]] int store_property_value(ByteView value, const char *variable, int index);

// Turns command arguments into a value: "<1 0x2 ?>", "[01 ff]" or strings. `buffer` holds the old value, from which
// "?" keeps cells. Returns the length, or -1 after a message.
[[nodiscard]] int parse_property_value(std::span<char *const> arguments, ByteSpan buffer);

}  // namespace tarn
