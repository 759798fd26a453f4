// Translating bus addresses of a flat tree into CPU addresses.
#include <libfdt.h>

#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "devicetree/flat_tree_map.h"

namespace tarn {
namespace {

constexpr u64 kUntranslatable = ~0ull;

// Reads the cell counts that `bus` defines for its child `node`.
bool read_cells(const void *blob, int node, int bus, int *address_cells, int *size_cells) {
  fdt_support_default_count_cells(blob, bus, address_cells, size_cells);
  if (*address_cells >= 1 && *address_cells <= 4 && *size_cells > 0) return true;
  printf("%s: Bad cell count for %s\n", "__of_translate_address", fdt_get_name(blob, node, nullptr));
  return false;
}

u64 translate(const void *blob, int node, const be32 *in_addr, const char *ranges_name) {
  int bus = flat_parent(blob, node);
  int address_cells, size_cells;
  if (bus < 0 || !read_cells(blob, node, bus, &address_cells, &size_cells)) return kUntranslatable;

  u64 address = fdtdec_get_number(in_addr, address_cells);
  for (;;) {
    int parent = flat_parent(blob, bus);
    if (parent < 0) return address;
    int parent_address_cells, parent_size_cells;
    if (!read_cells(blob, bus, parent, &parent_address_cells, &parent_size_cells)) return kUntranslatable;

    int length;
    auto *ranges = static_cast<const be32 *>(flat_property(blob, bus, ranges_name, &length));
    if (ranges && length > 0) {
      auto up =
          fdt_translate_one({ranges, size_t(length) / 4}, {address_cells, parent_address_cells, size_cells}, address);
      if (!up) return kUntranslatable;
      address = *up;
    }
    if (parent_address_cells == 1) address = u32(address);
    bus = parent;
    address_cells = parent_address_cells;
    size_cells = parent_size_cells;
  }
}

}  // namespace

std::optional<u64> fdt_translate_one(std::span<const be32> ranges, bus_cells cells, u64 address) {
  size_t entry_cells = size_t(cells.child_address) + size_t(cells.parent_address) + size_t(cells.size);
  for (; ranges.size() >= entry_cells; ranges = ranges.subspan(entry_cells)) {
    const be32 *entry = ranges.data();
    u64 child = fdtdec_get_number(entry, cells.child_address);
    u64 parent = fdtdec_get_number(entry + cells.child_address, cells.parent_address);
    u64 size = fdtdec_get_number(entry + cells.child_address + cells.parent_address, cells.size);
    if (address >= child && address - child < size) return parent + (address - child);
  }
  return std::nullopt;
}

void fdt_support_default_count_cells(const void *blob, int parentoffset, int *addrc, int *sizec) {
  if (addrc) *addrc = fdt_address_cells(blob, parentoffset);
  if (sizec) *sizec = fdtdec_get_int(blob, parentoffset, "#size-cells", 1);
}

u64 fdt_translate_address(const void *blob, int node_offset, const be32 *in_addr) {
  return translate(blob, node_offset, in_addr, "ranges");
}

u64 fdt_translate_dma_address(const void *blob, int node_offset, const be32 *in_addr) {
  return translate(blob, node_offset, in_addr, "dma-ranges");
}

}  // namespace tarn
