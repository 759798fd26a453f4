// Property values as the "fdt" command reads, prints and parses them.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// Returns whether the value consists of one or more printable strings, none empty, each with its terminating zero byte.
bool is_string_list(ByteView value);

// Prints a value as strings in quotation marks, <cells> or [bytes].
void print_property_value(ByteView value);

// Stores one element of a value in an environment variable. If `index` is -1, stores the whole value, or the first
// string of a list. Returns 0, or 1 if there is no such element or the value can't be stored.
[[nodiscard]] int store_property_value(ByteView value, const char *variable, int index);

// Turns command arguments into a value: "<1 0x2 ?>", "[01 ff]" or strings. `buffer` holds the old value, from which "?"
// keeps cells. Returns the length, or a negative error code after printing a message.
[[nodiscard]] int parse_property_value(std::span<char *const> arguments, ByteSpan buffer);

}  // namespace tarn
