// Hands over the frame buffer to the operating system: describes it in a "simple-framebuffer" node, and reserves its
// memory.
#include <libfdt.h>

#include "arch/global_data.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "drivers/core/device.h"
#include "drivers/video/video.h"
#include "lib/error_codes.h"

namespace tarn {

// Writes the address, size, line length and pixel format of the first video device into a device
// tree node, for 16 or 32 bits per pixel. The function below finds that node and calls this one
// before it reserves the memory, because adding nodes can make the node's offset stale.
int fdt_simplefb_configure_node(void *blob, int node) {
  udevice *dev;
  if (int error = uclass_first_device_err(UCLASS_VIDEO, &dev)) return error;
  const auto *screen = uclass_priv<video_priv>(dev);
  const char *format;
  switch (screen->bpix) {
    case VIDEO_BPP16: format = "r5g6b5"; break;
    case VIDEO_BPP32: format = "a8r8g8b8"; break;
    default: return -EINVAL;
  }
  // bpix is the base-2 logarithm of the depth: 1920 pixels with bpix 5 are 61,440 bits, or 7680
  // bytes per line.
  return fdt_setup_simplefb_node(blob, node, uclass_plat<video_uc_plat>(dev)->base, screen->xsize, screen->ysize,
                                 (screen->xsize << screen->bpix) / 8, format);
}

int fdt_simplefb_enable_and_mem_rsv(void *blob) {
  if (!video_is_active()) return 0;
  int node = fdt_node_offset_by_compatible(blob, -1, "simple-framebuffer");
  if (node < 0) return -1;
  if (int error = fdt_simplefb_configure_node(blob, node)) return error;
  if (gd->video_bottom == gd->video_top) return 0;
  // The end is inclusive, hence the - 1. An empty area has already returned above.
  fdt_memory area = {gd->video_bottom, gd->video_top - 1};
  return fdtdec_add_reserved_memory(blob, "framebuffer", &area, nullptr, 0, nullptr, FDTDEC_RESERVED_MEMORY_NO_MAP);
}

}  // namespace tarn
