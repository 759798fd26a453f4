// Displays. None is driven yet, so no frame buffer is reserved.
#include "arch/global_data.h"
#include "common/text/format.h"
#include "drivers/video/video.h"
#include "lib/error_codes.h"

namespace tarn {

int video_reserve(ulong *addrp) {
  gd->video_top = gd->video_bottom = gd->fb_base = *addrp;
  return 0;
}

int video_clear(udevice *dev) { return -ENODEV; }

int bmp_display(ulong addr, int x, int y) {
  const char *picture = reinterpret_cast<const char *>(addr);
  if (picture[0] != 'B' || picture[1] != 'M') printf("There is no valid bmp file at the given address\n");
  return 1;
}

int fdt_simplefb_enable_and_mem_rsv(void *blob) { return 0; }

}  // namespace tarn
