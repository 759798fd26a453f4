// UUIDs as 16 bytes and as text.
#pragma once

#include "lib/types.h"

namespace tarn {

constexpr int UUID_STR_LEN = 36, UUID_BIN_LEN = 16;

// Bit 0: GUID byte order (first three groups little-endian); bit 1: upper case.
enum uuid_format_t : int { UUID_STR_FORMAT_STD = 0, UUID_STR_FORMAT_GUID = 1, UUID_STR_UPPER_CASE = 2 };

int uuid_str_valid(const char *text);
// Also accepts the names of well-known GUIDs. Returns 0 or -EINVAL.
[[nodiscard]] int uuid_str_to_bin(const char *text, u8 *binary, int format);
// Writes 36 characters and a terminator.
void uuid_bin_to_str(const u8 *binary, char *text, int format);
[[nodiscard]] int uuid_guid_get_bin(const char *name, u8 *binary);
const char *uuid_guid_get_str(const u8 *binary);

}  // namespace tarn
