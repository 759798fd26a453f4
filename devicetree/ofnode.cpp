// Node handles: conversions, and reading and writing nodes of the flat and the live tree.
#include "devicetree/ofnode.h"

#include <span>

#include <libfdt.h>

#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/fdtdec.h"
#include "devicetree/flat_tree_map.h"
#include "devicetree/live_tree/live_tree.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kOffsetBits = 28;
constexpr long kOffsetMask = (1l << kOffsetBits) - 1;
constexpr int kMaxTrees = 4;

// The flat trees that handles can refer to; the first is the control tree. Not used before relocation, when the control
// tree is the only one.
void *oftree_list[kMaxTrees];
int oftree_count;

bool relocated() { return gd->flags & GD_FLG_RELOC; }

int tree_index(const void *fdt) {
  if (!relocated()) return fdt == gd->fdt_blob ? 0 : -1;
  for (int i = 0; i < oftree_count; i++) {
    if (oftree_list[i] == fdt) return i;
  }
  return -1;
}

// The raw value of a property. If there is none, the length is negative: -1, or another error of libfdt if the tree is
// damaged.
struct Value {
  const void *data;
  int length;
  explicit operator bool() const { return length >= 0; }
  std::span<const be32> cells() const {
    return length < 4 ? std::span<const be32>{} : std::span{static_cast<const be32 *>(data), size_t(length) / 4};
  }
};

Value read_value(ofnode node, const char *name) {
  Value value;
  if (of_live_active()) {
    value.data = of_get_property(node.np, name, &value.length);
  } else {
    value.data = flat_property(ofnode_to_fdt(node), ofnode_to_offset(node), name, &value.length);
  }
  return value;
}

constexpr const char *kPhyInterfaceNames[] = {
    "",         "internal", "mii",       "gmii",       "sgmii",      "tbi",        "rev-mii",    "rmii",
    "rev-rmii", "rgmii",    "rgmii-id",  "rgmii-rxid", "rgmii-txid", "rtbi",       "smii",       "xgmii",
    "xlgmii",   "moca",     "qsgmii",    "trgmii",     "100base-x",  "1000base-x", "2500base-x", "5gbase-r",
    "rxaui",    "xaui",     "10gbase-r", "25gbase-r",  "usxgmii",    "10gbase-kr", "qusgmii",    "1000base-kx",
};
static_assert(std::size(kPhyInterfaceNames) == PHY_INTERFACE_MODE_MAX);

// Writing to a flat tree moves everything after it, which can include the properties that are being copied.
int copy_flat_props(ofnode src, ofnode dst) {
  void *blob = ofnode_to_fdt(dst);
  bool moves = blob == ofnode_to_fdt(src) && ofnode_to_offset(dst) < ofnode_to_offset(src);
  ofprop prop;
  for (int error = ofnode_first_property(src, &prop); !error; error = ofnode_next_property(&prop)) {
    const char *name;
    int length;
    const void *value = ofprop_get_property(&prop, &name, &length);
    if (!value) return -EINVAL;
    auto copy = HeapPtr<u8>::zeroed(size_t(length) + 1);
    if (!copy) return -EINVAL;
    memcpy(copy.get(), value, size_t(length));
    int size = int(fdt_size_dt_struct(blob));
    if (ofnode_write_prop(dst, name, copy.get(), length, false)) return -EINVAL;
    if (moves) prop.offset += int(fdt_size_dt_struct(blob)) - size;
  }
  return 0;
}

}  // namespace

bool of_live_active() { return gd->of_root; }

ofnode ofnode_null() { return of_live_active() ? ofnode{.np = nullptr} : ofnode{.of_offset = -1}; }

bool ofnode_valid(ofnode node) { return of_live_active() ? node.np != nullptr : node.of_offset >= 0; }

int ofnode_to_offset(ofnode node) { return int(node.of_offset < 0 ? node.of_offset : node.of_offset & kOffsetMask); }

ofnode noffset_to_ofnode(ofnode other, int offset) {
  if (of_live_active()) return ofnode_null();
  if (offset < 0 || !ofnode_valid(other)) return {.of_offset = offset};
  return {.of_offset = (other.of_offset & ~kOffsetMask) | offset};
}

void oftree_reset() {
  if (!relocated()) return;
  oftree_count = 1;
  oftree_list[0] = gd->fdt_blob;
}

