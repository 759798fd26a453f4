// Tests how the sequences that terminals send for a key are decoded for applications.
#include <gtest/gtest.h>

#include "efi/console/members.h"
#include "platform.h"

namespace tarn {
namespace {

constexpr u32 kPlain = EFI_SHIFT_STATE_VALID, kControl = kPlain | EFI_LEFT_CONTROL_PRESSED;

TEST(Keys, EscapeSequencesAreDecoded) {
  const struct {
    const char *typed;
    u16 scan_code;
    char16_t character;
    u32 shift;
  } cases[] = {
      {"\x1b[A", 1, 0, kPlain},      {"\x1bOA", 1, 0, kPlain},        {"\x1b[1;5A", 1, 0, kControl},
      {"\x1b[H", 5, 0, kPlain},      {"\x1bOH", 5, 0, kPlain},        {"\x1b[1~", 5, 0, kPlain},
      {"\x1b[F", 6, 0, kPlain},      {"\x1bOF", 6, 0, kPlain},        {"\x1b[4~", 6, 0, kPlain},
      {"\x1b[2~", 7, 0, kPlain},     {"\x1b[3~", 8, 0, kPlain},       {"\x1b[3^", 8, 0, kPlain},
      {"\x1b[5;5~", 9, 0, kControl}, {"\x1b[15~", 15, 0, kPlain},     {"\x1b[17~", 16, 0, kPlain},
      {"\x1b[21~", 20, 0, kPlain},   {"\x1b[24~", 22, 0, kPlain},     {"\x1bOQ", 12, 0, kPlain},
      {"\x1bO5Q", 12, 0, kControl},  {"\x1bOM", 0, '\r', kPlain},     {"\x1b", 23, 0, kPlain},
      {"\x1b\x1b", 23, 0, kPlain},   {"\x1b[Z", 0, 'Z', 0},           {"\x1bx", 0, 'x', kPlain | EFI_LEFT_ALT_PRESSED},
      {"\x01", 0, 1, kControl},      {"\t", 0, '\t', kPlain},         {"\x7f", 0, '\b', kPlain},
      {"\xc3\xbc", 0, 0xfc, 0},      {"\xf0\x9f\x98\x80", 0, '?', 0},
  };
  for (const auto &[typed, scan_code, character, shift] : cases) {
    SCOPED_TRACE(testing::PrintToString(typed));
    console_input = typed;
    std::optional<efi_key_data> key = read_key();
    ASSERT_TRUE(key);
    EXPECT_EQ(key->key.scan_code, scan_code);
    EXPECT_EQ(key->key.unicode_char, character);
    EXPECT_EQ(key->key_state.key_shift_state, shift);
    EXPECT_EQ(console_input, "");
  }
}

// If a terminal reports its size late, the report must not be taken for a key: a program may be waiting for any key.
TEST(Keys, ALateTerminalSizeReportIsNotAKey) {
  for (const char *answer : {"\x1b[24;80R", "\x1b[50;132R", "\x1b[48;5R", "\x1b[999;999R"}) {
    console_input = std::string{answer} + "x";
    EXPECT_FALSE(read_key()) << answer + 1;
    EXPECT_EQ(console_input, "x");
  }
}

}  // namespace
}  // namespace tarn
