// String helpers that the C library does not have.
#pragma once

#include "types.h"

namespace tarn {

// Copy and append within a buffer of `size` bytes, always terminated; return the length wanted.
size_t strlcpy(char *destination, const char *source, size_t size);
size_t strlcat(char *destination, const char *source, size_t size);
// Cuts trailing white space off and returns the first character behind leading white space.
char *strim(char *text);

}  // namespace tarn
