/*
 * Checks the conversions between UTF-8, UTF-16, single code points and code page 437, first with
 * chosen cases and then with every code point. The functions for single characters take the
 * address of a pointer and move it past what they handled, so the tests compare the pointer as
 * well as the code. Invalid input decodes to -1, while conversions of whole texts put a question
 * mark in its place. Reading typed characters runs on prepared console input and a clock variable.
 */
#include "common/text/charset.h"

#include <gtest/gtest.h>

#include "common/heap/heap.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

TEST(Charset, DecodesUtf8) {
  // `consumed` shows where decoding resumes after an error. 0xc0 can't start a character, so only
  // that byte is taken. 0xf4 0x90 would exceed 0x10ffff, which the second byte reveals, so two are
  // taken. The final zero is never passed, neither in a character cut short nor in an empty text.
  struct {
    const char *text;
    s32 code;
    int consumed;
  } cases[] = {{"\xe2\x82\xac", 0x20ac, 3},
               {"\xc0\x80", -1, 1},
               {"\xf4\x90\x80\x80", -1, 2},
               {"\xf0\x9f\x98\x80", 0x1f600, 4},
               {"\xe2\x82", -1, 2},
               {"", 0, 0},
               {"\xc3\xa9", 0xe9, 2},
               {"\xf4\x8f\xbf\xbf", 0x10ffff, 4},
               {"\xff", -1, 1},
               {"\xc3", -1, 1},
               {"\xf0\x9f", -1, 2}};
  for (auto &c : cases) {
    const char *p = c.text;
    EXPECT_EQ(utf8_get(&p), c.code);
    EXPECT_EQ(p - c.text, c.consumed) << c.code;
  }
}

TEST(Charset, DecodesUtf16) {
  // A high surrogate takes the unit after it along even if that doesn't match, as with 0x41, but
  // not the end of the text.
  struct {
    char16_t text[3];
    s32 code;
    int consumed;
  } cases[] = {{{0xd83d, 0xde00}, 0x1f600, 2}, {{0xd83d, 0x41}, -1, 2}, {{0xdc00}, -1, 1},
               {{0xd800, 0xdc00}, 0x10000, 2}, {{0xd800}, -1, 1},       {{0}, 0, 0}};
  for (auto &c : cases) {
    const char16_t *p = c.text;
    EXPECT_EQ(utf16_get(&p), c.code);
    EXPECT_EQ(p - c.text, c.consumed);
  }
}

TEST(Charset, EveryCodePointSurvivesBothEncodings) {
  // Starts at 1 because 0 reads as the end of the text, and goes one past 0x10ffff to check that
  // the encoders refuse it.
  for (s32 code = 1; code <= 0x110000; ++code) {
    char bytes[5] = {}, *end = bytes;
    char16_t units[3] = {}, *end16 = units;
    bool valid = code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
    ASSERT_EQ(utf8_put(code, &end), valid ? 0 : -1);
    ASSERT_EQ(utf16_put(code, &end16), valid ? 0 : -1);
    if (!valid) {
      ASSERT_EQ(end, bytes);
      continue;
    }
    const char *p = bytes;
    const char16_t *p16 = units;
    ASSERT_EQ(utf8_get(&p), code);
    ASSERT_EQ(utf16_get(&p16), code);
    ASSERT_TRUE(p == end && p16 == end16);
  }
}

