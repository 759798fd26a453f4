// The addresses of a node.
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

fdt_addr_t read_address(ofnode node, int index, fdt_size_t *sizep, bool translate) {
  if (sizep) *sizep = FDT_SIZE_T_NONE;
  if (!of_live_active()) {
    return fdtdec_get_addr_size_auto_noparent(ofnode_to_fdt(node), ofnode_to_offset(node), "reg", index, sizep,
                                              translate);
  }
  u64 size;
  const be32 *cells = of_get_address(node.np, index, &size, nullptr);
  if (!cells) return FDT_ADDR_T_NONE;
  if (sizep) *sizep = size;
  // Without sizes, these numbers aren't memory addresses but, for example, addresses on an I2C bus.
  if (translate && of_n_size_cells(node.np) > 0) return of_translate_address(node.np, cells);
  return fdtdec_get_number(cells, uint(of_n_addr_cells(node.np)));
}

}  // namespace

fdt_addr_t ofnode_get_addr_size_index(ofnode node, int index, fdt_size_t *sizep) {
  return read_address(node, index, sizep, true);
}

fdt_addr_t ofnode_get_addr_size_index_notrans(ofnode node, int index, fdt_size_t *sizep) {
  return read_address(node, index, sizep, false);
}

fdt_addr_t ofnode_get_addr_index(ofnode node, int index) { return read_address(node, index, nullptr, true); }
fdt_addr_t ofnode_get_addr(ofnode node) { return ofnode_get_addr_index(node, 0); }

int ofnode_read_resource(ofnode node, uint index, resource *res) {
  if (of_live_active()) return of_address_to_resource(node.np, int(index), res);
  fdt_resource found;
  if (fdt_get_resource(ofnode_to_fdt(node), ofnode_to_offset(node), "reg", index, &found)) return -EINVAL;
  *res = {.start = found.start, .end = found.end};
  return 0;
}

int ofnode_read_resource_byname(ofnode node, const char *name, resource *res) {
  int index = ofnode_stringlist_search(node, "reg-names", name);
  return index < 0 ? index : ofnode_read_resource(node, uint(index), res);
}

u64 ofnode_translate_address(ofnode node, const be32 *in_addr) {
  if (of_live_active()) return of_translate_address(node.np, in_addr);
  return fdt_translate_address(ofnode_to_fdt(node), ofnode_to_offset(node), in_addr);
}

u64 ofnode_translate_dma_address(ofnode node, const be32 *in_addr) {
  if (of_live_active()) return of_translate_dma_address(node.np, in_addr);
  return fdt_translate_dma_address(ofnode_to_fdt(node), ofnode_to_offset(node), in_addr);
}

}  // namespace tarn
