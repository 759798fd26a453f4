// Builds the live tree from a flat one, and the table of aliases for its nodes.
#include <algorithm>
#include <climits>
#include <new>

#include <libfdt.h>

#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "devicetree/live_tree/live_tree.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Far deeper than any real tree; a damaged one must not exhaust the stack or, through its paths, the heap.
constexpr int kMaxDepth = 64;

constexpr char kNone[] = "<NULL>";

// Allocates parts of one block. Without a block, it only counts, to find out the size needed.
class Arena {
 public:
  explicit Arena(std::byte *memory = nullptr) : memory_{memory} {}
  size_t used() const { return used_; }
  bool counts_only() const { return !memory_; }

  // Allocates a record followed by `text_size` bytes.
  template <class T>
  T *take(size_t text_size = 0) {
    size_t at = align_up(used_, alignof(T));
    used_ = at + sizeof(T) + text_size;
    return memory_ ? new (memory_ + at) T{} : nullptr;
  }

 private:
  std::byte *memory_;
  size_t used_ = 0;
};

// Returns the string in a property, null if it isn't terminated.
const char *text_of(const property &prop) {
  return prop.length > 0 && memchr(prop.value, 0, prop.length) ? static_cast<const char *>(prop.value) : nullptr;
}

class Unflattener {
 public:
  Unflattener(const void *blob, Arena &arena) : blob_{blob}, arena_{arena} {}

  device_node *root() const { return root_; }

  // Returns false if the structure of the blob is damaged.
  bool run() {
    for (int next = 0;;) {
      const int offset = next;
      switch (fdt_next_tag(blob_, offset, &next)) {
        case FDT_BEGIN_NODE:
          if (!begin_node(static_cast<const char *>(fdt_offset_ptr(blob_, offset + FDT_TAGSIZE, 1)))) return false;
          break;
        case FDT_PROP:
          if (!add_property(offset)) return false;
          break;
        case FDT_END_NODE:
          if (depth_ == 0) return false;
          end_properties(levels_[depth_ - 1]);
          if (--depth_ == 0) return true;
          break;
        case FDT_NOP: break;
        default: return false;
      }
    }
  }

 private:
  struct Level {
    device_node *node;
    device_node **next_child;
    property **next_property;
    const char *path;    // the name as stored
    size_t path_length;  // of the full name, 0 for the root
    bool old_format, has_name, properties_done;
  };

  bool begin_node(const char *name) {
    if (depth_ == kMaxDepth) return false;
    Level *parent = depth_ ? &levels_[depth_ - 1] : nullptr;
    if (parent) end_properties(*parent);

    // Blobs before version 16 store the whole path instead of the name.
    bool old_format = *name == '/';
    size_t path_length = old_format ? strlen(name) : parent ? parent->path_length + 1 + strlen(name) : 0;

    device_node *node = arena_.take<device_node>(std::max<size_t>(path_length, 1) + 1);
    Level &level = levels_[depth_++];
    level = {.node = node, .path = name, .path_length = path_length, .old_format = old_format};
    if (old_format && !parent) level.path_length = 0;
    if (!node) return true;

    char *full_name = reinterpret_cast<char *>(node + 1);
    node->full_name = full_name;
    if (old_format) {
      memcpy(full_name, name, path_length);
    } else if (parent) {
      memcpy(full_name, parent->node->full_name, parent->path_length);
      full_name[parent->path_length] = '/';
      memcpy(full_name + parent->path_length + 1, name, strlen(name));
    } else {
      full_name[0] = '/';
    }
    node->name = old_format ? kNone : parent ? name : "";
    node->type = kNone;
    level.next_child = &node->child;
    level.next_property = &node->properties;
    if (parent) {
      node->parent = parent->node;
      *parent->next_child = node;
      parent->next_child = &node->sibling;
    } else {
      root_ = node;
    }
    return true;
  }

  bool add_property(int offset) {
    if (depth_ == 0) return false;
    Level &level = levels_[depth_ - 1];
    // Properties after a subnode are ignored, as in the flat tree.
    if (level.properties_done) return true;
    // While only the space is being counted, the property's name matters only in old blobs: their nodes get a "name"
    // property if they have none.
    if (arena_.counts_only() && !level.old_format) {
      arena_.take<property>();
      return true;
    }
    property content{};
    content.value = fdt_getprop_by_offset(blob_, offset, &content.name, &content.length);
    if (!content.value) return false;
    append(level, content, arena_.take<property>());
    return true;
  }