oftree oftree_from_fdt(void *fdt) {
  if (of_live_active()) {
    device_node *root = nullptr;
    int error = unflatten_device_tree(fdt, &root);
    if (!error) return {.np = root};
    log_err(LOGC_DT, "Failed to create live tree: err=%d\n", error);
    return oftree_null();
  }
  if (tree_index(fdt) >= 0) return {.fdt = fdt};
  if (!relocated()) return oftree_null();
  if (oftree_count == kMaxTrees) {
    log_warning(LOGC_DT, "Too many registered device trees (max %d)\n", kMaxTrees);
    return oftree_null();
  }
  oftree_list[oftree_count++] = fdt;
  return {.fdt = fdt};
}

ofnode oftree_root(oftree tree) { return of_live_active() ? np_to_ofnode(tree.np) : ofnode_from_tree_offset(tree, 0); }

ofnode oftree_path(oftree tree, const char *path) {
  if (of_live_active()) return np_to_ofnode(of_find_node_opts_by_path(tree.np, path, nullptr));
  if (*path != '/' && tree.fdt != gd->fdt_blob) return ofnode_null();
  int offset = fdtdec_path_offset(tree.fdt, path);
  return offset < 0 ? ofnode_null() : ofnode_from_tree_offset(tree, offset);
}

ofnode ofnode_from_tree_offset(oftree tree, int offset) {
  if (offset < 0) return {.of_offset = offset};
  int index = tree_index(tree.fdt);
  return index < 0 ? ofnode_null() : ofnode{.of_offset = long(index) << kOffsetBits | offset};
}

void *ofnode_to_fdt(ofnode node) {
  if (!relocated() || of_live_active() || node.of_offset < 0) return gd->fdt_blob;
  long index = node.of_offset >> kOffsetBits;
  return index < oftree_count ? oftree_list[index] : nullptr;
}

ofnode ofnode_root() { return of_live_active() ? np_to_ofnode(gd->of_root) : offset_to_ofnode(0); }

ofnode ofnode_path(const char *path) {
  if (of_live_active()) return np_to_ofnode(of_find_node_opts_by_path(nullptr, path, nullptr));
  int offset = fdtdec_path_offset(gd->fdt_blob, path);
  return offset < 0 ? ofnode_null() : offset_to_ofnode(offset);
}

ofnode ofnode_get_by_phandle(uint phandle) {
  if (of_live_active()) return np_to_ofnode(of_find_node_by_phandle(nullptr, phandle));
  return offset_to_ofnode(flat_node_by_phandle(gd->fdt_blob, phandle));
}

ofnode ofnode_by_compatible(ofnode from, const char *compat) {
  if (of_live_active()) return np_to_ofnode(of_find_compatible_node(from.np, nullptr, compat));
  return noffset_to_ofnode(from, fdt_node_offset_by_compatible(ofnode_to_fdt(from), ofnode_to_offset(from), compat));
}

int ofnode_conf_read_int(const char *prop, int default_value) {
  ofnode config = ofnode_path("/config");
  return ofnode_valid(config) ? ofnode_read_s32_default(config, prop, default_value) : default_value;
}

const char *ofnode_conf_read_str(const char *prop) {
  ofnode config = ofnode_path("/config");
  return ofnode_valid(config) ? ofnode_read_string(config, prop) : nullptr;
}

ofnode ofnode_first_subnode(ofnode node) {
  if (of_live_active()) return np_to_ofnode(node.np->child);
  return noffset_to_ofnode(node, flat_first_subnode(ofnode_to_fdt(node), ofnode_to_offset(node)));
}

ofnode ofnode_next_subnode(ofnode node) {
  if (of_live_active()) return np_to_ofnode(node.np->sibling);
  return noffset_to_ofnode(node, flat_next_subnode(ofnode_to_fdt(node), ofnode_to_offset(node)));
}

ofnode ofnode_find_subnode(ofnode node, const char *name) {
  if (!of_live_active()) {
    return noffset_to_ofnode(node, fdt_subnode_offset(ofnode_to_fdt(node), ofnode_to_offset(node), name));
  }
  for (ofnode child : ofnode_subnodes(node)) {
    if (!strcmp(child.np->name, name)) return child;
  }
  return ofnode_null();
}

ofnode ofnode_get_parent(ofnode node) {
  if (of_live_active()) return np_to_ofnode(of_get_parent(node.np));
  return noffset_to_ofnode(node, flat_parent(ofnode_to_fdt(node), ofnode_to_offset(node)));
}

int ofnode_get_child_count(ofnode node) {
  int count = 0;
  for ([[maybe_unused]] ofnode child : ofnode_subnodes(node)) count++;
  return count;
}

const char *ofnode_get_name(ofnode node) {
  if (!ofnode_valid(node)) return nullptr;
  return of_live_active() ? node.np->name : fdt_get_name(ofnode_to_fdt(node), ofnode_to_offset(node), nullptr);
}

