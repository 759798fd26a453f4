// Decodes what terminals send for keys: characters, control characters, and escape sequences for all other keys.
#include <algorithm>

#include "common/console/console.h"
#include "common/text/charset.h"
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
  kF6 = kF1 + 5,
  kF11 = kF1 + 10,
  kEscapeKey = 23,
};
constexpr char kEscape = 0x1b;
constexpr ulong kSequencePatienceUs = 10'000;

// The next character of an escape sequence. If none arrives in time, returns ESC, which can't be part of a sequence.
char next() { return term_get_char(kSequencePatienceUs).value_or(kEscape); }

// `modifiers` is a bit mask plus 1, as terminals send it, or 0 if they sent none.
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
  char last;  // the character, if there is no scan code
  u32 shift;
};

u16 cursor_key(char c) {
  if (c >= 'A' && c <= 'D') return u16(kUp + c - 'A');
  if (c == 'F') return kEnd;
  return c == 'H' ? kHome : kNoScanCode;
}

// Keys sent as ESC [ number, followed by "~" or by another character that some terminals send while a modifier is held.
u16 numbered_key(int number) {
  switch (number) {
    case 1: return kHome;
    case 2: return kInsert;
    case 3: return kDelete;
    case 4: return kEnd;
    case 5: return kPageUp;
    case 6: return kPageDown;
    case 11 ... 15: return u16(kF1 + number - 11);
    case 17 ... 21: return u16(kF6 + number - 17);
    case 23 ... 24: return u16(kF11 + number - 23);
    default: return kNoScanCode;
  }
}

// What follows ESC [: optional numbers separated by ";", the second of which gives the modifiers, and a final
// character.
std::optional<Decoded> bracket_sequence() {
  int numbers[2] = {}, separators = 0;
  bool numbered = false;
  char c = next();
  for (; is_digit(c) || c == ';'; c = next()) {
    numbered = true;
    if (c == ';') separators++;
    else if (separators < 2) numbers[separators] = std::min(numbers[separators] * 10 + c - '0', 9999);
  }
  if (c == 'R' && separators == 1) return {};  // a late answer to the request for the terminal's size
  u16 key = is_letter(c) ? cursor_key(c) : numbered_key(numbers[0]);
  return Decoded{key, c, numbered ? shift_state(numbers[1]) : 0};
}

Decoded function_key() {
  char c = next();
  u32 shift = 0;
  if (is_digit(c)) {
    shift = shift_state(c - '0');
    c = next();
  }
  if (c == 'M') c = '\r';  // Enter on the keypad
  return {c >= 'P' && c <= 'S' ? u16(kF1 + c - 'P') : cursor_key(c), c, shift};
}

std::optional<Decoded> escape_sequence() {
  std::optional<char> c = term_get_char(kSequencePatienceUs);
  if (!c || *c == kEscape) return Decoded{kEscapeKey, 0, 0};
  if (*c == 'O') return function_key();
  if (*c == '[') return bracket_sequence();
  return Decoded{kNoScanCode, *c, EFI_SHIFT_STATE_VALID | EFI_LEFT_ALT_PRESSED};
}

// Whether a control character is typed with the control key. Some, such as Tab, have keys of their own.
bool needs_control_key(char16_t c) { return c && c < ' ' && c != '\b' && c != '\t' && c != '\n' && c != '\r'; }

}  // namespace

std::optional<efi_key_data> read_key() {
  constexpr s32 kRubout = 0x7f, kLastOfBasicPlane = 0xffff;
  s32 code;
  if (console_read_unicode(&code)) return {};
  if (code > kLastOfBasicPlane) code = '?';
  if (code == kRubout) code = '\b';
  Decoded key = {kNoScanCode, 0, 0};
  if (code == kEscape) {
    std::optional<Decoded> sequence = escape_sequence();
    if (!sequence) return {};
    key = *sequence;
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
