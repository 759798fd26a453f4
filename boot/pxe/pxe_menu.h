// A configuration file after parsing, and the steps from its text to a running system.
#pragma once

#include "boot/pxe/pxe_utils.h"
#include "lib/containers/list.h"

namespace tarn {

constexpr int kLongestPxePath = 512;

struct pxe_label {
  list_head list;
  char num[12];  // its key in the menu
  char *name;
  char *menu;          // shown instead of the name
  char *kernel_label;  // the kernel as written, with the configuration of a FIT image
  char *kernel;
  char *config;  // "#" and the configuration
  char *append, *initrd, *fdt, *fdtdir, *fdtoverlays;
  int ipappend;
  bool attempted;
  bool localboot;
  int localboot_val;
  bool kaslrseed;
};

struct pxe_menu {
  char *title, *default_label;
  char *bmp;    // background picture
  int timeout;  // tenths of a second
  int prompt;
  list_head labels;
};
inline auto labels_of(const pxe_menu &menu) { return list_range<&pxe_label::list>(&menu.labels); }

// Owns a menu and everything in it.
class PxeMenu {
 public:
  PxeMenu() { INIT_LIST_HEAD(&menu.labels); }
  PxeMenu(const PxeMenu &) = delete;
  ~PxeMenu();
  pxe_menu menu{};
};

// Returns 0 or a negative error.
[[nodiscard]] int parse_pxefile(pxe_context *ctx, ulong address, pxe_menu *menu);

void label_print(void *data);
[[nodiscard]] int label_boot(pxe_context *ctx, pxe_label *label);

// Fetch a file to an address, or to the one that a variable holds.
[[nodiscard]] int get_relfile(pxe_context *ctx, const char *file_path, ulong file_addr, ulong *filesizep);
[[nodiscard]] int get_relfile_envaddr(pxe_context *ctx, const char *file_path, const char *envaddr_name,
                                      ulong *filesizep);

// The same for a device tree or overlay. False if it is missing or truncated.
[[nodiscard]] bool load_tree_file(pxe_context *ctx, const char *path, const char *variable);

// Modify the device tree at "fdt_addr_r" before the boot.
void add_kaslr_seed();
void apply_overlays(pxe_context *ctx, const char *names);

}  // namespace tarn
