// Reading an eraseblock node by node.
#pragma once

#include <expected>
#include <span>

#include "common/heap/growing_array.h"
#include "ubifs_info.h"

namespace tarn {

struct ubifs_scan_node {
  ubifs_key key;  // only for nodes that have one
  u64 sqnum;
  int type, offs, len;
  const u8 *node;

  template <class Node>
  const Node &as() const {
    return *reinterpret_cast<const Node *>(node);
  }
};

// The nodes of an eraseblock. They are stored in the caller's buffer.
class ubifs_scan_leb {
 public:
  int lnum = 0;
  int endpt = 0;  // end of the used part, aligned to I/O units

  std::span<const ubifs_scan_node> nodes() const { return {nodes_.data(), nodes_.size()}; }
  bool empty() const { return nodes_.empty(); }
  const ubifs_scan_node &last() const { return nodes_.back(); }
  void drop_last() { nodes_.cut(nodes_.size() - 1); }
  [[nodiscard]] int add(const u8 *node, int offs);  // 0 or -ENOMEM

 private:
  GrowingArray<ubifs_scan_node> nodes_;
};

using ubifs_scan_result = std::expected<ubifs_scan_leb, int>;

// ubifs_scan_a_node() returns the number of padding bytes to skip, or one of these.
enum : int {
  SCANNED_GARBAGE = 0,
  SCANNED_EMPTY_SPACE = -1,
  SCANNED_A_NODE = -2,
  SCANNED_A_CORRUPT_NODE = -3,
  SCANNED_A_BAD_PAD_NODE = -4,
};
[[nodiscard]] int ubifs_scan_a_node(const ubifs_info *c, const u8 *buf, int len, int lnum, int offs, bool quiet);

// Reads an eraseblock from `offs` on to the same offset in `sbuf`.
[[nodiscard]] int ubifs_start_scan(const ubifs_info *c, int lnum, int offs, u8 *sbuf);
// Collects nodes from `*offs` on, and sets `*offs` to their end. `code` tells why it stopped: it is one of the codes
// above, and SCANNED_EMPTY_SPACE also at the end of the eraseblock. `error` is 0 or -ENOMEM.
struct ubifs_scan_end {
  int code;
  int error;
};
ubifs_scan_end ubifs_scan_nodes(const ubifs_info *c, ubifs_scan_leb *sleb, const u8 *sbuf, int *offs, bool quiet);
// Reads and scans an eraseblock from `offs` on. Returns -EUCLEAN if it contains anything but nodes, padding and empty
// space.
[[nodiscard]] ubifs_scan_result ubifs_scan(const ubifs_info *c, int lnum, int offs, u8 *sbuf, bool quiet);
void ubifs_scanned_corruption(const ubifs_info *c, int lnum, int offs, const u8 *buf);

// Returns the offset of the first byte in [from, size) that is not erased, or `size` if all are.
int ubifs_end_of_erased(const u8 *buf, int from, int size);

}  // namespace tarn
