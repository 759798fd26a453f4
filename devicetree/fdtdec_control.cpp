// The control tree: the device tree that describes the hardware to the loader itself.
#include <libfdt.h>

#include "arch/global_data.h"
#include "common/text/format.h"
#include "devicetree/fdtdec.h"
#include "lib/error_codes.h"

namespace tarn {

int fdtdec_prepare_fdt() {
  const void *blob = gd->fdt_blob;
  if (blob && reinterpret_cast<ulong>(blob) % 4 == 0 && !fdt_check_header(blob)) return 0;
  printf("No valid device tree binary found at %p\n", blob);
  return -ENOENT;
}

int fdtdec_board_setup(const void *blob) { return 0; }

const char *fdtdec_get_srcname() {
  static constexpr const char *kNames[] = {"separate", "fit", "board", "embed", "env"};
  return kNames[gd->fdt_src];
}

int fdtdec_setup_mem_size_base() {
  resource memory;
  ofnode node = ofnode_path("/memory");
  if (!ofnode_valid(node) || ofnode_read_resource(node, 0, &memory)) return -EINVAL;
  gd->ram_size = resource_size(&memory);
  gd->ram_base = memory.start;
  return 0;
}

}  // namespace tarn