  void append(Level &level, const property &content, property *record) {
    std::string_view name = content.name;
    level.has_name |= name == "name";
    if (!record) return;
    *record = content;
    *level.next_property = record;
    level.next_property = &record->next;

    device_node &node = *level.node;
    if (name == "ibm,phandle" || (!node.phandle && (name == "phandle" || name == "linux,phandle"))) {
      if (content.length >= 4) node.phandle = *static_cast<const be32 *>(content.value);
    } else if (name == "device_type") {
      if (const char *type = text_of(content)) node.type = type;
    } else if (name == "name" && level.old_format) {
      if (const char *text = text_of(content)) node.name = text;
    }
  }

  // Adds a "name" property, made from the path, to nodes of old blobs that lack one.
  void end_properties(Level &level) {
    if (level.properties_done) return;
    level.properties_done = true;
    if (!level.old_format || level.has_name) return;
    std::string_view name = level.path;
    name.remove_prefix(name.rfind('/') + 1);
    name = name.substr(0, name.find('@'));
    property *record = arena_.take<property>(name.size() + 1);
    char *text = record ? reinterpret_cast<char *>(record + 1) : nullptr;
    if (text) memcpy(text, name.data(), name.size());
    append(level, {.name = "name", .length = int(name.size() + 1), .value = text}, record);
  }

  const void *blob_;
  Arena &arena_;
  device_node *root_ = nullptr;
  int depth_ = 0;
  Level levels_[kMaxDepth];
};

list_head aliases_lookup;

int add_alias(const property &prop) {
  std::string_view name = prop.name;
  const char *path = text_of(prop);
  if (!path || name == "name" || name == "phandle" || name == "linux,phandle") return 0;
  device_node *np = of_find_node_opts_by_path(nullptr, path, nullptr);
  if (!np) return 0;

  size_t stem_length = name.find_last_not_of("0123456789") + 1;
  if (stem_length == name.size()) return 0;
  long id = 0;
  for (char digit : name.substr(stem_length)) {
    id = id * 10 + digit - '0';
    if (id > INT_MAX) return 0;
  }

  auto *entry = static_cast<alias_prop *>(calloc(1, sizeof(alias_prop) + stem_length + 1));
  if (!entry) return -ENOMEM;
  entry->alias = prop.name;
  entry->np = np;
  entry->id = int(id);
  memcpy(entry->stem, name.data(), stem_length);
  list_add_tail(&entry->link, &aliases_lookup);
  return 0;
}

}  // namespace

device_node *of_aliases, *of_chosen, *of_stdout;
const char *of_stdout_options;

int unflatten_device_tree(const void *blob, device_node **rootp) {
  if (!blob || fdt_check_header(blob)) return -EINVAL;
  Arena measure;
  if (!Unflattener{blob, measure}.run()) return -EFAULT;

  auto memory = HeapPtr<std::byte>::zeroed(measure.used());
  if (!memory) return -ENOMEM;
  Arena arena{memory.get()};
  Unflattener unflattener{blob, arena};
  if (!unflattener.run()) return -EFAULT;
  memory.release();
  *rootp = unflattener.root();
  return 0;
}

int of_alias_scan() {
  for (alias_prop &old : list_range<&alias_prop::link>(&aliases_lookup)) free(&old);
  INIT_LIST_HEAD(&aliases_lookup);
  of_stdout = nullptr;
  of_stdout_options = nullptr;

  of_aliases = of_find_node_opts_by_path(nullptr, "/aliases", nullptr);
  of_chosen = of_find_node_opts_by_path(nullptr, "/chosen", nullptr);
  if (!of_chosen) of_chosen = of_find_node_opts_by_path(nullptr, "/chosen@0", nullptr);
  if (const property *prop = of_find_property(of_chosen, "stdout-path", nullptr)) {
    if (const char *path = text_of(*prop)) of_stdout = of_find_node_opts_by_path(nullptr, path, &of_stdout_options);
  }

  for (const property *prop = of_get_first_property(of_aliases); prop; prop = prop->next) {
    if (int error = add_alias(*prop)) return error;
  }
  return 0;
}

int of_live_build(const void *blob, device_node **rootp) {
  int error = unflatten_device_tree(blob, rootp);
  return error ? error : of_alias_scan();
}

int of_alias_get_id(const device_node *np, const char *stem) {
  for (const alias_prop &entry : list_range<&alias_prop::link>(&aliases_lookup)) {
    if (entry.np == np && !strcmp(entry.stem, stem)) return entry.id;
  }
  return -ENODEV;
}

int of_alias_get_highest_id(const char *stem) {
  int highest = -1;
  for (const alias_prop &entry : list_range<&alias_prop::link>(&aliases_lookup)) {
    if (!strcmp(entry.stem, stem)) highest = std::max(highest, entry.id);
  }
  return highest;
}

}  // namespace tarn
