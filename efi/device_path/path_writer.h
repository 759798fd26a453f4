// Builds a device path in two passes: the first determines its size, the second writes it to memory of that size.
#pragma once

#include <cstring>

#include "efi/api/device_path.h"
#include "efi/memory/memory.h"

namespace tarn {

constexpr efi_device_path kEndNode = {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, sizeof(efi_device_path)};
constexpr efi_device_path kInstanceEndNode = {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_INSTANCE_END,
                                              sizeof(efi_device_path)};

class PathWriter {
 public:
  explicit PathWriter(void *memory = nullptr) : next_{static_cast<u8 *>(memory)} {}

  // Adds a node of fixed size. Its header is filled in here.
  template <class Node>
  void node(u8 type, u8 sub_type, Node node) {
    node.dp = {type, sub_type, u16(sizeof node)};
    bytes(&node, sizeof node);
  }
  void bytes(const void *data, size_t size) {
    if (next_ && size) memcpy(next_ + size_, data, size);
    size_ += size;
  }
  void end() { bytes(&kEndNode, sizeof kEndNode); }
  size_t size() const { return size_; }

 private:
  u8 *next_;
  size_t size_ = 0;
};

// Returns the path that `fill` writes, in pool memory, or null. `fill` is called twice.
template <class Fill>
efi_device_path *make_path(Fill fill) {
  PathWriter measure;
  fill(measure);
  void *memory = efi_alloc(measure.size());
  if (!memory) return nullptr;
  PathWriter writer{memory};
  fill(writer);
  return static_cast<efi_device_path *>(memory);
}

}  // namespace tarn
