// Memory of the shell: texts that grow, and a pool whose records live as long as one parsed list. The shell cannot go
// on without memory, so nobody has to check.
#pragma once

#include <new>
#include <string_view>

#include "lib/types.h"

namespace tarn {

// Both stop the loader when there is no memory.
void *shell_allocate(size_t size);
void *shell_reallocate(void *block, size_t size);

class Text {
 public:
  Text() = default;
  Text(const Text &) = delete;
  ~Text();

  void append(char c);
  void append(std::string_view text);
  void cut(size_t size);
  void clear() { cut(0); }
  bool empty() const { return size_ == 0; }
  size_t size() const { return size_; }
  char &operator[](size_t index) { return data_[index]; }
  const char *c_str() const { return data_ ? data_ : ""; }
  std::string_view view() const { return {data_, size_}; }

 private:
  void reserve(size_t size);

  char *data_ = nullptr;
  size_t size_ = 0, capacity_ = 0;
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
