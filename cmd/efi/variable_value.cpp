#include "cmd/efi/variable_value.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/text/format.h"
#include "lib/text/text.h"
#include "shell/numbers.h"

namespace tarn {

bool VariableValue::append(const void *bytes, size_t size) {
  auto *longer = static_cast<u8 *>(realloc(data_, size_ + size + 1));
  if (!longer) return false;
  data_ = longer;
  memcpy(data_ + size_, bytes, size);
  size_ += size;
  return true;
}

bool VariableValue::append_number(const char *digits) {
  size_t count = strlen(digits);
  if (count < 2 || count > 16 || count % 2 || !std::all_of(digits, digits + count, is_hex_digit)) return false;
  u64 number = leading_hex(digits);
  size_t size = 1;
  while (size * 2 < count) size *= 2;
  return append(&number, size);
}

bool VariableValue::append_bytes(const char *digits) {
  if (strlen(digits) % 2) return false;
  for (; *digits; digits += 2) {
    int high = hex_digit_value(digits[0]), low = hex_digit_value(digits[1]);
    if (high < 0 || low < 0) {
      printf("Error: illegal hexadecimal string\n");
      return false;
    }
    u8 byte = u8(high << 4 | low);
    if (!append(&byte, 1)) return false;
  }
  return true;
}

bool VariableValue::append_value(const char *text) {
  std::string_view value = text;
  if (value.starts_with("=0x")) return append_number(text + 3);
  if (value.starts_with("=H")) return append_bytes(text + 2);
  for (std::string_view opening : {"=\"", "=S\""}) {
    if (!value.starts_with(opening)) continue;
    value.remove_prefix(opening.size());
    return value.ends_with('"') && append(value.data(), value.size() - 1);
  }
  return append(text, value.size());
}

}  // namespace tarn
