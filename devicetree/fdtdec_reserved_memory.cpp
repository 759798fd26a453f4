// Adds regions to the reserved memory in a flat tree.
#include <algorithm>

#include <libfdt.h>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"

namespace tarn {
namespace {

int find_or_add_parent(void *blob) {
  int parent = fdt_path_offset(blob, "/reserved-memory");
  if (parent >= 0) return parent;
  int address_cells = fdt_address_cells(blob, 0), size_cells = fdt_size_cells(blob, 0);
  parent = fdt_add_subnode(blob, 0, "reserved-memory");
  if (parent < 0) return parent;
  int error = fdt_setprop(blob, parent, "ranges", nullptr, 0);
  if (!error) error = fdt_setprop_u32(blob, parent, "#size-cells", u32(size_cells));
  if (!error) error = fdt_setprop_u32(blob, parent, "#address-cells", u32(address_cells));
  return error ? error : parent;
}

int set_compatible(void *blob, int node, const char *const *compatibles, uint count) {
  size_t length = 0;
  for (uint i = 0; i < count; i++) length += strlen(compatibles[i]) + 1;
  auto text = HeapPtr<char>::zeroed(length);
  if (!text) return -FDT_ERR_INTERNAL;
  size_t at = 0;
  for (uint i = 0; i < count; i++) {
    size_t size = strlen(compatibles[i]) + 1;
    memcpy(text.get() + at, compatibles[i], size);
    at += size;
  }
  return fdt_setprop(blob, node, "compatible", text.get(), int(length));
}

int find_region(const void *blob, int parent, const fdt_memory &region, int na, int ns) {
  for (int node = fdt_first_subnode(blob, parent); node >= 0; node = fdt_next_subnode(blob, node)) {
    fdt_size_t size;
    fdt_addr_t start = fdtdec_get_addr_size_fixed(blob, node, "reg", 0, na, ns, &size, false);
    if (start != FDT_ADDR_T_NONE && start == region.start && start + size - 1 == region.end) return node;
  }
  return -FDT_ERR_NOTFOUND;
}

}  // namespace

int fdtdec_add_reserved_memory(void *blob, const char *basename, const fdt_memory *carveout,
                               const char *const *compatibles, uint count, u32 *phandlep, ulong flags) {
  int parent = find_or_add_parent(blob);
  if (parent < 0) return parent;
  int na = fdt_address_cells(blob, parent), ns = fdt_size_cells(blob, parent);
  if (na < 1 || na > 2 || ns < 1 || ns > 2) return -FDT_ERR_BADNCELLS;

  if (int node = find_region(blob, parent, *carveout, na, ns); node >= 0) {
    if (phandlep) *phandlep = fdt_get_phandle(blob, node);
    return 0;
  }

  u32 upper = u32(carveout->start >> 32), lower = u32(carveout->start);
  if (upper && na < 2) return -FDT_ERR_BADVALUE;
  char name[64];
  if (upper) snprintf(name, sizeof name, "%s@%x,%x", basename, upper, lower);
  else snprintf(name, sizeof name, "%s@%x", basename, lower);

  // The tree may have this region already, with another size: for an older firmware, or together with what follows.
  int node = fdt_find_or_add_subnode(blob, parent, name);
  if (node < 0) return node;
  fdt_size_t size = 0;
  (void)fdtdec_get_addr_size_fixed(blob, node, "reg", 0, na, ns, &size, false);  // a new region has none
  int error = flags & FDTDEC_RESERVED_MEMORY_NO_MAP ? fdt_setprop(blob, node, "no-map", nullptr, 0) : 0;
  u32 phandle = 0;
  if (!error && phandlep) error = fdt_generate_phandle(blob, &phandle);
  if (!error && phandlep) error = fdt_setprop_u32(blob, node, "phandle", phandle);
  if (error) return error;

  be32 reg[4];
  be32 *end = fdtdec_put_number(reg, na, carveout->start);
  end = fdtdec_put_number(end, ns, std::max<u64>(size, carveout->end - carveout->start + 1));
  const int length = int(end - reg) * 4;
  // An existing region may have more ranges, which must stay.
  error = fdt_setprop_inplace_namelen_partial(blob, node, "reg", 3, 0, reg, length);
  if (error) error = fdt_setprop(blob, node, "reg", reg, length);
  if (!error && compatibles && count) error = set_compatible(blob, node, compatibles, count);
  if (error) return error;
  if (phandlep) *phandlep = phandle;
  return 0;
}

}  // namespace tarn
