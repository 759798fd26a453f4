// See device_tree.h.
#include "simboard/device_tree.h"

#include <cstring>
#include <string_view>
#include <vector>

namespace tarn::simboard {

namespace {

constexpr uint32_t kMagic = 0xd00dfeed;
enum Token : uint32_t { kBeginNode = 1, kEndNode = 2, kProperty = 3, kNop = 4 };

uint32_t word(std::span<const std::byte> tree, size_t at) {
  uint32_t value;
  // The first comparison keeps the subtraction from wrapping around when the offset is beyond the
  // end.
  if (at > tree.size() || tree.size() - at < 4) return 0;  // reads as a token that ends every walk
  memcpy(&value, tree.data() + at, 4);
  return __builtin_bswap32(value);
}

// The result points into the tree and ends at the terminator or, if that is absent, at the end of
// the tree.
std::string_view text(std::span<const std::byte> tree, size_t at) {
  if (at >= tree.size()) return {};
  const char *start = reinterpret_cast<const char *>(tree.data()) + at;
  return {start, strnlen(start, tree.size() - at)};
}

// Calls `visit(depth, node name, property name, value)` for each property, until it returns true.
template <class Visit>
void find_property(std::span<std::byte> tree, Visit visit) {
  if (!is_device_tree(tree)) return;
  // The header holds the offset of the structure block at byte 8 and that of the strings block at
  // byte 12.
  size_t at = word(tree, 8), strings = word(tree, 12);
  // The names of the open nodes, outermost first. Their number is the depth that `visit` gets, so
  // the root's properties have depth 1.
  std::vector<std::string_view> nodes;
  for (;;) {
    uint32_t token = word(tree, at);
    at += 4;
    if (token == kBeginNode) {
      nodes.push_back(text(tree, at));
      // Skips the name, its terminator and the padding to 4 bytes: the root's empty name takes 4
      // bytes, and "cpus" takes 8.
      at += (nodes.back().size() + 4) & ~size_t(3);
    } else if (token == kEndNode && !nodes.empty()) {
      nodes.pop_back();
    } else if (token == kProperty && !nodes.empty()) {
      uint32_t length = word(tree, at);
      size_t value = at + 8;
      // Checked before `subspan`, which requires a range inside the tree. Comparing with the
      // remaining size avoids an overflow of value + length.
      if (value > tree.size() || length > tree.size() - value) return;
      if (visit(nodes.size(), nodes.back(), text(tree, strings + word(tree, at + 4)), tree.subspan(value, length)))
        return;
      // A value has no extra terminator, unlike a node's name, so 5 bytes take 8 and 8 bytes stay
      // 8.
      at = value + ((size_t(length) + 3) & ~size_t(3));
    } else if (token != kNop) {
      // Reached at the end token, at an unknown one, and at a property or node end outside of any
      // node.
      return;
    }
  }
}

// Keeps the property's length, as a longer value would move everything behind it. One byte must
// remain for the terminator: "disabled" takes 9 bytes, so "okay" fits and is followed by five
// zeros, but a value of 4 bytes is refused.
bool replace_text(std::span<std::byte> value, std::string_view text) {
  if (value.size() <= text.size()) return false;
  memset(value.data(), 0, value.size());
  memcpy(value.data(), text.data(), text.size());
  return true;
}

}  // namespace

bool is_device_tree(std::span<const std::byte> file) { return word(file, 0) == kMagic; }

void set_memory_size(std::span<std::byte> tree, uint64_t size) {
  find_property(tree, [size](size_t depth, std::string_view node, std::string_view name, std::span<std::byte> value) {
    // The value must be a 64-bit address followed by a 64-bit size, both big-endian. Other layouts
    // are left alone, and the address is not changed.
    if (depth != 2 || node != "memory@80000000" || name != "reg" || value.size() != 16) return false;
    uint64_t big_endian = __builtin_bswap64(size);
    memcpy(value.data() + 8, &big_endian, 8);
    return true;
  });
}

void enable_node(std::span<std::byte> tree, std::string_view wanted) {
  find_property(tree, [&](size_t, std::string_view node, std::string_view name, std::span<std::byte> value) {
    // The search ends at the first successful replacement. A matching node whose value is too
    // short doesn't stop it.
    return node == wanted && name == "status" && replace_text(value, "okay");
  });
}

void set_text(std::span<std::byte> tree, std::string_view wanted, std::string_view property, std::string_view text) {
  find_property(tree, [&](size_t, std::string_view node, std::string_view name, std::span<std::byte> value) {
    if (node == wanted && name == property) replace_text(value, text);
    // Returning false even after a replacement continues the walk, so that further nodes with this
    // name are changed too.
    return false;
  });
}

}  // namespace tarn::simboard
