// The class of displays: their frame buffers' memory, and the text console on each.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/video.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct video_uc_priv {
  ulong video_ptr;  // frame buffers of displays that are bound after relocation are allocated downwards from here
};

constexpr uint kDefaultAlignment = 1 * MiB;

// Allocates a display's frame buffer below `address`, if it needs one. Returns the new upper limit for further ones.
ulong place_below(ulong address, video_uc_plat *request) {
  if (!request->size || request->base) return address;
  request->base = align_down(address - request->size, ulong{request->align ? request->align : kDefaultAlignment});
  return request->base;
}

int video_post_bind(udevice *dev) {
  if (!(gd->flags & GD_FLG_RELOC)) return 0;  // video_reserve() will allocate the frame buffer
  auto *memory = static_cast<video_uc_priv *>(uclass_get_priv(dev->uclass));
  if (!memory->video_ptr) memory->video_ptr = gd->video_top;
  auto *request = uclass_plat<video_uc_plat>(dev);
  ulong address = place_below(memory->video_ptr, request);
  if (address < gd->video_bottom || address > memory->video_ptr) {
    request->base = 0;
    printf("Video device '%s' cannot allocate frame buffer memory - ensure the device is set up before relocation\n",
           dev->name);
    return -ENOSPC;
  }
  memory->video_ptr = address;
  return 0;
}

int add_text_console(udevice *dev, const video_priv *screen) {
  char name[30], driver[15];
  snprintf(name, sizeof name, "%s.vidconsole%d", dev->name, screen->rot);
  snprintf(driver, sizeof driver, "vidconsole%d", screen->rot);
  char *own_name = strdup(name);
  if (!own_name) return -ENOMEM;
  udevice *console;
  const char *chosen = screen->vidconsole_drv_name ? screen->vidconsole_drv_name : driver;
  if (int error = device_bind_driver(dev, chosen, own_name, &console)) {
    free(own_name);
    return error;
  }
  device_set_name_alloced(console);
  return device_probe(console);
}

int video_post_probe(udevice *dev) {
  auto *screen = uclass_priv<video_priv>(dev);
  const auto *memory = uclass_plat<video_uc_plat>(dev);
  screen->fb = reinterpret_cast<void *>(memory->base);
  if (!screen->line_length) screen->line_length = (screen->xsize << screen->bpix) / 8;
  u64 size = u64(screen->line_length) * screen->ysize;
  if (size > memory->size) {  // the panel is larger than the driver expected
    printf("Video device '%s' cannot allocate frame buffer memory - ensure the device is set up before relocation\n",
           dev->name);
    return -ENOSPC;
  }
  screen->fb_size = int(size);
  video_set_default_colors(dev, false);
  if (int error = video_clear(dev)) return error;
  return add_text_console(dev, screen);
}

// Writes blocks of 64 bytes for speed, and then the remaining pixels.
template <class Pixel>
void fill(std::span<u8> area, u32 colour) {
  struct Block {
    u64 words[8];
  };
  const u64 w = Pixel(colour) * (~u64{0} / Pixel(~Pixel{0}));
  std::span blocks{reinterpret_cast<Block *>(area.data()), area.size() / sizeof(Block)};
  for (Block &block : blocks) block = {{w, w, w, w, w, w, w, w}};
  for (size_t at = blocks.size_bytes(); at + sizeof(Pixel) <= area.size(); at += sizeof(Pixel))
    *reinterpret_cast<Pixel *>(&area[at]) = Pixel(colour);
}

}  // namespace

int video_reserve(ulong *addrp) {
  gd->video_top = *addrp;
  for (udevice &dev : devices(UCLASS_VIDEO)) *addrp = place_below(*addrp, uclass_plat<video_uc_plat>(&dev));
  gd->video_bottom = gd->fb_base = *addrp;
  return 0;
}

bool video_is_active() {
  uclass *displays = uclass_find(UCLASS_VIDEO);
  if (!displays) return false;
  for (udevice &dev : devices(displays))
    if (device_active(&dev)) return true;
  return false;
}

int video_get_xsize(udevice *dev) { return uclass_priv<video_priv>(dev)->xsize; }
int video_get_ysize(udevice *dev) { return uclass_priv<video_priv>(dev)->ysize; }
void video_set_flush_dcache(udevice *dev, bool flush) { uclass_priv<video_priv>(dev)->flush_dcache = flush; }

int video_fill(udevice *dev, u32 colour) {
  const auto *screen = uclass_priv<video_priv>(dev);
  switch (screen->bpix) {
    case VIDEO_BPP16: fill<u16>(screen->pixels(), colour); break;
    case VIDEO_BPP32: fill<u32>(screen->pixels(), colour); break;
    default: fill<u8>(screen->pixels(), colour);
  }
  return video_sync(dev, false);
}

int video_clear(udevice *dev) { return video_fill(dev, uclass_priv<video_priv>(dev)->colour_bg); }

int video_sync(udevice *dev, bool force) {
  const auto *ops = driver_ops<video_ops>(dev);
  if (ops && ops->video_sync) {
    if (int error = ops->video_sync(dev)) return error;
  }
  const auto *screen = uclass_priv<video_priv>(dev);
  if (screen->flush_dcache) {
    ulong start = reinterpret_cast<ulong>(screen->fb);
    flush_dcache_range(start, align_up(start + screen->fb_size, kCacheLine));
  }
  return 0;
}

void video_sync_all() {
  uclass *displays = uclass_find(UCLASS_VIDEO);
  if (!displays) return;
  for (udevice &dev : devices(displays))
    if (device_active(&dev)) video_sync(&dev, true);
}

// Probing a display registers its text console.
static bool probe_video_console(const char *name) {
  if (strncmp(name, "vidconsole", 10) || strchr(name, ',')) return false;
  long seq = trailing_strtoln(name, nullptr);
  udevice *dev;
  int ret = uclass_get_device_by_seq(UCLASS_VIDEO, seq == -1 ? 0 : int(seq), &dev);
  if (ret == -ENODEV) ret = uclass_first_device_err(UCLASS_VIDEO, &dev);
  return ret == 0;
}
CONSOLE_FINDER(video) = {probe_video_console};

UCLASS_DRIVER(video) = {
    .name = "video",
    .id = UCLASS_VIDEO,
    .post_bind = video_post_bind,
    .post_probe = video_post_probe,
    .priv_auto = sizeof(video_uc_priv),
    .per_device_auto = sizeof(video_priv),
    .per_device_plat_auto = sizeof(video_uc_plat),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
