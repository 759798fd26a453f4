// Reading a device's own node in the device tree.
#include "drivers/core/device_read.h"

#include <libfdt.h>

#include "arch/global_data.h"
#include "devicetree/fdtdec.h"
#include "devicetree/flat_tree_map.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

void *as_pointer(fdt_addr_t address) {
  return address == FDT_ADDR_T_NONE ? nullptr : reinterpret_cast<void *>(address);
}

}  // namespace

int dev_read_u32(const udevice *dev, const char *name, u32 *outp) { return ofnode_read_u32(dev->node_, name, outp); }

u32 dev_read_u32_default(const udevice *dev, const char *name, u32 default_value) {
  return ofnode_read_u32_default(dev->node_, name, default_value);
}

int dev_read_u32_index(const udevice *dev, const char *name, int index, u32 *outp) {
  return ofnode_read_u32_index(dev->node_, name, index, outp);
}

int dev_read_u32_array(const udevice *dev, const char *name, u32 *out, size_t count) {
  return ofnode_read_u32_array(dev->node_, name, out, count);
}

const char *dev_read_string(const udevice *dev, const char *name) { return ofnode_read_string(dev->node_, name); }
bool dev_read_bool(const udevice *dev, const char *name) { return ofnode_read_bool(dev->node_, name); }
int dev_read_size(const udevice *dev, const char *name) { return ofnode_read_size(dev->node_, name); }

const void *dev_read_prop(const udevice *dev, const char *name, int *lenp) {
  return ofnode_get_property(dev->node_, name, lenp);
}

ofnode dev_read_subnode(const udevice *dev, const char *name) { return ofnode_find_subnode(dev->node_, name); }
ofnode dev_read_first_subnode(const udevice *dev) { return ofnode_first_subnode(dev->node_); }
ofnode dev_read_next_subnode(ofnode node) { return ofnode_next_subnode(node); }
const char *dev_read_name(const udevice *dev) { return ofnode_get_name(dev->node_); }

int dev_read_stringlist_search(const udevice *dev, const char *name, const char *string) {
  return ofnode_stringlist_search(dev->node_, name, string);
}

int dev_read_phandle_with_args(const udevice *dev, const char *list_name, const char *cells_name, int cell_count,
                               int index, ofnode_phandle_args *out) {
  return ofnode_parse_phandle_with_args(dev->node_, list_name, cells_name, cell_count, index, out);
}

int dev_count_phandle_with_args(const udevice *dev, const char *list_name, const char *cells_name, int cell_count) {
  return ofnode_count_phandle_with_args(dev->node_, list_name, cells_name, cell_count);
}

const u8 *dev_read_u8_array_ptr(const udevice *dev, const char *name, size_t count) {
  return ofnode_read_u8_array_ptr(dev->node_, name, count);
}

int dev_read_resource_byname(const udevice *dev, const char *name, resource *res) {
  return ofnode_read_resource_byname(dev->node_, name, res);
}

phy_interface_t dev_read_phy_mode(const udevice *dev) { return ofnode_read_phy_mode(dev->node_); }

u64 dev_translate_address(const udevice *dev, const be32 *in_addr) {
  return ofnode_translate_address(dev->node_, in_addr);
}

u64 dev_translate_dma_address(const udevice *dev, const be32 *in_addr) {
  return ofnode_translate_dma_address(dev->node_, in_addr);
}

fdt_addr_t dev_read_addr_index(const udevice *dev, int index) {
  return of_live_active() ? ofnode_get_addr_index(dev->node_, index) : devfdt_get_addr_index(dev, index);
}

fdt_addr_t dev_read_addr(const udevice *dev) { return dev_read_addr_index(dev, 0); }

fdt_addr_t dev_read_addr_size_index(const udevice *dev, int index, fdt_size_t *sizep) {
  return of_live_active() ? ofnode_get_addr_size_index(dev->node_, index, sizep)
                          : devfdt_get_addr_size_index(dev, index, sizep);
}

void *dev_read_addr_index_ptr(const udevice *dev, int index) { return as_pointer(dev_read_addr_index(dev, index)); }
void *dev_read_addr_ptr(const udevice *dev) { return dev_read_addr_index_ptr(dev, 0); }
void *dev_remap_addr(const udevice *dev) { return dev_read_addr_index_ptr(dev, 0); }

int dev_read_phandle(const udevice *dev) {
  if (of_live_active()) return int(dev->node_.np->phandle);
  return int(flat_phandle(gd->fdt_blob, ofnode_to_offset(dev->node_)));
}

bool dev_read_enabled(const udevice *dev) { return ofnode_is_enabled(dev->node_); }

int dev_read_alias_seq(const udevice *dev, int *seqp) {
  const char *stem = dev->uclass->uc_drv->name;
  if (!of_live_active()) return fdtdec_get_alias_seq(gd->fdt_blob, stem, ofnode_to_offset(dev->node_), seqp);
  int id = of_alias_get_id(dev->node_.np, stem);
  if (id < 0) return id;
  *seqp = id;
  return 0;
}

int dev_read_alias_highest_id(const char *stem) {
  return of_live_active() ? of_alias_get_highest_id(stem) : fdtdec_get_alias_highest_id(gd->fdt_blob, stem);
}

fdt_addr_t devfdt_get_addr_index(const udevice *dev, int index) {
  const void *blob = gd->fdt_blob;
  int node = ofnode_to_offset(dev->node_);
  int parent = flat_parent(blob, node);
  if (parent < 0) return FDT_ADDR_T_NONE;
  int size_cells = fdt_size_cells(blob, parent);
  // If the bus has no sizes, these aren't memory addresses but, for example, I2C addresses: don't translate them.
  return fdtdec_get_addr_size_auto_parent(blob, parent, node, "reg", index, nullptr, size_cells > 0);
}

fdt_addr_t devfdt_get_addr_size_index(const udevice *dev, int index, fdt_size_t *sizep) {
  fdtdec_get_addr_size_auto_noparent(gd->fdt_blob, ofnode_to_offset(dev->node_), "reg", index, sizep, false);
  return devfdt_get_addr_index(dev, index);
}

}  // namespace tarn
