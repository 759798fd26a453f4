// Case-insensitive comparison, file name patterns, and conversion to and from FAT names.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_unicode_collation_protocol {
  ptrdiff_t (*stri_coll)(efi_unicode_collation_protocol *self, char16_t *s1, char16_t *s2);
  bool (*metai_match)(efi_unicode_collation_protocol *self, const char16_t *string, const char16_t *pattern);
  void (*str_lwr)(efi_unicode_collation_protocol *self, char16_t *string);
  void (*str_upr)(efi_unicode_collation_protocol *self, char16_t *string);
  void (*fat_to_str)(efi_unicode_collation_protocol *self, size_t fat_size, char *fat, char16_t *string);
  bool (*str_to_fat)(efi_unicode_collation_protocol *self, const char16_t *string, size_t fat_size, char *fat);
  const char *supported_languages;
};

inline constexpr efi_guid_t efi_guid_unicode_collation_protocol2 = "a4c751fc-23ae-4c3e-92e9-4964cf63f349"_guid;

}  // namespace tarn
