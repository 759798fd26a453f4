// Faster steps through flat trees. libfdt checks every character of a name by itself against the ends of the tree, and
// a start of the board takes hundreds of walks. The linker sends the library's calls of these functions here.
#include <libfdt.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

constexpr int kMaxDepth = 64;
constexpr uint32_t kPropertyHeader = sizeof(struct fdt_property);

// libfdt reads the header byte by byte, but trees are always aligned to words.
uint32_t word(const void *at) {
  static_assert(std::endian::native == std::endian::little);
  return __builtin_bswap32(*static_cast<const uint32_t *>(at));
}

// The structure block of a tree; offsets count from its start.
class Structure {
 public:
  explicit Structure(const void *fdt) {
    auto *header = static_cast<const fdt_header *>(fdt);
    uint32_t start = word(&header->off_dt_struct), total = word(&header->totalsize);
    version_ = word(&header->version);
    start_ = static_cast<const char *>(fdt) + start;
    size_ = start < total && start % FDT_TAGSIZE == 0 ? total - start : 0;
    if (version_ >= 17) size_ = std::min(size_, word(&header->size_dt_struct));
  }

  // The tag at `offset` and where the next one begins, or FDT_END and a negative code.
  uint32_t read_tag(int offset, int *next) const {
    *next = -FDT_ERR_TRUNCATED;
    if (offset < 0 || uint32_t(offset) > size_ || size_ - uint32_t(offset) < FDT_TAGSIZE) return FDT_END;
    const uint32_t left = size_ - uint32_t(offset);
    const char *at = start_ + offset;

    *next = -FDT_ERR_BADSTRUCTURE;
    uint64_t length = FDT_TAGSIZE;
    const uint32_t tag = word(at);
    if (tag == FDT_PROP) {
      if (left < kPropertyHeader) return FDT_END;
      const uint32_t value = word(at + FDT_TAGSIZE);
      length = uint64_t{kPropertyHeader} + value;
      // Old trees align long values to 8 bytes.
      if (version_ < 16 && value >= 8 && (uint32_t(offset) + kPropertyHeader) % 8) length += 4;
    } else if (tag == FDT_BEGIN_NODE) {
      length += strnlen(at + FDT_TAGSIZE, left - FDT_TAGSIZE) + 1;
    } else if (tag != FDT_END_NODE && tag != FDT_NOP && tag != FDT_END) {
      return FDT_END;
    }
    if (length > left) return FDT_END;
    *next = int((uint32_t(offset) + uint32_t(length) + FDT_TAGSIZE - 1) & ~(FDT_TAGSIZE - 1));
    return tag;
  }

  // What follows the tag at `offset`, which must be a certain one.
  int skip(uint32_t tag, int offset) const {
    int next;
    return offset % int(FDT_TAGSIZE) || read_tag(offset, &next) != tag ? -FDT_ERR_BADOFFSET : next;
  }

  int next_node(int offset, int *depth) const {
    int next = offset < 0 ? 0 : skip(FDT_BEGIN_NODE, offset);
    if (next < 0) return next;
    for (;;) {
      offset = next;
      switch (read_tag(offset, &next)) {
        case FDT_BEGIN_NODE:
          if (depth) ++*depth;
          return offset;
        case FDT_END_NODE:
          if (depth && --*depth < 0) return next;
          break;
        case FDT_END:
          return next >= 0 || (next == -FDT_ERR_TRUNCATED && !depth) ? -FDT_ERR_NOTFOUND : next;
      }
    }
  }

  int parent_of(int wanted) const {
    int ancestors[kMaxDepth], depth = 0;
    int node = 0;
    for (; node >= 0 && node < wanted && depth >= 0 && depth < kMaxDepth; node = next_node(node, &depth)) {
      ancestors[depth] = node;
    }
    if (node == -FDT_ERR_BADOFFSET) return -FDT_ERR_BADSTRUCTURE;
    if (node < 0 && node != -FDT_ERR_NOTFOUND) return node;
    if (node != wanted || depth < 0 || depth > kMaxDepth) return -FDT_ERR_BADOFFSET;
    return depth ? ancestors[depth - 1] : -FDT_ERR_NOTFOUND;
  }

  // The first node from `offset` on with a property of just this cell; `offset` is left behind that property.
  int find_cell(uint32_t value, int *offset, int *node) const {
    for (int next;; *offset = next) {
      uint32_t tag = read_tag(*offset, &next);
      if (tag == FDT_BEGIN_NODE) *node = *offset;
      if (tag == FDT_END) return next >= 0 || next == -FDT_ERR_TRUNCATED ? -FDT_ERR_NOTFOUND : next;
      if (tag != FDT_PROP) continue;
      const char *property = start_ + *offset;
      if (word(property + FDT_TAGSIZE) != sizeof value || word(property + kPropertyHeader) != value) continue;
      *offset = next;
      return *node;
    }
  }

 private:
  const char *start_;
  uint32_t size_, version_;
};

}  // namespace

extern "C" {

uint32_t __wrap_fdt_next_tag(const void *fdt, int offset, int *next) { return Structure{fdt}.read_tag(offset, next); }
int __wrap_fdt_check_node_offset_(const void *fdt, int offset) { return Structure{fdt}.skip(FDT_BEGIN_NODE, offset); }
int __wrap_fdt_check_prop_offset_(const void *fdt, int offset) { return Structure{fdt}.skip(FDT_PROP, offset); }
int __wrap_fdt_next_node(const void *fdt, int offset, int *depth) { return Structure{fdt}.next_node(offset, depth); }

int __wrap_fdt_first_subnode(const void *fdt, int offset) {
  int depth = 0;
  offset = Structure{fdt}.next_node(offset, &depth);
  return offset < 0 || depth != 1 ? -FDT_ERR_NOTFOUND : offset;
}

int __wrap_fdt_next_subnode(const void *fdt, int offset) {
  Structure structure{fdt};
  int depth = 1;
  do {
    offset = structure.next_node(offset, &depth);
    if (offset < 0 || depth < 1) return -FDT_ERR_NOTFOUND;
  } while (depth > 1);
  return offset;
}

int __wrap_fdt_parent_offset(const void *fdt, int offset) { return Structure{fdt}.parent_of(offset); }

// Hardly any property looks like the phandle; only those that do are worth a look at their name.
int __wrap_fdt_node_offset_by_phandle(const void *fdt, uint32_t phandle) {
  if (phandle == 0 || phandle == ~0u) return -FDT_ERR_BADPHANDLE;
  Structure structure{fdt};
  int offset = 0, node = -FDT_ERR_NOTFOUND, found;
  do found = structure.find_cell(phandle, &offset, &node);
  while (found >= 0 && fdt_get_phandle(fdt, found) != phandle);
  return found;
}
}
