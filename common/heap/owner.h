// Owners of resources: they release what they hold at the end of their scope, so that an error path is a plain return.
#pragma once

#include <new>
#include <utility>

#include "common/heap/heap.h"

namespace tarn {

// Owns a record or an array on the heap. It is null if memory was exhausted, so test it after creation.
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

// Base of interfaces whose objects are owned by an ObjectPtr. `new` returns null if memory is exhausted.
class HeapObject {
 public:
  virtual ~HeapObject() = default;
  static void *operator new(size_t size, std::align_val_t alignment) noexcept {
    return memalign(size_t(alignment), size);
  }
  static void *operator new(size_t size) noexcept { return tarn::malloc(size); }
  static void operator delete(void *block) { tarn::free(block); }
};

// Owns an object on the heap and calls its destructor, for objects that own other resources.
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

  // Returns null if memory is exhausted.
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
