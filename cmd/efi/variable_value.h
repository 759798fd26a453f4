// Values of UEFI variables as users write them.
#pragma once

#include "common/heap/heap.h"
#include "lib/types.h"

namespace tarn {

// A value assembled from operands, on the heap.
class VariableValue {
 public:
  VariableValue() = default;
  VariableValue(const VariableValue &) = delete;
  ~VariableValue() { free(data_); }

  // Appends the value of an operand: "=0x1234" is a number of 1, 2, 4 or 8 bytes, "=H00ff" is bytes, ="text" and
  // anything else is a string. Returns false if the operand is malformed or memory runs out.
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
