// External data: integers with a fixed byte order, and a reader and a writer that check bounds.
#pragma once

#include <bit>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

#include "lib/types.h"

namespace tarn {

// An integer stored as bytes in a fixed order. It needs no alignment, so that on-disk records are plain structures.
template <class Int, std::endian Order>
class stored_int {
 public:
  constexpr stored_int() = default;
  constexpr stored_int(Int value) : bytes_{to_bytes(value)} {}
  constexpr operator Int() const {
    Int value;
    if (std::is_constant_evaluated()) value = std::bit_cast<Int>(bytes_);
    else __builtin_memcpy(&value, &bytes_, sizeof value);  // visible to the address sanitizer
    return Order == std::endian::native ? value : swap(value);
  }
  stored_int &operator+=(Int value) { return *this = Int(*this + value); }

 private:
  struct Bytes {
    u8 byte[sizeof(Int)];
  };
  static constexpr Int swap(Int value) {
    if constexpr (sizeof(Int) == 2) return Int(__builtin_bswap16(u16(value)));
    else if constexpr (sizeof(Int) == 4) return Int(__builtin_bswap32(u32(value)));
    else return Int(__builtin_bswap64(u64(value)));
  }
  static constexpr Bytes to_bytes(Int value) {
    return std::bit_cast<Bytes>(Order == std::endian::native ? value : swap(value));
  }
  Bytes bytes_{};
};

using be16 = stored_int<u16, std::endian::big>;
using be32 = stored_int<u32, std::endian::big>;
using be64 = stored_int<u64, std::endian::big>;
using le16 = stored_int<u16, std::endian::little>;
using le32 = stored_int<u32, std::endian::little>;
using le64 = stored_int<u64, std::endian::little>;

using ByteView = std::span<const std::byte>;
using ByteSpan = std::span<std::byte>;

inline ByteView bytes_at(const void *data, size_t size) { return {static_cast<const std::byte *>(data), size}; }
inline ByteSpan bytes_at(void *data, size_t size) { return {static_cast<std::byte *>(data), size}; }

// Limits a size so that the range doesn't extend past the end of the address space. Callers that don't know the length
// of their data pass the largest size.
inline size_t within_memory(const void *start, size_t size) {
  size_t room = ~reinterpret_cast<size_t>(start);
  return size < room ? size : room;
}

// Reads untrusted data from start to end. The functions return nothing or false if there isn't enough data left.
class Reader {
 public:
  explicit Reader(ByteView data) : data_{data} {}

  size_t left() const { return data_.size() - position_; }
  size_t position() const { return position_; }
  ByteView rest() const { return data_.subspan(position_); }

  template <class T>
  std::optional<T> take() {
    static_assert(std::is_trivially_copyable_v<T>);
    if (left() < sizeof(T)) return std::nullopt;
    T value;
    memcpy(static_cast<void *>(&value), data_.data() + position_, sizeof(T));
    position_ += sizeof(T);
    return value;
  }
  std::optional<ByteView> take(size_t size) {
    if (left() < size) return std::nullopt;
    position_ += size;
    return data_.subspan(position_ - size, size);
  }
  [[nodiscard]] bool skip(size_t size) { return take(size).has_value(); }
  // Returns a string, and skips the zero byte that terminates it.
  std::optional<std::string_view> take_string() {
    const char *text = reinterpret_cast<const char *>(data_.data()) + position_;
    const void *end = left() ? memchr(text, 0, left()) : nullptr;
    if (!end) return std::nullopt;
    std::string_view result{text, size_t(static_cast<const char *>(end) - text)};
    position_ += result.size() + 1;
    return result;
  }

 private:
  ByteView data_;
  size_t position_ = 0;
};

// Writes a message or record to a buffer. If a part doesn't fit, neither it nor any later part is stored, but they are
// counted: in the end, position() is the size that would have been needed.
class Writer {
 public:
  explicit Writer(ByteSpan room) : room_{room} {}

  size_t left() const { return overflowed() ? 0 : room_.size() - position_; }
  size_t position() const { return position_; }
  bool overflowed() const { return position_ > room_.size(); }
  // Returns what was written, nothing after an overflow: an incomplete message must not be used.
  ByteSpan written() const { return overflowed() ? ByteSpan{} : room_.first(position_); }

  // These return false if the data didn't fit.
  bool put_bytes(const void *data, size_t size) {
    ByteSpan place = skip(size);
    if (place.size() != size) return false;
    if (size) memcpy(place.data(), data, size);
    return true;
  }
  bool put_bytes(ByteView data) { return put_bytes(data.data(), data.size()); }
  template <class T>
  bool put(const T &record) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    return put_bytes(&record, sizeof record);
  }
  // Adds a terminating zero byte.
  bool put_string(std::string_view text) { return put_bytes(text.data(), text.size()) && put('\0'); }
  bool fill(size_t size, u8 value = 0) {
    ByteSpan place = skip(size);
    if (!place.empty()) memset(place.data(), value, size);
    return place.size() == size;
  }
  // Returns the next `size` bytes of the buffer, unchanged, for the caller to fill. The result is empty if they don't
  // fit.
  ByteSpan skip(size_t size) {
    size_t start = position_;
    bool fits = size <= left() && !overflowed();
    position_ = size > SIZE_MAX - position_ ? SIZE_MAX : position_ + size;
    return fits ? room_.subspan(start, size) : ByteSpan{};
  }

 private:
  ByteSpan room_;
  size_t position_ = 0;
};

}  // namespace tarn
