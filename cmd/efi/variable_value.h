// Values of UEFI variables as users write them.
#pragma once

#include "common/heap/heap.h"
#include "lib/types.h"

namespace tarn {

// Bytes put together on the heap.
class VariableValue {
 public:
  VariableValue() = default;
  VariableValue(const VariableValue &) = delete;
  ~VariableValue() { free(data_); }

  // "=0x1234" is a number of 1, 2, 4 or 8 bytes, "=H00ff" bytes, ="text" and anything else a text. False when it is
  // none of these.
  [[nodiscard]] bool append_value(const char *text);

  const u8 *data() const { return data_; }
  size_t size() const { return size_; }

 private:
  [[nodiscard]] bool append(const void *bytes, size_t size);
  [[nodiscard]] bool append_number(const char *digits);
  [[nodiscard]] bool append_bytes(const char *digits);

  u8 *data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace tarn
