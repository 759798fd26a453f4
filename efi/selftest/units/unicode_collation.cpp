// Comparing and converting strings and file names.
#include "efi/api/unicode_collation.h"

#include <cstring>
#include <string_view>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Located by set_up and used by all the checks; null if the protocol wasn't found.
efi_unicode_collation_protocol *collation;

int set_up() {
  collation = efi_st_locate<efi_unicode_collation_protocol>(efi_guid_unicode_collation_protocol2);
  return collation ? 0 : efi_st_error("Unicode collation protocol is not available.\n");
}

int check_stri_coll() {
  static char16_t lower[] = u"first", upper[] = u"FIRST", second[] = u"second";
  struct {
    char16_t *s1, *s2;
    int sign;
  } cases[] = {{lower, upper, 0}, {lower, second, -1}, {second, lower, 1}};
  for (const auto &c : cases) {
    ptrdiff_t result = collation->stri_coll(collation, c.s1, c.s2);
    // Only the sign of the result matters, so it is reduced to -1, 0 or 1: a result of 7 gives 1 -
    // 0 = 1, and -3 gives 0 - 1 = -1.
    if ((result > 0) - (result < 0) != c.sign)
      return efi_st_error("stri_coll(\"%ps\", \"%ps\") = %d\n", c.s1, c.s2, int(result));
  }
  return 0;
}

int check_metai_match() {
  constexpr struct {
    const char16_t *pattern;
    bool matches;
  } cases[] = {{u"*", true},       {u"Da[rstu] Q-Tarn", true}, {u"Da[q-v] Q-Tarn", true},  {u"Da? Q-Tarn", true},
               {u"D*Ta*n", true},  {u"Da[xyz] Q-Tarn", false}, {u"Da[a-d] Q-Tarn", false}, {u"Da?? Q-Tarn", false},
               {u"D*Ta*nn", false}};
  for (const auto &c : cases) {
    bool result = collation->metai_match(collation, u"Das Q-Tarn", c.pattern);
    if (result != c.matches) return efi_st_error("metai_match returned %u\n", result);
  }
  return 0;
}

int check_case() {
  char16_t text[] = u"Q-Tarn";
  collation->str_lwr(collation, text);
  if (text != std::u16string_view{u"q-tarn"}) return efi_st_error("str_lwr returned \"%ps\"\n", text);
  // The conversion works in place, so the mixed-case text is put back before the next one. The
  // size includes the terminating zero.
  memcpy(text, u"Q-Tarn", sizeof text);
  collation->str_upr(collation, text);
  if (text != std::u16string_view{u"Q-TARN"}) return efi_st_error("str_upr returned \"%ps\"\n", text);
  return 0;
}

int check_fat_to_str() {
  char16_t text[16]{};
  char name[] = "Q-TARN!";
  // The size of 6 leaves out the exclamation mark, which must not appear in the result.
  collation->fat_to_str(collation, 6, name, text);
  if (text != std::u16string_view{u"Q-TARN"}) return efi_st_error("fat_to_str returned \"%ps\"\n", text);
  // Characters after the terminating zero don't belong to the name.
  char with_end[13] = {'K', 'a', 'f', 'b', '\xa0', 't', 'u', 'r', 0, 'x', 'x', 'x', 'x'};
  // Removes what the first conversion left, so that the check of text[10] sees only new
  // characters.
  memset(text, 0, sizeof text);
  collation->fat_to_str(collation, sizeof with_end, with_end, text);
  // The name ends at index 8, so a character here means that the conversion ran past the zero. The
  // comparison below couldn't notice that, as it stops at the first zero.
  if (text[10]) return efi_st_error("fat_to_str returned to many characters\n");
  if (text != std::u16string_view{u"Kafb\u00e1tur"}) return efi_st_error("fat_to_str returned \"%ps\"\n", text);
  return 0;
}

// Spaces and full stops are dropped, and characters not allowed in a FAT name become underscores,
// which the return value reports. The size limits the characters stored, not those read: all 8 of
// "Q -Tar.n" are needed to get the 6 of "Q-TARN".
int check_str_to_fat() {
  constexpr struct {
    const char16_t *text;
    size_t size;
    bool replaced;
    const char *name;
  } cases[] = {{u"Q -Tar.n", 6, false, "Q-TARN"}, {u"Q\\Tarn", 6, true, "Q_TARN"}};
  for (const auto &c : cases) {
    // Zeroed so that strcmp finds an end after the 6 characters.
    char name[16]{};
    bool replaced = collation->str_to_fat(collation, c.text, c.size, name);
    if (replaced != c.replaced || strcmp(name, c.name))
      return efi_st_error("str_to_fat returned %u, \"%s\"\n", replaced, name);
  }
  return 0;
}

int execute() {
  if (!collation) {
    efi_st_printf("Unicode collation protocol missing\n");
    return 1;
  }
  // Stops at the first check that fails.
  return check_stri_coll() || check_metai_match() || check_case() || check_fat_to_str() || check_str_to_fat();
}

}  // namespace

EFI_UNIT_TEST(unicoll) = {.name = "unicode collation", .setup = set_up, .execute = execute};

}  // namespace tarn
