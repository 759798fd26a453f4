// Where images are: the default address, the memory a boot may use, the syntax of image arguments, and the ramdisk and
// further images that go with a kernel.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/android/android_image.h"
#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "boot/image.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "env/env.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"
#include "memory_map/mapped_flash.h"
#include "memory_map/ram.h"

namespace tarn {

namespace {

constexpr ulong kDoNotRelocate = ~0ul;
constexpr int kNotConfigured = -ENOPKG;

u64 env_number(const char *name, u64 otherwise) {
  const char *text = env_get(name);
  return text ? simple_strtoull(text, nullptr, 16) : otherwise;
}

// Sizes too small for a device tree are ignored: they are 0 or mistyped, as in "256M".
u64 env_window(const char *name, u64 otherwise) {
  const u64 size = env_number(name, 0);
  return size < MiB ? otherwise : size;
}

struct Ramdisk {
  ulong start = 0, length = 0;
  bool size_is_exact = true;
};

int legacy_ramdisk(const legacy_img_hdr *hdr, int verify, u8 arch, Ramdisk &ramdisk) {
  printf("## Loading init Ramdisk from Legacy Image at %08lx ...\n", ulong(hdr));
  bootstage_mark_name(BOOTSTAGE_ID_CHECK_RAMDISK, "select_ramdisk");
  if (!image_check_legacy(hdr, verify, {"image_get_ramdisk", 10, {0, 10, 11}})) return -ENOENT;
  bool right_arch = hdr->ih_arch == arch || (arch == IH_ARCH_ARM64 && hdr->ih_arch == IH_ARCH_ARM);
  if (hdr->ih_os != IH_OS_LINUX || hdr->ih_type != IH_TYPE_RAMDISK || !right_arch) {
    printf("No Linux %s Ramdisk Image\n", genimg_get_arch_name(arch));
    bootstage_error_name(13, "image_get_ramdisk");
    return -ENOENT;
  }
  ramdisk = {ulong(image_get_data(hdr)), hdr->ih_size};
  return 0;
}

int fit_ramdisk(bootm_headers *images, ulong address, const char *config, const char *subimage, u8 arch,
                Ramdisk &ramdisk) {
  int node = fit_image_load(images, address, &subimage, &config, arch, IH_TYPE_RAMDISK, BOOTSTAGE_ID_FIT_RD_START,
                            FIT_LOAD_OPTIONAL_NON_ZERO, &ramdisk.start, &ramdisk.length);
  if (node < 0) return node;
  images->fit_hdr_rd = reinterpret_cast<void *>(address);
  images->fit_uname_rd = subimage;
  images->fit_noffset_rd = node;
  return 0;
}

int ramdisk_at(bootm_headers *images, ulong address, const char *selection, const char *config, const char *subimage,
               u8 arch, Ramdisk &ramdisk) {
  void *data = reinterpret_cast<void *>(address);
  switch (genimg_get_format(data)) {
    case IMAGE_FORMAT_LEGACY: return legacy_ramdisk(static_cast<legacy_img_hdr *>(data), images->verify, arch, ramdisk);
    case IMAGE_FORMAT_FIT: return fit_ramdisk(images, address, config, subimage, arch, ramdisk);
    case IMAGE_FORMAT_ANDROID:
      return android_image_get_ramdisk(reinterpret_cast<void *>(images->os.start), nullptr, &ramdisk.start,
                                       &ramdisk.length);
    default:
      // A raw ramdisk has no header to tell its size.
      const char *size = selection ? strchr(selection, ':') : nullptr;
      if (!size) {
        puts("Wrong Ramdisk Image Format\n");
        return -EINVAL;
      }
      const ulong length = hextoul(size + 1, nullptr);
      ramdisk = {address, length, is_loaded_file(address, length)};
      if (length > memory_at(address)) {
        puts("The ramdisk is not entirely in memory: check its address and size\n");
        return -EINVAL;
      }
      return 0;
  }
}

int find_ramdisk(int argc, char *const argv[], bootm_headers *images, u8 arch, Ramdisk &ramdisk) {
  const char *selection = argc > 1 ? argv[1] : nullptr;
  bool android =
      images->os.start && genimg_get_format(reinterpret_cast<void *>(images->os.start)) == IMAGE_FORMAT_ANDROID;
  if (android && argc <= 1) return ramdisk_at(images, images->os.start, nullptr, nullptr, nullptr, arch, ramdisk);

  if (selection) {
    if (!strcmp(selection, "-")) return 0;
    const char *config = nullptr, *subimage = nullptr;
    ulong otherwise = images->fit_uname_os ? ulong(images->fit_hdr_os) : image_load_addr;
    ulong address = parse_image_argument(selection, otherwise, &config, &subimage);
    if (config && image_keep_names(images, config, images->fit_uname_os)) return -ENOMEM;
    return ramdisk_at(images, address, selection, images->fit_uname_cfg, subimage, arch, ramdisk);
  }

  if (genimg_has_config(images)) {
    int node = fit_get_node_from_config(images, "ramdisk", images->fit_hdr_os);
    if (node < 0) return node == -ENOENT ? 0 : node;
    return ramdisk_at(images, ulong(images->fit_hdr_os), nullptr, images->fit_uname_cfg, nullptr, arch, ramdisk);
  }
  if (images->legacy_hdr_valid && images->legacy_hdr_os_copy.ih_type == IH_TYPE_MULTI) {
    bootstage_mark_name(BOOTSTAGE_ID_RAMDISK, "boot_get_ramdisk");
    printf("## Loading init Ramdisk from multi component Legacy Image at %08lx ...\n", ulong(images->legacy_hdr_os));
    image_multi_getimg(images->legacy_hdr_os, 1, &ramdisk.start, &ramdisk.length);
    return 0;
  }
  bootstage_mark_name(BOOTSTAGE_ID_NO_RAMDISK, "boot_get_ramdisk");
  return 0;
}

bool keep_text(const char *&kept, const char *text) {
  char *copy = strdup(text);
  if (text && !copy) return false;
  free(const_cast<char *>(kept));
  kept = copy;
  return true;
}

}  // namespace

// An address outside RAM is ignored: it was meant for another board.
phys_addr_t env_get_bootm_low() {
  const u64 low = env_number("bootm_low", gd->ram_base);
  return low - gd->ram_base < gd->ram_size ? low : gd->ram_base;
}

phys_size_t env_get_bootm_size() {
  return env_window("bootm_size", std::min(gd->ram_base + gd->ram_size, gd->ram_top) - env_get_bootm_low());
}

// Limited, because the end of a huge window would wrap around to a small address.
phys_size_t env_get_bootm_mapsize() {
  return std::min(env_window("bootm_mapsize", kDefaultMapSize), std::max<u64>(gd->ram_size, kDefaultMapSize));
}

ulong parse_image_argument(const char *text, ulong otherwise, const char **conf_name, const char **image_name) {
  if (!text) return otherwise;
  const char *separator = strchr(text, '#');
  const char **name = conf_name;
  if (!separator) {
    separator = strchr(text, ':');
    name = image_name;
  }
  if (!separator) return hextoul(text, nullptr);
  *name = separator + 1;
  return separator == text ? otherwise : hextoul(text, nullptr);
}

ulong genimg_get_kernel_addr_fit(const char *img_addr, const char **conf_name, const char **image_name) {
  return parse_image_argument(img_addr, image_load_addr, conf_name, image_name);
}

ulong genimg_get_kernel_addr(const char *img_addr) {
  const char *conf_name, *image_name;
  return genimg_get_kernel_addr_fit(img_addr, &conf_name, &image_name);
}

image_format genimg_get_format(const void *img_addr) {
  const phys_size_t room = memory_at(ulong(img_addr));
  if (room < sizeof(legacy_img_hdr)) return IMAGE_FORMAT_INVALID;
  if (image_check_magic(static_cast<const legacy_img_hdr *>(img_addr))) return IMAGE_FORMAT_LEGACY;
  if (!fdt_check_header(img_addr)) return fdt_totalsize(img_addr) <= room ? IMAGE_FORMAT_FIT : IMAGE_FORMAT_INVALID;
  if (is_android_boot_image_header(img_addr)) return IMAGE_FORMAT_ANDROID;
  return IMAGE_FORMAT_INVALID;
}

bool genimg_has_config(const bootm_headers *images) { return images->fit_uname_cfg; }

int image_keep_names(bootm_headers *images, const char *config, const char *subimage) {
  static const char *kept_config, *kept_subimage;
  if (!keep_text(kept_config, config) || !keep_text(kept_subimage, subimage)) return -ENOMEM;
  images->fit_uname_cfg = kept_config;
  images->fit_uname_os = kept_subimage;
  return 0;
}

int boot_get_ramdisk(int argc, char *const argv[], bootm_headers *images, u8 arch, ulong *rd_start, ulong *rd_end) {
  *rd_start = *rd_end = 0;
  Ramdisk ramdisk;
  int ret = find_ramdisk(argc, argv, images, arch, ramdisk);
  if (ret == kNotConfigured) return 0;
  if (ret) return ret;
  if (ramdisk.start) {
    *rd_start = ramdisk.start;
    *rd_end = ramdisk.start + ramdisk.length;
    images->rd_size_is_exact = ramdisk.size_is_exact;
  }
  return 0;
}

int boot_ramdisk_high(struct lmb *lmb, ulong rd_data, ulong rd_len, ulong *initrd_start, ulong *initrd_end) {
  const u64 reachable = env_get_bootm_mapsize() + env_get_bootm_low(), limit = env_number("initrd_high", reachable);
  if (!rd_data) {
    *initrd_start = *initrd_end = 0;
    return 0;
  }
  // The memory that the kernel needs may extend over the ramdisk.
  const bool may_stay = !mapped_flash_at(rd_data) && lmb_is_free(lmb, rd_data, rd_len);
  if (limit == kDoNotRelocate && may_stay) {
    *initrd_start = rd_data;
    *initrd_end = rd_data + rd_len;
    lmb_reserve_rest(lmb, rd_data, rd_len);
    return 0;
  }

  constexpr ulong kPage = 4 * KiB;
  ulong start = lmb_try_alloc(lmb, rd_len, kPage, limit == kDoNotRelocate ? 0 : limit);
  if (!start && limit != reachable) {
    puts("Failed using initrd_high value for the ramdisk\n");
    start = lmb_try_alloc(lmb, rd_len, kPage, reachable);
  }
  // If there is no space below the limit, the ramdisk stays in place or goes to the largest gap, unless the user has
  // set a "bootm_mapsize" smaller than the default.
  if (!start && env_get_bootm_mapsize() >= kDefaultMapSize) {
    start = may_stay ? rd_data : lmb_place_in_largest_gap(lmb, rd_len, kPage);
    if (start) lmb_reserve_rest(lmb, start, rd_len);
  }
  if (!start) {
    printf("No free block of 0x%lx bytes below 0x%llx: bootm_low, bootm_size and bootm_mapsize set this limit\n",
           rd_len, reachable);
    lmb_report_full(lmb);
    puts("ramdisk - allocation error\n");
    return -1;
  }
  bootstage_mark_name(BOOTSTAGE_ID_COPY_RAMDISK, "boot_ramdisk_high");
  *initrd_start = start;
  *initrd_end = start + rd_len;
  printf("   Loading Ramdisk to %08lx, end %08lx ... ", *initrd_start, *initrd_end);
  memmove_wd(reinterpret_cast<void *>(start), reinterpret_cast<void *>(rd_data), rd_len);
  puts("OK\n");
  return 0;
}

int boot_get_loadable(int argc, char *const argv[], bootm_headers *images, u8 arch, const ulong *, ulong *) {
  if (!genimg_has_config(images)) return 0;
  void *fit = images->fit_hdr_os;
  if (genimg_get_format(fit) != IMAGE_FORMAT_FIT) {
    puts("The given image format is not supported (corrupt?)\n");
    return 1;
  }
  int config = fit_conf_get_node(fit, images->fit_uname_cfg);
  // A configuration given with the ramdisk was verified only in the ramdisk's FIT image, not in this one.
  bool unchecked = argc > 1 && strchr(argv[1], '#');
  if (unchecked && images->verify && fit_config_verify(fit, config)) return -EACCES;
  for (int i = 0;; i++) {
    const char *name = fdt_stringlist_get(fit, config, "loadables", i, nullptr);
    if (!name) return 0;
    ulong data, length;
    const char *config_name = images->fit_uname_cfg;
    int node = fit_image_load(images, ulong(fit), &name, &config_name, arch, IH_TYPE_LOADABLE,
                              BOOTSTAGE_ID_FIT_LOADABLE_START, FIT_LOAD_OPTIONAL_NON_ZERO, &data, &length);
    if (node < 0) return node;
    u8 type;
    if (int ret = fit_image_get_type(fit, node, &type); ret < 0) return ret;
    // Reserves a loadable at its load address, so that nothing is moved over it. The kernel may be listed here as well,
    // but it can still move.
    ulong load;
    if (fit_image_get_load(fit, node, &load) || load != data || node == images->fit_noffset_os) continue;
    lmb_reserve_rest(&images->loadables, load, length);
    if (lmb_next_gap(&images->loadables, load, load + length).size) {
      lmb_report_full(&images->loadables);
      return -ENOSPC;
    }
  }
}

int boot_get_setup(bootm_headers *images, u8 arch, ulong *setup_start, ulong *setup_len) {
  return boot_get_setup_fit(images, arch, setup_start, setup_len);
}

int image_setup_linux(bootm_headers *images) {
  if (!(images->state & BMST_RAMDISK)) bootm_reserve_for_system(images);
  ulong length = images->ft_len;
  int ret = boot_relocate_fdt(&images->lmb, &images->ft_addr, &length);
  if (ret || !length) return ret;
  if (bootm_check_tree_place(images, length)) return 1;
  return image_setup_libfdt(images, images->ft_addr, length, &images->lmb);
}

}  // namespace tarn