TEST(Charset, ConvertsTexts) {
  const char text8[] = "a\xc3\xa9\xff\xe2\x82\xac\xf0\x9f\x98\x80";
  const char16_t text16[] = u"a\u00e9?\u20ac\U0001f600";
  char16_t wide[16], *end16 = wide;
  EXPECT_EQ(utf8_utf16_strnlen(text8, 100), 6u);
  EXPECT_EQ(utf8_utf16_strcpy(&end16, text8), 0);
  EXPECT_EQ(u16_strcmp(wide, text16), 0);
  EXPECT_EQ(end16 - wide, 6);
  char narrow[16], *end = narrow;
  EXPECT_EQ(utf16_utf8_strnlen(text16, 100), 11u);
  // The limit counts characters of the source and not bytes written: four characters become 1 + 2
  // + 1 + 3 = 7 bytes.
  EXPECT_EQ(utf16_utf8_strncpy(&end, text16, 4), 0);
  EXPECT_STREQ(narrow, "a\xc3\xa9?\xe2\x82\xac");
  EXPECT_EQ(utf16_strnlen(text16, 100), 5u);

  // Unlike utf16_get(), this conversion keeps the 0x41 after the unpaired surrogate. The high
  // surrogate at the very end yields no output at all.
  const char16_t broken[] = {0xd83d, 0x41, 0xdc00, 0xd83d, 0xde00, 0xd83d};
  u8 bytes[16];
  u8 *last = utf16_to_utf8(bytes, broken, 6);
  EXPECT_EQ(std::string(bytes, last), "?A?\xf0\x9f\x98\x80");
}

TEST(Charset, WideStrings) {
  char16_t buffer[4] = u"ab";
  // Returns the units that the whole result would need with its final zero, 2 + 2 + 1 = 5,
  // although the buffer holds only "abc". A result above the given size therefore means that text
  // was cut off.
  EXPECT_EQ(u16_strlcat(buffer, u"cd", 4), 5u);
  EXPECT_EQ(u16_strcmp(buffer, u"abc"), 0);
  EXPECT_EQ(u16_strlcat(buffer, u"x", 2), 5u);
  EXPECT_EQ(u16_strsize(u"abc"), 8u);
  EXPECT_GT(u16_strncmp(u"b", u"a", 1), 0);
  EXPECT_EQ(u16_strncmp(u"abX", u"abY", 2), 0);
  EXPECT_EQ(u16_strcasecmp(u"\u00c9t\u00e9", u"\u00e9T\u00c9"), 0);
  EXPECT_LT(u16_strcasecmp(u"a", u"AB"), 0);
  char16_t *copy = u16_strdup(u"abc");
  EXPECT_EQ(u16_strcmp(copy, u"abc"), 0);
  free(copy);
}

TEST(Charset, CaseAndCodePage) {
  struct {
    s32 upper, lower;
  } pairs[] = {{'A', 'a'},       {0xc9, 0xe9},     {0x178, 0xff},  {0x100, 0x101},   {0x3a9, 0x3c9},  {0x416, 0x436},
               {0x1e82, 0x1e83}, {0x1f09, 0x1f01}, {0x1e9e, 0xdf}, {0x24b6, 0x24d0}, {0xff3a, 0xff5a}};
  for (auto [upper, lower] : pairs) {
    EXPECT_EQ(utf_to_lower(upper), lower);
    EXPECT_EQ(utf_to_upper(lower), upper);
    EXPECT_EQ(utf_to_upper(upper), upper);
  }
  // These stay as they are: 0xd7 is a multiplication sign amid the capital letters, and 0x4e00 has
  // no case.
  for (s32 code : {0x131, 0xd7, 0x4e00}) EXPECT_EQ(utf_to_upper(code), code);
  s32 code = 0xe9;
  EXPECT_EQ(utf_to_cp(&code, codepage_437), 0);
  EXPECT_EQ(code, 0x82);
  code = 0x416;
  // The code is replaced even though an error is returned, so a caller that ignores the error
  // still gets something printable.
  EXPECT_EQ(utf_to_cp(&code, codepage_437), -ENOENT);
  EXPECT_EQ(code, '?');
}

TEST(Charset, TypedCharacters) {
  // The invalid 0xff is skipped within the same call that returns the character after it.
  console_input = "\xff\xc3\xa9x";
  s32 code = 0;
  EXPECT_EQ(console_read_unicode(&code), 0);
  EXPECT_EQ(code, 0xe9);
  EXPECT_EQ(console_read_unicode(&code), 0);
  EXPECT_EQ(code, 'x');
  EXPECT_EQ(console_read_unicode(&code), 1);
  console_input = "\xe9";
  u64 start = clock_us;
  EXPECT_EQ(console_read_unicode(&code), 1);
  EXPECT_NEAR(double(clock_us - start), 1e4, 1e3) << "the rest of a character is only awaited for 10 ms";
}

}  // namespace
}  // namespace tarn
