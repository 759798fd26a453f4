// Some editors begin a file with this mark, which would become part of its first word.
#pragma once

#include <string_view>

namespace tarn {

constexpr std::string_view without_byte_order_mark(std::string_view text) {
  return text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text;
}

}  // namespace tarn
