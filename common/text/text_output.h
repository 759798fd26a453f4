// A bounded text buffer that keeps counting when it is full.
#pragma once

#include "lib/types.h"

namespace tarn {

class TextOutput {
 public:
  TextOutput(char *buffer, size_t size) : buffer_{buffer}, size_{size} {}

  void put(char c) {
    if (length_ < size_) buffer_[length_] = c;
    ++length_;
  }
  void put(const char *text, size_t length) {
    while (length--) put(*text++);
  }
  void put_hex(u64 value, uint digits) {
    while (digits--) put("0123456789abcdef"[value >> (digits * 4) & 15]);
  }
  void pad(char c, long count) {
    if (count <= 0) return;
    for (size_t end = length_ + size_t(count); length_ < end; ++length_) {
      if (length_ >= size_) {
        length_ = end;
        return;
      }
      buffer_[length_] = c;
    }
  }
  // Stores all of `text`. If it and a terminator don't fit, ends the stored text here instead.
  void put_whole(const char *text, size_t length) {
    bool fits = length_ + length < size_;
    while (length--) put(fits ? *text++ : '\0');
  }
  void terminate() {
    if (size_) buffer_[length_ < size_ ? length_ : size_ - 1] = 0;
  }
  size_t length() const { return length_; }

 private:
  char *buffer_;
  size_t size_, length_ = 0;
};

}  // namespace tarn
