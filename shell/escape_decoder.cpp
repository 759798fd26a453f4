// Cursor and editing keys of a terminal, which arrive as several characters.
#include <string_view>

#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr int kMore = 0;        // the sequence goes on
constexpr int kUnknown = -1;    // not a sequence that we know
constexpr int kSwallowed = -2;  // known, but ignored here

int final_letter(char c) {
  switch (c) {
    case 'A': return control_key('P');
    case 'B': return control_key('N');
    case 'C': return control_key('F');
    case 'D': return control_key('B');
    case 'F': return control_key('E');
    case 'H': return control_key('A');
    default: return kUnknown;
  }
}

int numbered_key(char digit) {
  switch (digit) {
    case '1':
    case '7': return control_key('A');
    case '3': return control_key('D');
    case '4':
    case '8': return control_key('E');
    default: return kUnknown;
  }
}

// What the sequence `saved`, `length` characters long so far, means when `c` follows.
int next_step(const char *saved, int length, char c) {
  switch (length) {
    case 1: return c == '[' || c == 'O' ? kMore : kUnknown;
    case 2:
      if (saved[1] == '[' && (c == '2' || numbered_key(c) != kUnknown)) return kMore;
      if (saved[1] == 'O' && c == 'M') return '\n';                    // Enter on the keypad
      if (saved[1] == 'O' && c >= 'P' && c <= 'S') return kSwallowed;  // F1 to F4
      return final_letter(c);
    case 3:
      if (saved[2] == '2' && c == '0') return kMore;
      return c == '~' ? numbered_key(saved[2]) : kUnknown;
    case 4:  // markers around pasted text: ESC [ 2 0 0 ~ and ESC [ 2 0 1 ~
      return c == '0' || c == '1' ? kMore : kUnknown;
    default: return c == '~' ? kSwallowed : kUnknown;
  }
}

// A terminal that was asked for its size may reply too late: ESC [ rows ; columns R. `numbers` is what has followed the
// bracket so far.
int report_step(std::string_view numbers, char c) {
  constexpr size_t kLongest = 9;
  bool behind_digit = !numbers.empty() && is_digit(numbers.back()), second = numbers.find(';') != numbers.npos;
  if (c == 'R') return behind_digit && second ? kSwallowed : kUnknown;
  if (c == '~' && behind_digit) return kSwallowed;  // a key without a meaning here, such as Page Up
  if (behind_digit && second && final_letter(c) != kUnknown) return final_letter(c);  // with Shift, Alt or Ctrl
  bool goes_on = is_digit(c) || (c == ';' && behind_digit && !second);
  return goes_on && numbers.size() < kLongest ? kMore : kUnknown;
}

}  // namespace

void cli_ch_init(cli_ch_state *cch) { *cch = {}; }

int cli_ch_process(cli_ch_state *cch, int ichar) {
  if (ichar == 0) {
    if (!cch->emitting) return 0;
    if (cch->emit_upto < cch->esc_len) return u8(cch->esc_save[cch->emit_upto++]);
    cli_ch_init(cch);
    return 0;
  }
  if (ichar == -ETIMEDOUT) {
    bool pending = cch->esc_len;
    cli_ch_init(cch);
    return pending ? kEscapeKey : 0;
  }
  if (ichar == '\n' || ichar == '\r') {
    cli_ch_init(cch);
    return '\n';
  }
  if (cch->esc_len == 0) {
    if (ichar != kEscapeKey) return ichar;
    cch->esc_save[cch->esc_len++] = kEscapeKey;
    return 0;
  }
  int step = next_step(cch->esc_save, cch->esc_len, char(ichar));
  if (step == kUnknown && cch->esc_len > 1 && cch->esc_save[1] == '[')
    step = report_step({cch->esc_save + 2, size_t(cch->esc_len - 2)}, char(ichar));
  if (step == kMore || step == kUnknown) cch->esc_save[cch->esc_len++] = char(ichar);
  if (step == kMore) return 0;
  if (step == kUnknown) {
    cch->emitting = true;
    cch->emit_upto = 1;
    return kEscapeKey;
  }
  cli_ch_init(cch);
  return step == kSwallowed ? 0 : step;
}

}  // namespace tarn
