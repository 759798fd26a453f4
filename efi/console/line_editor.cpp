// Reads a line of text from the user, for menus.
#include "common/text/format.h"
#include "common/time/timing.h"
#include "efi/console/console.h"
#include "efi/core/bracket.h"

namespace tarn {
namespace {

constexpr u16 kEscapeKey = 23;
constexpr char16_t kControlC = 3;

efi_input_key wait_for_key(efi_simple_text_input_protocol *cin) {
  efi_input_key key{};
  efi_status_t status;
  do {
    status = efi_call(cin->read_key_stroke, cin, &key);
    udelay(10'000);
  } while (status == EFI_NOT_READY);
  return key;
}

}  // namespace

efi_status_t efi_console_get_u16_string(efi_simple_text_input_protocol *cin, char16_t *buf, size_t count,
                                        efi_console_filter_func filter_func, int row, int col) {
  printf("\x1b[%d;%dH\x1b[0K\x1b[?25h", row, col);
  efi_call(cin->reset, cin, false);
  size_t length = 0;
  while (true) {
    efi_input_key key = wait_for_key(cin);
    if (key.unicode_char == '\b') {
      if (length) buf[--length] = 0;
      printf("\x1b[%d;%dH%ls \b", row, col, buf);  // the space erases the character: displays ignore \x1b[0K
      continue;
    }
    if (key.unicode_char == '\r' || key.unicode_char == '\n') {
      buf[length] = 0;
      return EFI_SUCCESS;
    }
    if (key.unicode_char == kControlC || key.scan_code == kEscapeKey) return EFI_ABORTED;
    bool ignored = key.unicode_char < ' ' || key.scan_code || length + 1 >= count;
    if (ignored || (filter_func && filter_func(&key) != EFI_SUCCESS)) continue;
    buf[length++] = key.unicode_char;
    printf("\x1b[%d;%dH%ls", row, col, buf);
  }
}

}  // namespace tarn