int ofnode_get_path(ofnode node, char *buf, int buflen) {
  if (of_live_active()) {
    size_t length = strlen(node.np->full_name);
    if (buflen <= 0 || length >= size_t(buflen)) return -ENOSPC;
    memcpy(buf, node.np->full_name, length + 1);
    return 0;
  }
  int error = fdt_get_path(ofnode_to_fdt(node), ofnode_to_offset(node), buf, buflen);
  return error == -FDT_ERR_NOSPACE ? -ENOSPC : error ? -EINVAL : 0;
}

bool ofnode_is_enabled(ofnode node) {
  Value status = read_value(node, "status");
  return !status || (status.length >= 5 && !memcmp(status.data, "okay", 5));
}

bool ofnode_pre_reloc(ofnode node) {
  for (const char *name : {"bootph-all", "bootph-some-ram", "bootph-pre-ram", "bootph-pre-sram"}) {
    if (ofnode_read_bool(node, name)) return true;
  }
  for (const char *name :
       {"q-tarn,dm-pre-reloc", "q-tarn,dm-pre-proper", "q-tarn,dm-spl", "q-tarn,dm-tpl", "q-tarn,dm-vpl"}) {
    if (ofnode_read_bool(node, name)) {
      gd->flags |= GD_FLG_OF_TAG_MIGRATE;
      return true;
    }
  }
  return false;
}

bool ofnode_device_is_compatible(ofnode node, const char *compat) {
  if (of_live_active()) return of_device_is_compatible(node.np, compat, nullptr, nullptr);
  return !fdt_node_check_compatible(ofnode_to_fdt(node), ofnode_to_offset(node), compat);
}

const void *ofnode_get_property(ofnode node, const char *name, int *lenp) {
  Value value = read_value(node, name);
  if (lenp) *lenp = value.length;
  return value.data;
}

const void *ofnode_read_prop(ofnode node, const char *name, int *sizep) {
  return ofnode_get_property(node, name, sizep);
}

bool ofnode_read_bool(ofnode node, const char *name) { return bool(read_value(node, name)); }

int ofnode_read_size(ofnode node, const char *name) {
  Value value = read_value(node, name);
  return value ? value.length : -EINVAL;
}

const char *ofnode_read_string(ofnode node, const char *name) {
  Value value = read_value(node, name);
  return value.length > 0 && memchr(value.data, 0, size_t(value.length)) ? static_cast<const char *>(value.data)
                                                                         : nullptr;
}

int ofnode_read_u32(ofnode node, const char *name, u32 *outp) { return ofnode_read_u32_index(node, name, 0, outp); }

int ofnode_read_u32_index(ofnode node, const char *name, int index, u32 *outp) {
  Value value = read_value(node, name);
  if (!value) return -EINVAL;
  if (index < 0 || size_t(index) >= value.cells().size()) return -EOVERFLOW;
  *outp = value.cells()[size_t(index)];
  return 0;
}

u32 ofnode_read_u32_default(ofnode node, const char *name, u32 default_value) {
  (void)ofnode_read_u32(node, name, &default_value);  // unchanged if there is none
  return default_value;
}

s32 ofnode_read_s32_default(ofnode node, const char *name, s32 default_value) {
  return s32(ofnode_read_u32_default(node, name, u32(default_value)));
}

int ofnode_read_u32_array(ofnode node, const char *name, u32 *out, size_t count) {
  Value value = read_value(node, name);
  if (!value) return -EINVAL;
  if (count > value.cells().size()) return -EOVERFLOW;
  for (size_t i = 0; i < count; i++) out[i] = value.cells()[i];
  return 0;
}

const u8 *ofnode_read_u8_array_ptr(ofnode node, const char *name, size_t count) {
  Value value = read_value(node, name);
  bool fits = value && (of_live_active() ? size_t(value.length) == count : size_t(value.length) >= count);
  return fits ? static_cast<const u8 *>(value.data) : nullptr;
}

int ofnode_stringlist_search(ofnode node, const char *name, const char *string) {
  if (of_live_active()) return of_property_match_string(node.np, name, string);
  int index = fdt_stringlist_search(ofnode_to_fdt(node), ofnode_to_offset(node), name, string);
  return index >= 0 ? index : index == -FDT_ERR_NOTFOUND ? -ENODATA : -EINVAL;
}

phy_interface_t ofnode_read_phy_mode(ofnode node) {
  const char *mode = ofnode_read_string(node, "phy-mode");
  if (!mode) mode = ofnode_read_string(node, "phy-connection-type");
  for (int i = 0; mode && i < PHY_INTERFACE_MODE_MAX; i++) {
    if (!strcmp(mode, kPhyInterfaceNames[i])) return phy_interface_t(i);
  }
  return PHY_INTERFACE_MODE_NA;
}

