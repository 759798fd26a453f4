// Text output for applications, by escape sequences that terminals and the display's console understand.
#include <algorithm>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/video/console/vidconsole.h"
#include "efi/console/console.h"
#include "efi/console/members.h"
#include "efi/core/bracket.h"
#include "env/env.h"

namespace tarn {
namespace {

struct cout_mode {
  size_t columns, rows;
  bool present;
};
constinit cout_mode efi_cout_modes[] = {{80, 25, true}, {80, 50, false}, {0, 0, false}};
enum { kDetectedMode = 2 };

constinit simple_text_output_mode efi_con_mode = {.max_mode = 1, .cursor_visible = true};

const cout_mode &current_mode() { return efi_cout_modes[efi_con_mode.mode]; }
const cout_mode *find_mode(size_t number) {
  return number < size_t(efi_con_mode.max_mode) && efi_cout_modes[number].present ? &efi_cout_modes[number] : nullptr;
}

// --- Drawing ---

constexpr u8 kAnsiColours[] = {0, 4, 2, 6, 1, 5, 3, 7};  // of black, blue, green, cyan, red, magenta, brown, grey
constexpr size_t kLightGreyOnBlack = 7;

void efi_clear_screen() {
  printf("\x1b[2J\x1b[1;1H");
  efi_con_mode.cursor_column = efi_con_mode.cursor_row = 0;
}

void use_default_colours() {
  efi_con_mode.attribute = kLightGreyOnBlack;
  printf("\x1b[0;37;40m");
}

// Updates the cursor's position after a character was written.
void follow(char16_t unit) {
  constexpr char16_t kHighSurrogates = 0xd800, kLowSurrogates = 0xdc00;
  simple_text_output_mode &mode = efi_con_mode;
  if (unit == '\r') mode.cursor_column = 0;
  else if (unit == '\b') mode.cursor_column = std::max(mode.cursor_column - 1, 0);
  else if (unit == '\n') mode.cursor_column = 0, mode.cursor_row++;
  else if (unit >= ' ' && (unit < kHighSurrogates || unit >= kLowSurrogates)) mode.cursor_column++;
  if (size_t(mode.cursor_column) >= current_mode().columns) mode.cursor_column = 0, mode.cursor_row++;
  if (mode.cursor_row && size_t(mode.cursor_row) >= current_mode().rows) mode.cursor_row--;
}

efi_status_t efi_cout_output_string(efi_simple_text_output_protocol *self, const char16_t *string) {
  if (!self || !string) return EFI_INVALID_PARAMETER;
  HeapPtr<char> text{utf16_utf8_strdup(string)};
  if (!text) return EFI_OUT_OF_RESOURCES;
  fputs(stdout_file, text.get());
  for (; *string; string++) follow(*string);
  return EFI_SUCCESS;
}

// --- The protocol's other services ---

efi_status_t efi_cout_reset(efi_simple_text_output_protocol *, bool) {
  use_default_colours();
  efi_clear_screen();
  return EFI_SUCCESS;
}

efi_status_t efi_cout_test_string(efi_simple_text_output_protocol *, const char16_t *) { return EFI_SUCCESS; }

efi_status_t efi_cout_query_mode(efi_simple_text_output_protocol *, size_t number, size_t *columns, size_t *rows) {
  const cout_mode *mode = find_mode(number);
  if (!mode) return EFI_UNSUPPORTED;
  if (columns) *columns = mode->columns;
  if (rows) *rows = mode->rows;
  return EFI_SUCCESS;
}

efi_status_t efi_cout_set_mode(efi_simple_text_output_protocol *, size_t number) {
  if (!find_mode(number)) return EFI_UNSUPPORTED;
  efi_con_mode.mode = s32(number);
  efi_clear_screen();
  return EFI_SUCCESS;
}

efi_status_t efi_cout_set_attribute(efi_simple_text_output_protocol *, size_t attribute) {
  efi_con_mode.attribute = s32(attribute);
  if (!attribute) printf("\x1b[0;37;40m");
  else
    printf("\x1b[%u;%u;%um", uint(attribute >> 3 & 1), 30u + kAnsiColours[attribute & 7],
           40u + kAnsiColours[attribute >> 4 & 7]);
  return EFI_SUCCESS;
}

efi_status_t efi_cout_clear_screen(efi_simple_text_output_protocol *) {
  if (!efi_con_mode.attribute) use_default_colours();
  efi_clear_screen();
  return EFI_SUCCESS;
}

efi_status_t efi_cout_set_cursor_position(efi_simple_text_output_protocol *self, size_t column, size_t row) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (row >= current_mode().rows || column >= current_mode().columns) return EFI_UNSUPPORTED;
  printf("\x1b[%d;%dH", int(row + 1), int(column + 1));
  efi_con_mode.cursor_column = s32(column);
  efi_con_mode.cursor_row = s32(row);
  return EFI_SUCCESS;
}

efi_status_t efi_cout_enable_cursor(efi_simple_text_output_protocol *, bool enable) {
  printf("\x1b[?25%c", enable ? 'h' : 'l');
  efi_con_mode.cursor_visible = enable;
  return EFI_SUCCESS;
}

// --- The terminal's size ---

struct Size {
  size_t rows, columns;
};

std::optional<Size> size_of_display() {
  const char *output = env_get("stdout");
  if (!output || strncmp(output, "vidconsole", 10)) return {};
  const stdio_dev *screen = stdio_get_by_name("vidconsole");
  const auto *device = screen ? static_cast<udevice *>(screen->priv) : nullptr;
  const auto *text = device ? uclass_priv<vidconsole_priv>(device) : nullptr;
  if (!text) return {};
  return Size{size_t(text->rows), size_t(text->cols)};
}

constexpr ulong kPatienceUs = 100'000;

// Reads a number and its terminator.
std::optional<size_t> read_number(char terminator) {
  size_t number = 0;
  while (true) {
    std::optional<char> next = term_get_char(kPatienceUs);
    if (next == terminator) return number;
    if (!next || *next < '0' || *next > '9' || number > 9999) return {};
    number = number * 10 + size_t(*next - '0');
  }
}

std::optional<Size> ask_terminal() {
  printf(
      "\x1b"
      "7\x1b[r\x1b[999;999H\x1b[6n");  // the cursor stops at the bottom right corner, whose position is then requested
  std::optional<size_t> rows, columns;
  if (term_get_char(kPatienceUs) == '\x1b' && term_get_char(kPatienceUs) == '[') rows = read_number(';');
  if (rows) columns = read_number('R');
  printf(
      "\x1b"
      "8");
  if (!columns) return {};
  return Size{*rows, *columns};
}

bool is_mode(const cout_mode &mode, const Size &size) {
  return mode.present && mode.columns == size.columns && mode.rows == size.rows;
}

}  // namespace

