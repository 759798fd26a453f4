// Copies the control tree's description of the secure world (OP-TEE) to the operating system's device tree.
#include <cstring>

#include <libfdt.h>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "devicetree/ofnode.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int add_firmware_node(void *blob, ofnode source) {
  int firmware = fdt_path_offset(blob, "/firmware");
  if (firmware < 0) firmware = fdt_add_subnode(blob, 0, "firmware");
  if (firmware < 0) return firmware;
  int node = fdt_add_subnode(blob, firmware, "optee");
  if (node < 0) return node;
  for (const char *name : {"compatible", "method"}) {
    int length;
    const void *value = ofnode_get_property(source, name, &length);
    if (!value) return -EINVAL;
    if (int error = fdt_setprop(blob, node, name, value, length)) return error;
  }
  return 0;
}

// Removes from `memory` what the tree already reserves, under any name. A tree for an older firmware may reserve only
// a part.
void cut_off_reserved(const void *blob, fdt_memory *memory) {
  int parent = fdt_path_offset(blob, "/reserved-memory");
  if (parent < 0) return;
  for (int node = fdt_first_subnode(blob, parent); node >= 0; node = fdt_next_subnode(blob, node)) {
    fdt_size_t size;
    fdt_addr_t start = fdtdec_get_addr_size_auto_parent(blob, parent, node, "reg", 0, &size, false);
    if (start == FDT_ADDR_T_NONE) continue;
    if (memory->start - start < size) memory->start = start + size;
    else if (memory->end - start < size) memory->end = start - 1;
  }
}

int add_reserved_memory(void *blob, ofnode region) {
  const char *name = ofnode_get_name(region);
  if (!name) return -EINVAL;
  resource memory;
  if (strncmp(name, "optee", 5) || ofnode_read_resource(region, 0, &memory)) return 0;
  fdt_memory carveout = {.start = memory.start, .end = memory.end};
  cut_off_reserved(blob, &carveout);
  if (carveout.start > carveout.end) return 0;
  HeapPtr<char> base_name{strndup(name, strcspn(name, "@"))};
  if (!base_name) return -ENOMEM;
  return fdtdec_add_reserved_memory(blob, base_name.get(), &carveout, nullptr, 0, nullptr,
                                    FDTDEC_RESERVED_MEMORY_NO_MAP);
}

}  // namespace

int optee_copy_fdt_nodes(void *new_blob) {
  if (fdt_check_header(new_blob)) return -EINVAL;
  ofnode optee = ofnode_path("/firmware/optee");
  if (!ofnode_valid(optee)) return 0;

  // Half of Linux's trees with this node leave it to the boot loader to reserve the memory.
  const bool is_known = fdt_path_offset(new_blob, "/firmware/optee") >= 0;
  if (int error = is_known ? 0 : add_firmware_node(new_blob, optee)) {
    printf("Failed to add OP-TEE firmware node\n");
    return error;
  }
  ofnode reserved = ofnode_path("/reserved-memory");
  if (!ofnode_valid(reserved)) return 0;
  for (ofnode region : ofnode_subnodes(reserved)) {
    if (int error = add_reserved_memory(new_blob, region)) return error;
  }
  return 0;
}

}  // namespace tarn
