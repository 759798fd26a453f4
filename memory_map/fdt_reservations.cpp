// The memory that a device tree wants to be left alone.
#include <libfdt.h>

#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

void reserve(lmb *lmb, u64 address, u64 size, lmb_flags flags) {
  if (lmb_reserve_flags(lmb, address, size, flags) >= 0) return;
  printf("ERROR: reserving fdt memory region failed ");
  printf("(addr=%llx size=%llx flags=%x)\n", address, size, uint(flags));
}

}  // namespace

void boot_fdt_add_mem_rsv_regions(lmb *lmb, const void *fdt_blob) {
  if (fdt_check_header(fdt_blob)) return;

  int count = fdt_num_mem_rsv(fdt_blob);
  for (int i = 0; i < count; i++) {
    uint64_t address, size;
    if (!fdt_get_mem_rsv(fdt_blob, i, &address, &size)) reserve(lmb, address, size, LMB_NONE);
  }

  int parent = fdt_subnode_offset(fdt_blob, 0, "reserved-memory");
  if (parent < 0) return;
  for (int node = fdt_first_subnode(fdt_blob, parent); node >= 0; node = fdt_next_subnode(fdt_blob, node)) {
    fdt_resource region;
    if (!fdtdec_get_is_enabled(fdt_blob, node) || fdt_get_resource(fdt_blob, node, "reg", 0, &region)) continue;
    reserve(lmb, region.start, region.end - region.start + 1,
            fdtdec_get_bool(fdt_blob, node, "no-map") ? LMB_NOMAP : LMB_NONE);
  }
}

}  // namespace tarn
