// Access to device trees through one kind of handle, for both forms of the tree: the flat blob before relocation, and
// linked records in memory after it. Drivers read their own node with drivers/core/device_read.h.
#pragma once

#include "devicetree/ofnode_handle.h"
#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

struct property;

constexpr int OF_MAX_PHANDLE_ARGS = 16;

struct ofnode_phandle_args {
  ofnode node;
  int args_count;
  u32 args[OF_MAX_PHANDLE_ARGS];
};

// A cursor over the properties of a node.
struct ofprop {
  ofnode node;
  union {
    int offset;
    const property *prop;
  };
};

constexpr ulong IORESOURCE_IO = 0x100;
constexpr ulong IORESOURCE_MEM = 0x200;

struct resource {
  phys_addr_t start;
  phys_addr_t end;  // inclusive
  const char *name;
  ulong flags;
  resource *parent, *sibling, *child;
};
inline phys_size_t resource_size(const resource *res) { return res->end - res->start + 1; }

struct timing_entry {
  u32 min, typ, max;
};

enum display_flags : u32 {
  DISPLAY_FLAGS_HSYNC_LOW = 0x1,
  DISPLAY_FLAGS_HSYNC_HIGH = 0x2,
  DISPLAY_FLAGS_VSYNC_LOW = 0x4,
  DISPLAY_FLAGS_VSYNC_HIGH = 0x8,
  DISPLAY_FLAGS_DE_LOW = 0x10,
  DISPLAY_FLAGS_DE_HIGH = 0x20,
  DISPLAY_FLAGS_PIXDATA_POSEDGE = 0x40,
  DISPLAY_FLAGS_PIXDATA_NEGEDGE = 0x80,
  DISPLAY_FLAGS_INTERLACED = 0x100,
  DISPLAY_FLAGS_DOUBLESCAN = 0x200,
  DISPLAY_FLAGS_DOUBLECLK = 0x400,
};

struct display_timing {
  timing_entry pixelclock;
  timing_entry hactive, hfront_porch, hback_porch, hsync_len;
  timing_entry vactive, vfront_porch, vback_porch, vsync_len;
  u32 flags;  // display_flags
  bool hdmi_monitor;
};

enum phy_interface_t : int {
  PHY_INTERFACE_MODE_NA,
  PHY_INTERFACE_MODE_INTERNAL,
  PHY_INTERFACE_MODE_MII,
  PHY_INTERFACE_MODE_GMII,
  PHY_INTERFACE_MODE_SGMII,
  PHY_INTERFACE_MODE_TBI,
  PHY_INTERFACE_MODE_REVMII,
  PHY_INTERFACE_MODE_RMII,
  PHY_INTERFACE_MODE_REVRMII,
  PHY_INTERFACE_MODE_RGMII,
  PHY_INTERFACE_MODE_RGMII_ID,
  PHY_INTERFACE_MODE_RGMII_RXID,
  PHY_INTERFACE_MODE_RGMII_TXID,
  PHY_INTERFACE_MODE_RTBI,
  PHY_INTERFACE_MODE_SMII,
  PHY_INTERFACE_MODE_XGMII,
  PHY_INTERFACE_MODE_XLGMII,
  PHY_INTERFACE_MODE_MOCA,
  PHY_INTERFACE_MODE_QSGMII,
  PHY_INTERFACE_MODE_TRGMII,
  PHY_INTERFACE_MODE_100BASEX,
  PHY_INTERFACE_MODE_1000BASEX,
  PHY_INTERFACE_MODE_2500BASEX,
  PHY_INTERFACE_MODE_5GBASER,
  PHY_INTERFACE_MODE_RXAUI,
  PHY_INTERFACE_MODE_XAUI,
  PHY_INTERFACE_MODE_10GBASER,
  PHY_INTERFACE_MODE_25GBASER,
  PHY_INTERFACE_MODE_USXGMII,
  PHY_INTERFACE_MODE_10GKR,
  PHY_INTERFACE_MODE_QUSGMII,
  PHY_INTERFACE_MODE_1000BASEKX,
  PHY_INTERFACE_MODE_MAX,
};

// Handles and trees.
int ofnode_to_offset(ofnode node);
ofnode noffset_to_ofnode(ofnode other, int offset);
inline ofnode np_to_ofnode(device_node *np) { return {.np = np}; }
inline ofnode offset_to_ofnode(int offset) { return {.of_offset = offset}; }  // in the flat control tree
void oftree_reset();
oftree oftree_from_fdt(void *fdt);
inline oftree oftree_null() { return {.np = nullptr}; }
inline bool oftree_valid(oftree tree) { return tree.np; }
ofnode oftree_root(oftree tree);
ofnode oftree_path(oftree tree, const char *path);
ofnode ofnode_from_tree_offset(oftree tree, int offset);
void *ofnode_to_fdt(ofnode node);

