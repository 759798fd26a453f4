// Functions that walk through a flat tree, on which nearly all of libfdt is based. libfdt checks every byte of every
// name separately. These versions skip a valid tag in one step, and leave anything unusual to libfdt, which returns the
// right error.
#include <bit>
#include <cstring>

#include <libfdt.h>

#include "lib/types.h"

extern "C" {
uint32_t __real_fdt_next_tag(const void *fdt, int offset, int *next_offset);
uint32_t __wrap_fdt_next_tag(const void *fdt, int offset, int *next_offset);
int __wrap_fdt_check_node_offset_(const void *fdt, int offset);
int __wrap_fdt_check_prop_offset_(const void *fdt, int offset);
int __wrap_fdt_next_node(const void *fdt, int offset, int *depth);
}

namespace {

constexpr uint32_t kLengthAndName = 8;  // before a property's value

class Structure {
 public:
  explicit Structure(const void *fdt) : fdt_{fdt} {
    auto *header = static_cast<const fdt_header *>(fdt);
    if (uintptr_t(fdt) % FDT_TAGSIZE || word(&header->version) < 17) return;
    uint32_t total = word(&header->totalsize), start = word(&header->off_dt_struct),
             size = word(&header->size_dt_struct);
    if (start % FDT_TAGSIZE || start > total || size > total - start || size > INT32_MAX) return;
    start_ = static_cast<const char *>(fdt) + start;
    size_ = size;
  }

  uint32_t tag_at(int offset, int *next_offset) const {
    if (offset < 0 || offset % FDT_TAGSIZE || size_ < uint32_t(offset) + FDT_TAGSIZE)
      return ask_libfdt(offset, next_offset);
    const char *at = start_ + offset + FDT_TAGSIZE;
    uint32_t left = size_ - uint32_t(offset) - FDT_TAGSIZE, length = 0;
    uint32_t tag = word(at - FDT_TAGSIZE);
    switch (tag) {
      case FDT_BEGIN_NODE: length = uint32_t(strnlen(at, left)) + 1; break;
      case FDT_PROP:
        if (left < kLengthAndName || word(at) > left - kLengthAndName) return ask_libfdt(offset, next_offset);
        length = kLengthAndName + word(at);
        break;
      case FDT_END_NODE:
      case FDT_NOP:
      case FDT_END: break;
      default: return ask_libfdt(offset, next_offset);
    }
    if (length > left) return ask_libfdt(offset, next_offset);
    *next_offset = int(tarn::align_up(uint32_t(offset) + FDT_TAGSIZE + length, FDT_TAGSIZE));
    return tag;
  }

  // Returns the offset after the tag at `offset`, or an error if that isn't `tag`.
  int behind(uint32_t tag, int offset) const {
    int next;
    return offset >= 0 && offset % FDT_TAGSIZE == 0 && tag_at(offset, &next) == tag ? next : -FDT_ERR_BADOFFSET;
  }

 private:
  static uint32_t word(const void *at) { return std::byteswap(*static_cast<const uint32_t *>(at)); }
  uint32_t ask_libfdt(int offset, int *next_offset) const { return __real_fdt_next_tag(fdt_, offset, next_offset); }

  const void *fdt_;
  const char *start_ = nullptr;
  uint32_t size_ = 0;
};

}  // namespace

uint32_t __wrap_fdt_next_tag(const void *fdt, int offset, int *next_offset) {
  return Structure{fdt}.tag_at(offset, next_offset);
}

int __wrap_fdt_check_node_offset_(const void *fdt, int offset) { return Structure{fdt}.behind(FDT_BEGIN_NODE, offset); }
int __wrap_fdt_check_prop_offset_(const void *fdt, int offset) { return Structure{fdt}.behind(FDT_PROP, offset); }

int __wrap_fdt_next_node(const void *fdt, int offset, int *depth) {
  Structure structure{fdt};
  int next = offset < 0 ? 0 : structure.behind(FDT_BEGIN_NODE, offset);
  if (next < 0) return next;
  for (;;) {
    offset = next;
    switch (structure.tag_at(offset, &next)) {
      case FDT_BEGIN_NODE:
        if (depth) ++*depth;
        return offset;
      case FDT_END_NODE:
        if (depth && --*depth < 0) return next;
        break;
      case FDT_END: return next >= 0 || (next == -FDT_ERR_TRUNCATED && !depth) ? -FDT_ERR_NOTFOUND : next;
    }
  }
}
