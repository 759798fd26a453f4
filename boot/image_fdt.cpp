// The device tree for the operating system: finding it in or beside the images, moving it to where it can grow, and
// completing it.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "board/board.h"
#include "boot/android/android_image.h"
#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/image.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/events/event.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "devicetree/ofnode.h"
#include "drivers/soc/soc.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/fdt_check.h"
#include "memory_map/lmb.h"
#include "memory_map/mapped_flash.h"

namespace tarn {
namespace {

constexpr ulong kRoomToGrow = 0x3000;
constexpr ulong kPage = 4096;
constexpr int kRoomForRamdisk = 0x80;

void fdt_error(const char *message) { printf("ERROR: %s - must RESET the board to recover.\n", message); }

// The outcome of looking for a tree in one place: a tree, none (the boot goes on without), or a failure.
struct Choice {
  char *tree = nullptr;
  bool failed = false;
};
constexpr Choice kNoTree{}, kFailed{.failed = true};

Choice tree_at(ulong address) { return {.tree = reinterpret_cast<char *>(address)}; }

// An address, optionally followed by "#" and a configuration or ":" and a sub-image.
struct Selector {
  ulong address;
  const char *configuration = nullptr;
  const char *image = nullptr;
};

Choice from_legacy_image(const bootm_headers *images, ulong address) {
  auto *header = reinterpret_cast<const legacy_img_hdr *>(address);
  printf("## Flattened Device Tree from Legacy Image at %08lx\n", address);
  image_print_contents(header);
  printf("   Verifying Checksum ... ");
  if (!image_check_hcrc(header)) return fdt_error("fdt header checksum invalid"), kNoTree;
  if (!image_check_dcrc(header)) return fdt_error("fdt checksum invalid"), kNoTree;
  printf("OK\n");
  const u8 *data = image_get_data(header);
  if (header->ih_type != IH_TYPE_FLATDT) return fdt_error("qImage is not a fdt"), kNoTree;
  if (header->ih_comp != IH_COMP_NONE) return fdt_error("qImage is compressed"), kNoTree;
  if (header->ih_size < sizeof(fdt_header) || fdt_check_header(data) || fdt_totalsize(data) > header->ih_size) {
    return fdt_error("qImage data is not a fdt"), kNoTree;
  }

  // The load address of an image to be used in place may be that of its header or of its data.
  ulong load = header->ih_load, size = header->ih_size;
  if (load == ulong(data) || load == address) return tree_at(ulong(data));
  if (overlap(load, load + size, address, image_get_end(header))) return fdt_error("fdt overwritten"), kFailed;
  const bool over_kernel = overlap(load, load + size, images->os.start, images->os.end);
  if (over_kernel || size > bootm_room_at(images, load)) return fdt_error("fdt load address is reserved"), kFailed;
  memmove(reinterpret_cast<void *>(load), data, size);
  return tree_at(load);
}

Choice from_fit(bootm_headers *images, Selector selector, u8 arch) {
  void *fit = reinterpret_cast<void *>(selector.address);
  ulong load, length;
  int node = boot_get_fdt_fit(images, selector.address, &selector.image, &selector.configuration, arch, &load, &length);
  if (node < 0) return kFailed;
  images->fit_hdr_fdt = fit;
  images->fit_uname_fdt = selector.image;
  images->fit_noffset_fdt = node;
  return tree_at(load);
}

Choice from_selector(bootm_headers *images, const char *text, u8 arch) {
  Selector selector;
  if (text) {
    ulong default_address = images->fit_uname_rd   ? ulong(images->fit_hdr_rd)
                            : images->fit_uname_os ? ulong(images->fit_hdr_os)
                                                   : image_load_addr;
    selector.address = parse_image_argument(text, default_address, &selector.configuration, &selector.image);
  } else {
    int node = fit_get_node_from_config(images, "fdt", images->fit_hdr_os);
    if (node < 0) return node == -ENOENT ? kNoTree : kFailed;
    selector.address = ulong(images->fit_hdr_os);
  }
  if (!selector.configuration) selector.configuration = images->fit_uname_cfg;

  void *image = reinterpret_cast<void *>(selector.address);
  Choice choice;
  switch (genimg_get_format(image)) {
    case IMAGE_FORMAT_LEGACY: choice = from_legacy_image(images, selector.address); break;
    case IMAGE_FORMAT_FIT:
      if (!fit_check_format(image, ~0ul)) {
        choice = from_fit(images, selector, arch);
      } else {
        printf("## Flattened Device Tree blob at %08lx\n", selector.address);
        choice = tree_at(selector.address);
      }
      break;
    default: printf("ERROR: Did not find a cmdline Flattened Device Tree\n"); return kFailed;
  }
  if (choice.tree) printf("   Booting using the fdt blob at %#08lx\n", ulong(choice.tree));
  return choice;
}

// The third part of a multi-file image.
Choice from_multi_image(const bootm_headers *images) {
  printf("## Flattened Device Tree from multi component Image at %08lX\n", ulong(images->legacy_hdr_os));
  ulong data, length;
  image_multi_getimg(images->legacy_hdr_os, 2, &data, &length);
  if (!length) return kNoTree;
  void *tree = reinterpret_cast<void *>(data);
  printf("   Booting using the fdt at 0x%p\n", tree);
  if (length < sizeof(fdt_header) || fdt_check_header(tree)) return fdt_error("image is not a fdt"), kFailed;
  if (fdt_totalsize(tree) != length) return fdt_error("fdt size != image size"), kFailed;
  return tree_at(data);
}

// An unaligned tree is copied to a buffer that exists until the next such copy is made.
Choice android_tree_at(ulong address, u32 size) {
  static std::byte *kept;
  if (address % 4 == 0) return fdt_check_header(reinterpret_cast<void *>(address)) ? kNoTree : tree_at(address);
  if (!android_tree_size(address, size)) return kNoTree;
  tarn::free(kept);
  kept = android_copy_tree(address, size, kRoomToGrow);
  return kept ? tree_at(ulong(kept)) : (fdt_error("no memory for the fdt"), kFailed);
}

Choice from_android_image(ulong image) {
  ulong address, length;
  u32 size;
  if (android_image_get_dtb_by_index(image, ~0ul, u32(env_get_ulong("adtb_idx", 10, 0)), &address, &size)) {
    return android_tree_at(address, size);
  }
  if (!android_image_get_second(reinterpret_cast<void *>(image), &address, &length) && length >= sizeof(fdt_header) &&
      !fdt_check_header(reinterpret_cast<void *>(address))) {
    return fdt_totalsize(reinterpret_cast<void *>(address)) == length ? tree_at(address) : kFailed;
  }
  address = env_get_hex("fdtaddr", 0);
  return !address || fdt_check_header(reinterpret_cast<void *>(address)) ? kNoTree : tree_at(address);
}

// Allocates the highest free block that the kernel can access early on. If there is none, the tree goes elsewhere, like
// the ramdisk, unless the user has set a "bootm_mapsize" smaller than the default.
phys_addr_t allocate_low(lmb *lmb, ulong size) {
  const phys_size_t map_size = env_get_bootm_mapsize();
  const phys_addr_t limit = env_get_bootm_low() + map_size;
  if (const phys_addr_t place = lmb_try_alloc(lmb, size, kPage, limit)) return place;
  const bool is_full = lmb->reserved.cnt == lmb->reserved.max;  // then some reservations may be missing
  if (is_full || map_size < kDefaultMapSize) return lmb_alloc_base(lmb, size, kPage, limit);  // says why it fails
  if (const phys_addr_t place = lmb_try_alloc(lmb, size, kPage, 0)) return place;
  const phys_addr_t place = lmb_place_in_largest_gap(lmb, size, kPage);  // all that "bootm_size" covers is taken
  if (place) lmb_reserve_rest(lmb, place, size);
  return place;
}

// Linux requires 8-byte alignment, and the memory after the tree may be in use by the running loader or a ramdisk.
bool opens_in_place(const lmb *lmb, char *tree, ulong size) {
  const bool may_stay = ulong(tree) % 8 == 0 && !mapped_flash_at(ulong(tree)) && lmb_is_free(lmb, ulong(tree), size);
  return may_stay && !fdt_open_into(tree, tree, int(size));
}

int needs_reset() {
  printf(" - must RESET the board to recover.\n\n");
  return -1;
}

int notify_fixup(void *blob, bootm_headers *images) {
  if (of_live_active()) return 0;
  oftree tree = oftree_from_fdt(blob);
  if (!oftree_valid(tree)) return 0;
  event_ft_fixup fixup = {.tree = tree.fdt, .images = images};
  int error = event_notify(EVT_FT_FIXUP, &fixup, sizeof fixup);
  if (error) printf("ERROR: fdt fixup event failed: %d\n", error);
  return error;
}

// All that is written before the size of the tree is settled.
int write_fixups(bootm_headers *images, void *blob) {
  if (fdt_root(blob) < 0) return printf("ERROR: root node setup failed\n"), -1;
  fdt_forget_last_start(blob);
  if (fdt_chosen(blob) < 0) return printf("ERROR: /chosen node create failed\n"), -1;
  if (arch_fixup_fdt(blob) < 0) return printf("ERROR: arch-specific fdt fixup failed\n"), -1;
  if (int error = optee_copy_fdt_nodes(blob)) {
    return printf("ERROR: transfer of optee nodes to new fdt failed: %s\n", fdt_strerror(error)), -1;
  }
  if (images->fit_uname_cfg) {
    // Only informs the OS of the chosen configuration, so errors are ignored.
    (void)fdt_find_and_setprop(blob, "/chosen", "q-tarn,bootconf", images->fit_uname_cfg,
                               int(strlen(images->fit_uname_cfg) + 1), 1);
  }
  fdt_fixup_ethernet(blob);

  if (env_get_ulong("skip_board_fixup", 10, 0) == 1) {
    printf("skip board fdt fixup\n");
  } else if (int error = ft_board_setup(blob, gd->bd)) {
    return printf("ERROR: board-specific fdt fixup failed: %s\n", fdt_strerror(error)), -1;
  }
  if (int error = ft_system_setup(blob, gd->bd)) {
    return printf("ERROR: system-specific fdt fixup failed: %s\n", fdt_strerror(error)), -1;
  }
  return notify_fixup(blob, images);
}

}  // namespace

int boot_get_fdt(int flag, int argc, char *const argv[], u8 arch, bootm_headers *images, char **treep, ulong *sizep) {
  *treep = nullptr;
  *sizep = 0;
  ulong image = argc ? hextoul(argv[0], nullptr) : image_load_addr;
  const char *selector = argc > 2 ? argv[2] : nullptr;

  Choice choice;
  if (selector || genimg_has_config(images)) {
    choice = from_selector(images, selector, arch);
  } else if (images->legacy_hdr_valid && images->legacy_hdr_os_copy.ih_type == IH_TYPE_MULTI) {
    choice = from_multi_image(images);
  } else if (genimg_get_format(reinterpret_cast<void *>(image)) == IMAGE_FORMAT_ANDROID) {
    choice = from_android_image(image);
  }
  if (choice.failed) return 1;
  if (choice.tree) {
    if (fdt_check_readable_tree(choice.tree)) return fdt_error("image is not a fdt"), 1;
    *treep = choice.tree;
    *sizep = fdt_totalsize(choice.tree);
  }
  return 0;
}

int boot_relocate_fdt(lmb *lmb, char **treep, ulong *sizep) {
  if (!*sizep) return 0;
  char *tree = *treep;
  if (tree && fdt_check_header(tree)) return fdt_error("image is not a fdt"), 1;
  ulong size = *sizep + kRoomToGrow;

  const char *fdt_high = env_get("fdt_high");
  ulong limit = fdt_high ? hextoul(fdt_high, nullptr) : 0;
  if (!tree) {
    printf("device tree - allocation error\n");
    return 1;
  }
  if (limit == ~0ul && opens_in_place(lmb, tree, size)) {
    lmb_reserve_rest(lmb, ulong(tree), size);
    printf("   Using Device Tree in place at %p, end %p\n", tree, tree + size - 1);
  } else {
    phys_addr_t place = 0;
    if (fdt_high && limit != ~0ul) {
      place = limit ? lmb_alloc_base(lmb, size, kPage, limit) : lmb_alloc(lmb, size, kPage);
      if (!place) puts("Failed using fdt_high value for Device Tree\n");
    }
    // A limit that suited another board must not keep this one from starting.
    if (!place) place = allocate_low(lmb, size);
    if (!place) {
      printf("device tree - allocation error\n");
      return 1;
    }
    char *target = reinterpret_cast<char *>(place);
    printf("   Loading Device Tree to %p, end %p ... ", target, target + size - 1);
    if (fdt_open_into(tree, target, int(size)) < 0) return fdt_error("fdt move failed"), 1;
    printf("OK\n");
    tree = target;
  }
  *treep = tree;
  *sizep = size;
  set_working_fdt_addr(ulong(tree));
  return 0;
}

int image_setup_libfdt(bootm_headers *images, void *blob, int, lmb *lmb) {
  if (!blob) return 0;
  if (int error = write_fixups(images, blob)) return needs_reset(), error;

  if (lmb) (void)lmb_free(lmb, ulong(blob), fdt_totalsize(blob));  // fails if the tree isn't reserved
  int size = fdt_shrink_to_minimum(blob, 0);
  if (size < 0) return needs_reset(), size;
  if (images->initrd_start && images->initrd_end) {
    size += kRoomForRamdisk;
    fdt_set_totalsize(blob, u32(size));
  }
  if (lmb) (void)lmb_reserve(lmb, ulong(blob), phys_size_t(size));  // fails if a part is already reserved

  (void)fdt_initrd(blob, images->initrd_start, images->initrd_end);  // reports errors itself; the OS may do without
  return ft_verify_fdt(blob) ? 0 : needs_reset();
}

}  // namespace tarn