// Lookups in the control tree.
ofnode ofnode_path(const char *path);
ofnode ofnode_get_by_phandle(uint phandle);
ofnode ofnode_by_compatible(ofnode from, const char *compat);
int ofnode_conf_read_int(const char *prop, int default_value);
const char *ofnode_conf_read_str(const char *prop);

// Navigation.
ofnode ofnode_root();
ofnode ofnode_first_subnode(ofnode node);
ofnode ofnode_next_subnode(ofnode node);
ofnode ofnode_find_subnode(ofnode node, const char *name);
ofnode ofnode_get_parent(ofnode node);
int ofnode_get_child_count(ofnode node);
const char *ofnode_get_name(ofnode node);
[[nodiscard]] int ofnode_get_path(ofnode node, char *buf, int buflen);
bool ofnode_is_enabled(ofnode node);
bool ofnode_pre_reloc(ofnode node);
bool ofnode_device_is_compatible(ofnode node, const char *compat);

// for (ofnode child : ofnode_subnodes(node)) ...
class ofnode_subnodes {
 public:
  explicit ofnode_subnodes(ofnode node) : node_{node} {}
  struct end_mark {};
  struct iterator {
    ofnode node;
    ofnode operator*() const { return node; }
    iterator &operator++() {
      node = ofnode_next_subnode(node);
      return *this;
    }
    bool operator!=(end_mark) const { return ofnode_valid(node); }
  };
  iterator begin() const { return {ofnode_first_subnode(node_)}; }
  end_mark end() const { return {}; }

 private:
  ofnode node_;
};

// Properties.
const void *ofnode_get_property(ofnode node, const char *name, int *lenp = nullptr);
const void *ofnode_read_prop(ofnode node, const char *name, int *sizep = nullptr);
bool ofnode_read_bool(ofnode node, const char *name);
int ofnode_read_size(ofnode node, const char *name);
const char *ofnode_read_string(ofnode node, const char *name);
[[nodiscard]] int ofnode_read_u32(ofnode node, const char *name, u32 *outp);
[[nodiscard]] int ofnode_read_u32_index(ofnode node, const char *name, int index, u32 *outp);
u32 ofnode_read_u32_default(ofnode node, const char *name, u32 default_value);
s32 ofnode_read_s32_default(ofnode node, const char *name, s32 default_value);
[[nodiscard]] int ofnode_read_u32_array(ofnode node, const char *name, u32 *out, size_t count);
const u8 *ofnode_read_u8_array_ptr(ofnode node, const char *name, size_t count);
int ofnode_stringlist_search(ofnode node, const char *name, const char *string);
phy_interface_t ofnode_read_phy_mode(ofnode node);
int ofnode_read_simple_addr_cells(ofnode node);
int ofnode_read_simple_size_cells(ofnode node);
[[nodiscard]] int ofnode_first_property(ofnode node, ofprop *prop);
[[nodiscard]] int ofnode_next_property(ofprop *prop);
const void *ofprop_get_property(const ofprop *prop, const char **namep, int *lenp);

[[nodiscard]] int ofnode_parse_phandle_with_args(ofnode node, const char *list_name, const char *cells_name,
                                                 int cell_count, int index, ofnode_phandle_args *out);
int ofnode_count_phandle_with_args(ofnode node, const char *list_name, const char *cells_name, int cell_count);

// Addresses. FDT_ADDR_T_NONE means that there is none.
fdt_addr_t ofnode_get_addr_size_index(ofnode node, int index, fdt_size_t *sizep);
fdt_addr_t ofnode_get_addr_size_index_notrans(ofnode node, int index, fdt_size_t *sizep);
fdt_addr_t ofnode_get_addr_index(ofnode node, int index);
fdt_addr_t ofnode_get_addr(ofnode node);
[[nodiscard]] int ofnode_read_resource(ofnode node, uint index, resource *res);
[[nodiscard]] int ofnode_read_resource_byname(ofnode node, const char *name, resource *res);
u64 ofnode_translate_address(ofnode node, const be32 *in_addr);
u64 ofnode_translate_dma_address(ofnode node, const be32 *in_addr);

[[nodiscard]] int ofnode_decode_display_timing(ofnode parent, int index, display_timing *dt);

// Changes. On the live tree a value that is not copied must outlive the tree.
[[nodiscard]] int ofnode_write_prop(ofnode node, const char *name, const void *value, int len, bool copy);
[[nodiscard]] int ofnode_write_string(ofnode node, const char *name, const char *value);
[[nodiscard]] int ofnode_write_u32(ofnode node, const char *name, u32 value);
[[nodiscard]] int ofnode_add_subnode(ofnode parent, const char *name, ofnode *subnodep);
[[nodiscard]] int ofnode_copy_props(ofnode src, ofnode dst);

}  // namespace tarn
