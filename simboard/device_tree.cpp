// See device_tree.h.
#include "simboard/device_tree.h"

#include <cstring>
#include <string_view>

namespace tarn::simboard {

namespace {

constexpr uint32_t kMagic = 0xd00dfeed;
enum Token : uint32_t { kBeginNode = 1, kEndNode = 2, kProperty = 3, kNop = 4 };

uint32_t word(std::span<const std::byte> tree, size_t at) {
  uint32_t value;
  if (at > tree.size() || tree.size() - at < 4) return 0;  // reads as a token that ends every walk
  memcpy(&value, tree.data() + at, 4);
  return __builtin_bswap32(value);
}

std::string_view text(std::span<const std::byte> tree, size_t at) {
  if (at >= tree.size()) return {};
  const char *start = reinterpret_cast<const char *>(tree.data()) + at;
  return {start, strnlen(start, tree.size() - at)};
}

}  // namespace

void set_memory_size(std::span<std::byte> tree, uint64_t size) {
  if (word(tree, 0) != kMagic) return;
  size_t at = word(tree, 8), strings = word(tree, 12);
  int depth = 0;
  bool in_memory = false;
  for (;;) {
    uint32_t token = word(tree, at);
    at += 4;
    if (token == kBeginNode) {
      std::string_view name = text(tree, at);
      if (++depth == 2) in_memory = name == "memory@80000000";
      at += (name.size() + 4) & ~size_t(3);
    } else if (token == kEndNode) {
      if (--depth < 2) in_memory = false;
    } else if (token == kProperty) {
      uint32_t length = word(tree, at);
      size_t value = at + 8;
      if (in_memory && depth == 2 && length == 16 && text(tree, strings + word(tree, at + 4)) == "reg" &&
          value + 16 <= tree.size()) {
        uint64_t big_endian = __builtin_bswap64(size);
        memcpy(tree.data() + value + 8, &big_endian, 8);
        return;
      }
      at = value + ((size_t(length) + 3) & ~size_t(3));
    } else if (token != kNop) {
      return;
    }
  }
}

}  // namespace tarn::simboard
