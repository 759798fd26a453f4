// Integer names used throughout the loader, and small arithmetic helpers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace tarn {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;
using s8 = int8_t;
using s16 = int16_t;
using s32 = int32_t;
using s64 = int64_t;
using uint = unsigned int;
using ulong = unsigned long;
using phys_addr_t = u64;
using phys_size_t = u64;
using efi_status_t = u64;
using lbaint_t = u64;

constexpr u64 KiB = 1024, MiB = 1024 * KiB, GiB = 1024 * MiB;

template <class T>
constexpr T align_up(T value, std::type_identity_t<T> alignment) {
  return (value + alignment - 1) & ~(alignment - 1);
}

template <class T>
constexpr T align_down(T value, std::type_identity_t<T> alignment) {
  return value & ~(alignment - 1);
}

// Functions that return a pointer report an error as one of the last 4095 addresses.
template <class T = void>
T *error_pointer(long error) {
  return reinterpret_cast<T *>(error);
}
inline bool is_error(const void *pointer) { return reinterpret_cast<ulong>(pointer) >= -4095ul; }
inline int pointer_error(const void *pointer) { return int(reinterpret_cast<long>(pointer)); }

}  // namespace tarn