constinit efi_simple_text_output_protocol efi_con_out = {
    efi_service<efi_cout_reset>,         efi_service<efi_cout_output_string>,
    efi_service<efi_cout_test_string>,   efi_service<efi_cout_query_mode>,
    efi_service<efi_cout_set_mode>,      efi_service<efi_cout_set_attribute>,
    efi_service<efi_cout_clear_screen>,  efi_service<efi_cout_set_cursor_position>,
    efi_service<efi_cout_enable_cursor>, &efi_con_mode,
};

void efi_setup_console_size() {
  static bool known;
  if (known) return;
  std::optional<Size> size = size_of_display();
  if (!size && tstc()) return;  // the terminal's answer couldn't be told from keys that were typed ahead
  known = true;
  if (!size) size = ask_terminal();
  if (!size || !size->rows || !size->columns) return;
  if (size->columns >= 80 && size->rows >= 50) {
    efi_cout_modes[1].present = true;
    efi_con_mode.max_mode = 2;
  }
  if (is_mode(efi_cout_modes[0], *size) || is_mode(efi_cout_modes[1], *size)) return;
  efi_cout_modes[kDetectedMode] = {size->columns, size->rows, true};
  efi_con_mode.max_mode = kDetectedMode + 1;
  efi_con_mode.mode = kDetectedMode;
}

}  // namespace tarn