int ofnode_read_simple_addr_cells(ofnode node) { return ofnode_read_s32_default(node, "#address-cells", 2); }
int ofnode_read_simple_size_cells(ofnode node) { return ofnode_read_s32_default(node, "#size-cells", 1); }

int ofnode_first_property(ofnode node, ofprop *prop) {
  prop->node = node;
  if (of_live_active()) {
    prop->prop = of_get_first_property(node.np);
    return prop->prop ? 0 : -FDT_ERR_NOTFOUND;
  }
  prop->offset = fdt_first_property_offset(ofnode_to_fdt(node), ofnode_to_offset(node));
  return prop->offset < 0 ? -FDT_ERR_NOTFOUND : 0;
}

int ofnode_next_property(ofprop *prop) {
  if (of_live_active()) {
    prop->prop = of_get_next_property(prop->node.np, prop->prop);
    return prop->prop ? 0 : -FDT_ERR_NOTFOUND;
  }
  prop->offset = fdt_next_property_offset(ofnode_to_fdt(prop->node), prop->offset);
  return prop->offset < 0 ? -FDT_ERR_NOTFOUND : 0;
}

const void *ofprop_get_property(const ofprop *prop, const char **namep, int *lenp) {
  if (of_live_active()) return of_get_property_by_prop(prop->node.np, prop->prop, namep, lenp);
  return fdt_getprop_by_offset(ofnode_to_fdt(prop->node), prop->offset, namep, lenp);
}

int ofnode_parse_phandle_with_args(ofnode node, const char *list_name, const char *cells_name, int cell_count,
                                   int index, ofnode_phandle_args *out) {
  if (of_live_active()) return of_parse_phandle_with_args(node.np, list_name, cells_name, cell_count, index, out);
  if (index < 0) return -EINVAL;
  fdtdec_phandle_args args;
  int error = fdtdec_parse_phandle_with_args(ofnode_to_fdt(node), ofnode_to_offset(node), list_name, cells_name,
                                             cell_count, index, &args);
  if (error || !out) return error;
  out->node = noffset_to_ofnode(node, args.node);
  out->args_count = args.args_count;
  memcpy(out->args, args.args, sizeof out->args);
  return 0;
}

int ofnode_count_phandle_with_args(ofnode node, const char *list_name, const char *cells_name, int cell_count) {
  if (of_live_active()) return of_count_phandle_with_args(node.np, list_name, cells_name, cell_count);
  return fdtdec_parse_phandle_with_args(ofnode_to_fdt(node), ofnode_to_offset(node), list_name, cells_name, cell_count,
                                        -1, nullptr);
}

int ofnode_write_prop(ofnode node, const char *name, const void *value, int len, bool copy) {
  if (!of_live_active()) return fdt_setprop(ofnode_to_fdt(node), ofnode_to_offset(node), name, value, len);
  if (!copy) return of_write_prop(node.np, name, len, value);
  auto block = HeapPtr<u8>::zeroed(size_t(len) + 1);
  if (!block) return -ENOMEM;
  if (len) memcpy(block.get(), value, size_t(len));
  int error = of_write_prop(node.np, name, len, block.get());
  if (!error) block.release();
  return error;
}

int ofnode_write_string(ofnode node, const char *name, const char *value) {
  return ofnode_write_prop(node, name, value, int(strlen(value) + 1), false);
}

int ofnode_write_u32(ofnode node, const char *name, u32 value) {
  be32 cell = value;
  return ofnode_write_prop(node, name, &cell, sizeof cell, true);
}

int ofnode_add_subnode(ofnode parent, const char *name, ofnode *subnodep) {
  if (of_live_active()) return of_add_subnode(parent.np, name, -1, &subnodep->np);
  void *blob = ofnode_to_fdt(parent);
  int offset = fdt_add_subnode(blob, ofnode_to_offset(parent), name);
  int error = offset >= 0 ? 0 : offset == -FDT_ERR_EXISTS ? -EEXIST : -EINVAL;
  if (error == -EEXIST) offset = fdt_subnode_offset(blob, ofnode_to_offset(parent), name);
  if (error != -EINVAL) *subnodep = noffset_to_ofnode(parent, offset);
  return error;
}

int ofnode_copy_props(ofnode src, ofnode dst) {
  if (!of_live_active()) return copy_flat_props(src, dst);
  for (const property *prop = of_get_first_property(src.np); prop; prop = prop->next) {
    if (ofnode_write_prop(dst, prop->name, prop->value, prop->length, true)) return -EINVAL;
  }
  return 0;
}

}  // namespace tarn
