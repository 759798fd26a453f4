// Finds the bytes of a flat device tree that belong to a list of nodes, for checking their signature. Signing tools
// must select exactly the same bytes.
#include <algorithm>
#include <cstring>
#include <span>

#include <libfdt.h>

#include "boot/fit/image_signature.h"

namespace tarn {
namespace {

constexpr int kDeepest = 32;

// How much of a node is included.
enum class Cover { nothing, name, all };

// Merges adjacent pieces, and keeps counting when the list is full.
class RegionList {
 public:
  RegionList(fdt_region *regions, int room) : regions_{regions}, room_{room} {}
  void add(u32 start, u32 end) {
    if (count_ && start == end_) {
      if (count_ <= room_) regions_[count_ - 1].size += end - start;
    } else if (count_++ < room_) {
      regions_[count_ - 1] = {start, end - start};
    }
    end_ = end;
  }
  void extend(u32 size) {
    if (count_ && count_ <= room_) regions_[count_ - 1].size += size;
  }
  int count() const { return count_; }

 private:
  fdt_region *regions_;
  int room_, count_ = 0;
  u32 end_ = 0;
};

// The path of the current node; the root's is "/".
class Path {
 public:
  Path(char *text, int room) : text_{text}, room_{size_t(room)} {}
  // False when the path does not fit.
  bool enter(const char *name) {
    size_t separator = length_ > 1 || !length_, size = strlen(name);
    if (length_ + separator + size + 1 > room_) return false;
    if (separator) text_[length_++] = '/';
    memcpy(text_ + length_, name, size + 1);
    length_ += size;
    return true;
  }
  void leave() {
    while (length_ > 1 && text_[length_ - 1] != '/') length_--;
    if (length_ > 1) length_--;
    text_[length_] = 0;
  }
  const char *text() const { return text_; }

 private:
  char *text_;
  size_t room_, length_ = 0;
};

bool contains(std::span<const char *const> list, const char *text) {
  return std::ranges::any_of(list, [&](const char *entry) { return !strcmp(entry, text); });
}

Cover cover_child(Cover parent) { return parent == Cover::all ? Cover::name : Cover::nothing; }

}  // namespace

int fdt_find_regions(const void *fdt, const char *const inc[], int inc_count, const char *const exc_prop[],
                     int exc_prop_count, fdt_region region[], int max_regions, char *path_buffer, int path_len,
                     bool add_string_tab) {
  std::span included{inc, size_t(inc_count)}, excluded{exc_prop, size_t(exc_prop_count)};
  const u32 base = fdt_off_dt_struct(fdt);
  RegionList regions{region, max_regions};
  Path path{path_buffer, path_len};
  Cover covers[kDeepest + 1] = {Cover::nothing};  // by depth; the root node has depth 1
  int depth = 0;
  bool closed = false;

  for (int offset = 0, next;; offset = next) {
    bool counts = false;
    uint32_t tag = fdt_next_tag(fdt, offset, &next);
    if (next < 0) return next;
    switch (tag) {
      case FDT_BEGIN_NODE: {
        const char *name = fdt_get_name(fdt, offset, nullptr);
        if (!name) return -FDT_ERR_BADSTRUCTURE;
        if (!depth && (*name || closed)) return -FDT_ERR_BADLAYOUT;
        // Such a name could make a node appear to be elsewhere in the tree.
        if (depth && (!*name || strchr(name, '/'))) return -FDT_ERR_BADSTRUCTURE;
        if (depth == kDeepest) return -FDT_ERR_BADSTRUCTURE;
        if (!path.enter(name)) return -FDT_ERR_NOSPACE;
        covers[depth + 1] = contains(included, path.text()) ? Cover::all : cover_child(covers[depth]);
        counts = covers[++depth] != Cover::nothing;
        break;
      }
      case FDT_END_NODE:
        if (!depth) return -FDT_ERR_BADSTRUCTURE;
        counts = covers[depth--] != Cover::nothing;
        closed = !depth;
        path.leave();
        break;
      case FDT_PROP: {
        const char *name = nullptr;
        fdt_getprop_by_offset(fdt, offset, &name, nullptr);
        if (!name) return -FDT_ERR_BADSTRUCTURE;
        counts = covers[depth] == Cover::all && !contains(excluded, name);
        break;
      }
      case FDT_NOP: counts = covers[depth] == Cover::all; break;
      case FDT_END: counts = true; break;
    }
    if (counts) regions.add(base + offset, base + next);
    if (tag == FDT_END) {
      if (u32(next) != fdt_size_dt_struct(fdt)) return -FDT_ERR_BADLAYOUT;
      if (add_string_tab) regions.extend(fdt_size_dt_strings(fdt));
      return regions.count();
    }
  }
}

}  // namespace tarn
