// Globally unique identifiers in the byte order of UEFI and of GUID partition tables.
#pragma once

#include <cstring>

#include "lib/types.h"

namespace tarn {

struct efi_guid_t {
  u8 b[16];

  bool operator==(const efi_guid_t &other) const { return !memcmp(b, other.b, sizeof b); }
};

void not_a_guid();  // never defined: the compiler's error for a malformed string contains this name
// "5b1b31a1-9562-11d2-8e3f-00a0c969723b"_guid: the first three groups are stored little-endian.
consteval efi_guid_t operator""_guid(const char *text, size_t length) {
  constexpr u8 position[16] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
  efi_guid_t guid{};
  int digits = 0;
  for (size_t i = 0; i < length; ++i) {
    if (text[i] == '-') continue;
    int value = text[i] >= 'a' && text[i] <= 'f' ? text[i] - 'a' + 10 : text[i] - '0';
    if (value < 0 || value > 15 || digits >= 32) not_a_guid();
    u8 &byte = guid.b[position[digits++ / 2]];
    byte = u8(byte << 4 | value);
  }
  if (digits != 32) not_a_guid();
  return guid;
}

}  // namespace tarn
