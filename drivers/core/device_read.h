// What drivers read about their own device: the functions of devicetree/ofnode.h, for the node of a device.
#pragma once

#include "devicetree/ofnode.h"
#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

[[nodiscard]] int dev_read_u32(const udevice *dev, const char *name, u32 *outp);
u32 dev_read_u32_default(const udevice *dev, const char *name, u32 default_value);
[[nodiscard]] int dev_read_u32_index(const udevice *dev, const char *name, int index, u32 *outp);
[[nodiscard]] int dev_read_u32_array(const udevice *dev, const char *name, u32 *out, size_t count);
const char *dev_read_string(const udevice *dev, const char *name);
bool dev_read_bool(const udevice *dev, const char *name);
int dev_read_size(const udevice *dev, const char *name);
const void *dev_read_prop(const udevice *dev, const char *name, int *lenp = nullptr);
ofnode dev_read_subnode(const udevice *dev, const char *name);
ofnode dev_read_first_subnode(const udevice *dev);
ofnode dev_read_next_subnode(ofnode node);
const char *dev_read_name(const udevice *dev);
int dev_read_stringlist_search(const udevice *dev, const char *name, const char *string);
[[nodiscard]] int dev_read_phandle_with_args(const udevice *dev, const char *list_name, const char *cells_name,
                                             int cell_count, int index, ofnode_phandle_args *out);
int dev_count_phandle_with_args(const udevice *dev, const char *list_name, const char *cells_name, int cell_count);
const u8 *dev_read_u8_array_ptr(const udevice *dev, const char *name, size_t count);
[[nodiscard]] int dev_read_resource_byname(const udevice *dev, const char *name, resource *res);
phy_interface_t dev_read_phy_mode(const udevice *dev);
u64 dev_translate_address(const udevice *dev, const be32 *in_addr);
u64 dev_translate_dma_address(const udevice *dev, const be32 *in_addr);
fdt_addr_t dev_read_addr_index(const udevice *dev, int index);
fdt_addr_t dev_read_addr(const udevice *dev);
fdt_addr_t dev_read_addr_size_index(const udevice *dev, int index, fdt_size_t *sizep);
void *dev_read_addr_index_ptr(const udevice *dev, int index);
void *dev_read_addr_ptr(const udevice *dev);
void *dev_remap_addr(const udevice *dev);
int dev_read_phandle(const udevice *dev);
bool dev_read_enabled(const udevice *dev);
[[nodiscard]] int dev_read_alias_seq(const udevice *dev, int *seqp);
int dev_read_alias_highest_id(const char *stem);

// Addresses of a device in the flat control tree.
fdt_addr_t devfdt_get_addr_index(const udevice *dev, int index);
fdt_addr_t devfdt_get_addr_size_index(const udevice *dev, int index, fdt_size_t *sizep);

}  // namespace tarn
