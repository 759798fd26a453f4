// What a label of a boot menu changes in the device tree at "fdt_addr_r". Failures here don't stop the boot.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "drivers/core/device.h"
#include "drivers/rng/rng.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "memory_map/fdt_check.h"
#include "pxe_menu.h"

namespace tarn {
namespace {

constexpr uint kRoomForSeed = 512, kRoomForOverlay = 8192;

// Null when there is no valid tree.
void *tree_at(const char *variable) {
  void *tree = reinterpret_cast<void *>(env_get_hex(variable, 0));
  return fdt_check_tree(tree) ? nullptr : tree;
}

// A failed overlay leaves the tree unusable, so the old one is restored.
bool apply_or_restore(void *tree, void *overlay) {
  size_t size = fdt_totalsize(tree);
  HeapPtr<std::byte> copy{static_cast<std::byte *>(malloc(size))};
  if (!copy) {
    printf("Out of memory\n");
    return false;
  }
  memcpy(copy.get(), tree, size);
  if (!fdt_overlay_apply_verbose(tree, overlay)) return true;
  memcpy(tree, copy.get(), size);
  return false;
}

void apply_overlay(pxe_context *ctx, void *tree, const char *name) {
  if (!load_tree_file(ctx, name, "fdtoverlay_addr_r")) {
    printf("Failed loading overlay %s\n", name);
    return;
  }
  void *overlay = tree_at("fdtoverlay_addr_r");
  if (!overlay) {
    printf("Invalid overlay %s, skipping\n", name);
    return;
  }
  // Each label in the overlay grows, because its path gets longer. If there is no room, applying the overlay fails and
  // reports it.
  (void)fdt_shrink_to_minimum(tree, std::max<uint>(kRoomForOverlay, 2 * fdt_totalsize(overlay)));
  if (!apply_or_restore(tree, overlay)) printf("Failed to apply overlay %s, skipping\n", name);
}

}  // namespace

bool load_tree_file(pxe_context *ctx, const char *path, const char *variable) {
  ulong size;
  if (get_relfile_envaddr(ctx, path, variable, &size) < 0) return false;
  // A truncated file must not pass as complete thanks to leftovers of an earlier tree.
  const void *tree = tree_at(variable);
  if (!tree || (size >= sizeof(fdt_header) && fdt_totalsize(tree) <= size)) return true;
  printf("%s is truncated\n", path);
  return false;
}

void add_kaslr_seed() {
  void *tree = tree_at("fdt_addr_r");
  if (!tree || fdt_shrink_to_minimum(tree, kRoomForSeed) <= 0) return;
  udevice *generator;
  if (uclass_get_device(UCLASS_RNG, 0, &generator)) {
    printf("No RNG device\n");
    return;
  }
  int chosen = fdt_find_or_add_subnode(tree, 0, "chosen");
  if (chosen < 0) {
    printf("Reading chosen node failed\n");
    return;
  }
  u8 seed[8];
  if (dm_rng_read(generator, seed, sizeof seed)) {
    printf("Reading RNG failed\n");
    return;
  }
  if (int error = fdt_setprop(tree, chosen, "kaslr-seed", seed, sizeof seed))
    printf("Unable to set kaslr-seed on chosen node: %s\n", fdt_strerror(error));
}

void apply_overlays(pxe_context *ctx, const char *names) {
  void *tree = tree_at("fdt_addr_r");
  if (!tree) return;
  if (!env_get_hex("fdtoverlay_addr_r", 0)) {
    printf("Invalid fdtoverlay_addr_r for loading overlays\n");
    return;
  }
  HeapPtr<char> copy{strdup(names)};
  char *rest = copy.get();
  while (char *name = strsep(&rest, kWordSeparators))
    if (*name) apply_overlay(ctx, tree, name);
}

}  // namespace tarn
