// An array on the heap that grows at its end. Functions that add to it return false if memory is exhausted.
#pragma once

#include <algorithm>
#include <span>

#include "common/heap/owner.h"

namespace tarn {

template <class T>
class GrowingArray {
  static_assert(std::is_trivially_copyable_v<T>, "the elements are moved as bytes");

 public:
  GrowingArray() = default;
  GrowingArray(GrowingArray &&other) { *this = std::move(other); }
  // Assigning to `items_` frees the array held before. `other` is left empty with no room, so it
  // can be filled again.
  GrowingArray &operator=(GrowingArray &&other) {
    items_ = std::move(other.items_);
    size_ = std::exchange(other.size_, 0);
    room_ = std::exchange(other.room_, 0);
    return *this;
  }

  // If these fail, the array is unchanged. `item` and `items` may be in the array itself.
  [[nodiscard]] bool add(T item) {
    // `item` is a copy, so it stays valid even if reserve() moves the array it came from.
    if (!reserve(size_ + 1)) return false;
    items_[size_++] = item;
    return true;
  }
  [[nodiscard]] bool append(std::span<const T> items) {
    if (items.size() > room_ - size_) {
      // The old memory must live until both copies are done, because `items` may point into it. A
      // plain reserve() could free it first.
      GrowingArray larger;
      // Subtracting from kMost avoids the overflow that size_ + items.size() could have.
      if (items.size() > kMost - size_ || !larger.reserve(std::max(size_ + items.size(), grown()))) return false;
      std::copy(begin(), end(), larger.items_.get());
      std::copy(items.begin(), items.end(), larger.items_.get() + size_);
      larger.size_ = size_ + items.size();
      *this = std::move(larger);
      return true;
    }
    std::copy(items.begin(), items.end(), end());
    size_ += items.size();
    return true;
  }
  [[nodiscard]] bool reserve(size_t room) {
    if (room <= room_) return true;
    if (room > kMost) return false;
    // Growing by half plus 16 keeps repeated adds cheap: from empty, the room goes 16, 40, 76.
    room = std::max(room, grown());
    auto *larger = static_cast<T *>(realloc(items_.get(), room * sizeof(T)));
    if (!larger) return false;
    // realloc() has already dealt with the old block, so it is let go without being freed; reset()
    // alone would free it a second time.
    items_.release();
    items_.reset(larger);
    room_ = room;
    return true;
  }

  void cut(size_t size) { size_ = std::min(size_, size); }
  // `index` must be below size(). Later elements move down by one and keep their order.
  void remove(size_t index) {
    std::copy(begin() + index + 1, end(), begin() + index);
    size_--;
  }
  // The caller frees the memory.
  std::span<T> release() {
    room_ = 0;
    return {items_.release(), std::exchange(size_, 0)};
  }

  bool empty() const { return !size_; }
  size_t size() const { return size_; }
  T *data() const { return items_.get(); }
  T *begin() const { return items_.get(); }
  T *end() const { return items_.get() + size_; }
  T &back() const { return items_[size_ - 1]; }
  T &operator[](size_t index) const { return items_[index]; }

 private:
  // The limit is low enough that neither room * sizeof(T) nor the sum in grown() can overflow.
  static constexpr size_t kMost = size_t(PTRDIFF_MAX) / 2 / sizeof(T);
  size_t grown() const { return std::min(kMost, room_ + room_ / 2 + 16); }

  HeapPtr<T> items_;
  size_t size_ = 0, room_ = 0;
};

}  // namespace tarn
