// The shell's memory: growing strings, and a pool whose records live as long as one parsed list. If there is no memory
// left, the loader stops, so callers needn't check.
#pragma once

#include <new>
#include <string_view>

#include "common/heap/growing_array.h"

namespace tarn {

// Stops the loader when there is no memory.
void *shell_allocate(size_t size);

class Text {
 public:
  void append(char c);
  void append(std::string_view text);
  void cut(size_t size);
  void clear() { cut(0); }
  bool empty() const { return characters_.empty(); }
  size_t size() const { return characters_.size(); }
  char &operator[](size_t index) { return characters_[index]; }
  const char *c_str() const { return characters_.data() ? characters_.data() : ""; }
  std::string_view view() const { return {characters_.data(), characters_.size()}; }

 private:
  GrowingArray<char> characters_;  // followed by a terminating zero
};

class Pool {
 public:
  Pool() = default;
  Pool(const Pool &) = delete;
  ~Pool();

  void *allocate(size_t size);
  template <class T>
  T *make() {
    static_assert(std::is_trivially_destructible_v<T>);
    return new (allocate(sizeof(T))) T{};
  }

 private:
  struct alignas(16) Block {
    Block *next;
  };
  Block *blocks_ = nullptr;
};

}  // namespace tarn
