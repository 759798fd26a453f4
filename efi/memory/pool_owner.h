// An owner for pool memory.
#pragma once

#include <utility>

#include "efi/memory/memory.h"

namespace tarn {

template <class T>
class PoolPtr {
 public:
  PoolPtr() = default;
  explicit PoolPtr(T *block) : block_{block} {}
  PoolPtr(PoolPtr &&other) : block_{other.release()} {}
  PoolPtr &operator=(PoolPtr &&other) {
    reset(other.release());
    return *this;
  }
  ~PoolPtr() { reset(); }

  explicit operator bool() const { return block_; }
  T *get() const { return block_; }
  T *operator->() const { return block_; }
  T &operator[](size_t index) const { return block_[index]; }
  // For functions that store the address of a new block. The owner must be empty.
  T **out() { return &block_; }
  T *release() { return std::exchange(block_, nullptr); }
  void reset(T *block = nullptr) {
    if (T *old = std::exchange(block_, block)) efi_free_pool(const_cast<std::remove_const_t<T> *>(old));
  }

 private:
  T *block_ = nullptr;
};

}  // namespace tarn
