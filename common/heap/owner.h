// Owners of resources: what they hold is given back when they go out of scope, so that an error path is a plain return.
#pragma once

#include <utility>

#include "common/heap/heap.h"

namespace tarn {

// One zeroed record or an array on the heap. Test it after creation: memory can be exhausted.
template <class T>
class HeapPtr {
  static_assert(std::is_trivially_destructible_v<T>);

 public:
  HeapPtr() = default;
  explicit HeapPtr(T *block) : block_{block} {}
  HeapPtr(HeapPtr &&other) : block_{other.release()} {}
  HeapPtr &operator=(HeapPtr &&other) {
    reset(other.release());
    return *this;
  }
  ~HeapPtr() { tarn::free(const_cast<std::remove_const_t<T> *>(block_)); }

  static HeapPtr zeroed(size_t count = 1) { return HeapPtr{static_cast<T *>(calloc(count, sizeof(T)))}; }

  explicit operator bool() const { return block_; }
  T *get() const { return block_; }
  T *operator->() const { return block_; }
  T &operator*() const { return *block_; }
  T &operator[](size_t index) const { return block_[index]; }
  T *release() { return std::exchange(block_, nullptr); }
  void reset(T *block = nullptr) { tarn::free(const_cast<std::remove_const_t<T> *>(std::exchange(block_, block))); }

 private:
  T *block_ = nullptr;
};

// Runs a piece of code at the end of the scope, unless dismissed.
template <class Action>
class ScopeExit {
 public:
  explicit ScopeExit(Action action) : action_{std::move(action)} {}
  ScopeExit(const ScopeExit &) = delete;
  ~ScopeExit() {
    if (armed_) action_();
  }
  void dismiss() { armed_ = false; }

 private:
  Action action_;
  bool armed_ = true;
};

}  // namespace tarn
