// Addresses in the live tree: "reg" entries, and the translation of bus addresses to CPU addresses.
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u64 kUntranslatable = ~0ull;

bool good_address_cells(int cells) { return cells >= 1 && cells <= 4; }

u64 translate(const device_node *np, const be32 *cells, const char *ranges_name, bool needs_ranges) {
  const device_node *bus = np->parent;
  if (!bus) return kUntranslatable;
  int address_cells = of_n_addr_cells(np), size_cells = of_n_size_cells(np);
  if (!good_address_cells(address_cells) || size_cells <= 0) return kUntranslatable;

  u64 address = fdtdec_get_number(cells, address_cells);
  for (; bus->parent; bus = bus->parent) {
    int parent_address_cells = of_n_addr_cells(bus), parent_size_cells = of_n_size_cells(bus);
    if (!good_address_cells(parent_address_cells) || parent_size_cells <= 0) return kUntranslatable;

    int length;
    const property *ranges = of_find_property(bus, ranges_name, &length);
    if (!ranges && needs_ranges) return kUntranslatable;
    if (ranges && length > 0) {
      auto up = fdt_translate_one({static_cast<const be32 *>(ranges->value), size_t(length) / 4},
                                  {address_cells, parent_address_cells, size_cells}, address);
      if (!up) return kUntranslatable;
      address = *up;
    }
    if (parent_address_cells == 1) address = u32(address);
    address_cells = parent_address_cells;
    size_cells = parent_size_cells;
  }
  return address;
}

}  // namespace

const be32 *of_get_address(const device_node *np, int index, u64 *sizep, uint *flagsp) {
  if (!np->parent || index < 0) return nullptr;
  int address_cells = of_n_addr_cells(np), size_cells = of_n_size_cells(np);
  if (!good_address_cells(address_cells) || size_cells < 0) return nullptr;

  int length;
  auto *reg = static_cast<const be32 *>(of_get_property(np, "reg", &length));
  u64 entry_cells = u64(address_cells) + u64(size_cells);
  if (!reg || u64(length) / 4 / entry_cells <= u64(index)) return nullptr;
  reg += entry_cells * u64(index);
  if (sizep) *sizep = fdtdec_get_number(reg + address_cells, size_cells);
  if (flagsp) *flagsp = IORESOURCE_MEM;
  return reg;
}

u64 of_translate_address(const device_node *np, const be32 *cells) { return translate(np, cells, "ranges", true); }

// A bus without "dma-ranges" passes DMA addresses on unchanged.
u64 of_translate_dma_address(const device_node *np, const be32 *cells) {
  return translate(np, cells, "dma-ranges", false);
}

int of_address_to_resource(const device_node *np, int index, resource *res) {
  u64 size;
  uint flags;
  const be32 *cells = of_get_address(np, index, &size, &flags);
  if (!cells) return -EINVAL;
  u64 start = of_translate_address(np, cells);
  if (start == kUntranslatable) return -EINVAL;
  const char *name = np->full_name;
  (void)of_property_read_string_helper(np, "reg-names", &name, 1, index);  // optional
  *res = {.start = start, .end = start + size - 1, .name = name, .flags = flags};
  return 0;
}

}  // namespace tarn
