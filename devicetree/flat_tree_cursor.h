// Walks through the structure of a flat device tree, tag by tag, without ever leaving it. For code that reads a whole
// tree, and at each start: libfdt checks every byte of every name on its own.
#pragma once

#include <cstring>
#include <span>

#include <libfdt.h>

#include "lib/bytes.h"

namespace tarn {

class FlatTreeCursor {
 public:
  explicit FlatTreeCursor(const void *blob)
      : blob_{blob},
        plain_{fdt_version(blob) >= 17},
        words_{static_cast<const be32 *>(blob) + fdt_off_dt_struct(blob) / 4,
               plain_ ? fdt_size_dt_struct(blob) / 4 : 0},
        strings_{static_cast<const char *>(blob) + fdt_off_dt_strings(blob), plain_ ? fdt_size_dt_strings(blob) : 0} {
    if (!strings_.empty() && strings_.back()) strings_ = {};  // the last one does not end
  }

  // What the last step found: the name of a node or property, and the property's value.
  int offset = 0;
  const char *name = nullptr;
  const void *value = nullptr;
  int length = 0;

  // The next tag; FDT_END also where the tree is damaged, and then `damaged` is set.
  u32 next() {
    if (!plain_) return next_of_old_tree();
    offset = int(at_ * 4);
    if (at_ >= words_.size()) return fail();
    u32 tag = words_[at_++];
    switch (tag) {
      case FDT_BEGIN_NODE: {
        name = reinterpret_cast<const char *>(words_.data() + at_);
        size_t room = (words_.size() - at_) * 4, size = strnlen(name, room);
        if (size == room) return fail();
        at_ += size / 4 + 1;
        return tag;
      }
      case FDT_PROP: {
        if (words_.size() - at_ < 2) return fail();
        u32 size = words_[at_], name_at = words_[at_ + 1];
        at_ += 2;
        size_t value_words = (size_t{size} + 3) / 4;
        if (value_words > words_.size() - at_ || name_at >= strings_.size()) return fail();
        name = strings_.data() + name_at;
        value = words_.data() + at_;
        length = int(size);
        at_ += value_words;
        return tag;
      }
      case FDT_END_NODE:
      case FDT_NOP:
      case FDT_END: return tag;
      default: return fail();
    }
  }

  bool damaged = false;

 private:
  u32 fail() {
    damaged = true;
    return FDT_END;
  }

  // Trees before version 17 do not say how long their parts are, and before 16 they align values differently.
  u32 next_of_old_tree() {
    offset = next_offset_;
    u32 tag = fdt_next_tag(blob_, offset, &next_offset_);
    if (tag == FDT_BEGIN_NODE) name = static_cast<const char *>(fdt_offset_ptr(blob_, offset + FDT_TAGSIZE, 1));
    if (tag == FDT_PROP) value = fdt_getprop_by_offset(blob_, offset, &name, &length);
    bool bad = next_offset_ < 0 || (tag == FDT_BEGIN_NODE && !name) || (tag == FDT_PROP && !value);
    return bad ? fail() : tag;
  }

  const void *blob_;
  bool plain_;
  std::span<const be32> words_;
  std::span<const char> strings_;
  size_t at_ = 0;
  int next_offset_ = 0;
};

}  // namespace tarn
