// Owners of resources: what they hold is given back when they go out of scope, so that an error path is a plain return.
#pragma once

#include <new>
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

// Base of interfaces through which ObjectPtr owns their objects. `new` is null when the memory is exhausted.
class HeapObject {
 public:
  virtual ~HeapObject() = default;
  static void *operator new(size_t size, std::align_val_t alignment) noexcept {
    return memalign(size_t(alignment), size);
  }
  static void *operator new(size_t size) noexcept { return tarn::malloc(size); }
  static void operator delete(void *block) { tarn::free(block); }
};

// One record on the heap that owns things itself: they are given back with it.
template <class T>
class ObjectPtr {
 public:
  ObjectPtr() = default;
  explicit ObjectPtr(T *object) : object_{object} {}
  ObjectPtr(ObjectPtr &&other) : object_{other.release()} {}
  ObjectPtr &operator=(ObjectPtr &&other) {
    reset(other.release());
    return *this;
  }
  ~ObjectPtr() { reset(); }

  // Test it after creation: memory can be exhausted.
  static ObjectPtr create() {
    void *block = calloc(1, sizeof(T));
    return ObjectPtr{block ? new (block) T{} : nullptr};
  }

  explicit operator bool() const { return object_; }
  T *get() const { return object_; }
  T *operator->() const { return object_; }
  T &operator*() const { return *object_; }
  T *release() { return std::exchange(object_, nullptr); }
  void reset(T *object = nullptr) {
    T *old = std::exchange(object_, object);
    if (!old) return;
    old->~T();
    tarn::free(old);
  }

 private:
  T *object_ = nullptr;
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
