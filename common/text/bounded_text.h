// Builds a string piece by piece in the caller's buffer. Text that doesn't fit is cut off, but never within a
// character.
#pragma once

#include <cstring>
#include <span>
#include <string_view>

#include "common/text/charset.h"
#include "common/text/format.h"

namespace tarn {

class BoundedText {
 public:
  explicit BoundedText(std::span<char> buffer) : buffer_{buffer} { buffer_[0] = 0; }

  template <class... Arguments>
  void add(Format<Arguments...> format, Arguments... arguments) {
    if (is_cut_) return;  // once text is missing, adding more would be misleading
    char *next = &buffer_[length_];
    int whole = snprintf(next, left(), runtime_format(format.text), arguments...);
    if (whole < 0 || size_t(whole) >= left()) is_cut_ = true;
    length_ += strlen(next);
    if (is_cut_) length_ = utf8_whole_length({buffer_.data(), length_});
    buffer_[length_] = 0;
  }

  // Appends all of `part`. If it doesn't fit, appends nothing and returns false.
  [[nodiscard]] bool append(std::string_view part) {
    if (is_cut_ || part.size() >= left()) return false;
    std::memcpy(&buffer_[length_], part.data(), part.size());
    length_ += part.size();
    buffer_[length_] = 0;
    return true;
  }

  std::string_view view() const { return {buffer_.data(), length_}; }
  bool empty() const { return !length_; }
  bool is_cut() const { return is_cut_; }
  size_t left() const { return buffer_.size() - length_; }  // including the terminator

 private:
  std::span<char> buffer_;
  size_t length_ = 0;
  bool is_cut_ = false;
};

}  // namespace tarn
