// Keys, as terminals send them: characters, control characters, and escape sequences for the others.
#include <algorithm>

#include "common/console/console.h"
#include "common/text/charset.h"
#include "common/time/timing.h"
#include "efi/console/members.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

enum ScanCode : u16 {
  kNoScanCode,
  kUp,
  kDown,
  kRight,
  kLeft,
  kHome,
  kEnd,
  kInsert,
  kDelete,
  kPageUp,
  kPageDown,
  kF1,
  kF5 = kF1 + 4,
  kF9 = kF1 + 8,
  kF11 = 21,
  kEscapeKey = 23,
};
constexpr char kEscape = 0x1b;
constexpr ulong kSequencePatienceUs = 10'000;

// The characters of a sequence follow each other at once. A sequence that is cut short reads as ESC, which is none of
// them.
char next() { return term_get_char(kSequencePatienceUs).value_or(kEscape); }

// Terminals count the combinations of modifiers from 1.
u32 shift_state(int modifiers) {
  u32 state = EFI_SHIFT_STATE_VALID;
  if (!modifiers) return state;
  modifiers--;
  if (modifiers & 1) state |= EFI_LEFT_SHIFT_PRESSED;
  if (modifiers & 2) state |= EFI_LEFT_ALT_PRESSED;
  if (modifiers & 4) state |= EFI_LEFT_CONTROL_PRESSED;
  if (!modifiers || modifiers & 8) state |= EFI_LEFT_LOGO_PRESSED;
  return state;
}

struct Decoded {
  u16 scan_code;
  char last;  // the character, when there is no scan code
  u32 shift;
};

// What stands behind the first digit: perhaps another one, then ";" and modifiers, and the end.
char analyze_modifiers(u32 *shift) {
  char c = next(), result = 0;
  if (c != ';') {
    result = c;
    if (c == '~') return c;
    c = next();
  }
  int modifiers = 0;
  for (; is_digit(c) || c == ';'; c = next())
    if (is_digit(c)) modifiers = std::min(modifiers * 10 + c - '0', 99);
  *shift = shift_state(modifiers);
  return result ? result : c;
}

u16 cursor_key(char c) {
  if (c >= 'A' && c <= 'D') return u16(kUp + c - 'A');
  if (c == 'F') return kEnd;
  return c == 'H' ? kHome : kNoScanCode;
}

// ESC [ digit ...
u16 numbered_key(char digit, char end) {
  switch (digit) {
    case '1':
      if (end >= '1' && end <= '5') return u16(kF1 + end - '1');
      if (end >= '6' && end <= '9') return u16(kF5 + end - '6');
      return end == '~' ? kHome : cursor_key(end);
    case '2':
      if (end == '0' || end == '1') return u16(kF9 + end - '0');
      if (end == '3' || end == '4') return u16(kF11 + end - '3');
      return end == '~' ? kInsert : kNoScanCode;
    case '3': return kDelete;
    case '5': return kPageUp;
    default: return kPageDown;
  }
}

Decoded bracket_sequence() {
  char c = next();
  if (!strchr("12356", c) || !c) return {cursor_key(c), c, 0};
  u32 shift = 0;
  char end = analyze_modifiers(&shift);
  return {numbered_key(c, end), end, shift};
}

Decoded function_key() {
  char c = next();
  if (c == 'F') return {kEnd, c, 0};
  u32 shift = 0;
  if (c < 'P') {
    shift = shift_state(std::max(c - '0', 0));
    c = next();
  }
  return {c >= 'P' && c <= 'S' ? u16(kF1 + c - 'P') : u16(kNoScanCode), c, shift};
}

Decoded escape_sequence() {
  std::optional<char> c = term_get_char(kSequencePatienceUs);
  if (!c || *c == kEscape) return {kEscapeKey, 0, 0};
  if (*c == 'O') return function_key();
  if (*c == '[') return bracket_sequence();
  return {kNoScanCode, *c, EFI_SHIFT_STATE_VALID | EFI_LEFT_ALT_PRESSED};
}

// Of the control characters some have keys of their own.
bool needs_control_key(char16_t c) { return c && c < ' ' && c != '\b' && c != '\t' && c != '\n' && c != '\r'; }

}  // namespace

std::optional<char> term_get_char(ulong patience_us) {
  if (!wait_until([] { return tstc() != 0; }, patience_us)) return {};
  return char(getchar());
}

std::optional<efi_key_data> read_key() {
  constexpr s32 kRubout = 0x7f, kLastOfBasicPlane = 0xffff;
  s32 code;
  if (console_read_unicode(&code)) return {};
  if (code > kLastOfBasicPlane) code = '?';
  if (code == kRubout) code = '\b';
  Decoded key = {kNoScanCode, 0, 0};
  if (code == kEscape) {
    key = escape_sequence();
    code = u8(key.last);
  }
  efi_key_data result = {.key_state = {.key_shift_state = key.shift}};
  result.key.scan_code = key.scan_code;
  if (key.scan_code) {
    result.key_state.key_shift_state |= EFI_SHIFT_STATE_VALID;
    return result;
  }
  result.key.unicode_char = char16_t(code);
  if (code && code < ' ') result.key_state.key_shift_state |= EFI_SHIFT_STATE_VALID;
  if (needs_control_key(result.key.unicode_char)) result.key_state.key_shift_state |= EFI_LEFT_CONTROL_PRESSED;
  return result;
}

}  // namespace tarn
