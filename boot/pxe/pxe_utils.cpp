// Running a boot menu: fetching its files, and letting the user or the time-out choose.
#include "boot/pxe/pxe_utils.h"

#include <cstring>

#include "boot/image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "pxe_menu.h"
#include "shell/menu.h"

namespace tarn {
namespace {

// The picture is loaded to where the chosen label's kernel goes anyway. So it overwrites neither the menu, which may be
// started again, nor files that a script has loaded.
void show_background(pxe_context *ctx, const char *picture) {
  constexpr char kPlace[] = "kernel_addr_r";
  if (get_relfile_envaddr(ctx, picture, kPlace, nullptr) < 0) {
    printf("Skipping background bmp %s for failure\n", picture);
    return;
  }
  udevice *display;
  if (!uclass_first_device_err(UCLASS_VIDEO, &display)) video_clear(display);
  (void)bmp_display(env_get_hex(kPlace, 0), BMP_ALIGN_CENTER, BMP_ALIGN_CENTER);  // the menu works without it
}

const pxe_label *find_label(const pxe_menu &menu, const char *name) {
  for (pxe_label &label : labels_of(menu))
    if (name && !strcmp(label.name, name)) return &label;
  return nullptr;
}

const pxe_label *choose_default(const pxe_menu &menu) {
  if (const char *name = env_get("pxe_label_override")) {
    if (const pxe_label *label = find_label(menu, name)) return label;
    printf("Missing override pxe label: %s\n", name);
  }
  return find_label(menu, menu.default_label);
}

// Null when the choice cannot be offered; then nothing is booted.
menu *create_menu(const pxe_menu &cfg) {
  menu *m = menu_create(cfg.title, (cfg.timeout + 9) / 10, cfg.prompt, nullptr, label_print, nullptr, nullptr);
  if (!m) return nullptr;
  int number = 0;
  for (pxe_label &label : labels_of(cfg)) {
    snprintf(label.num, sizeof label.num, "%d", ++number);
    if (menu_item_add(m, label.num, &label) != 1) {
      menu_destroy(m);
      return nullptr;
    }
  }
  if (const pxe_label *label = choose_default(cfg); label && menu_default_set(m, label->num) != 1) {
    menu_destroy(m);
    return nullptr;
  }
  return m;
}

void boot_unattempted_labels(pxe_context *ctx, const pxe_menu &cfg) {
  for (pxe_label &label : labels_of(cfg))
    if (!label.attempted) (void)label_boot(ctx, &label);  // whatever went wrong, the next one may start
}

void handle_pxe_menu(pxe_context *ctx, const pxe_menu &cfg) {
  if (cfg.bmp) show_background(ctx, cfg.bmp);
  menu *m = create_menu(cfg);
  if (!m) return;
  void *choice;
  int result = menu_get_choice(m, &choice);
  menu_destroy(m);
  if (result == 1 && !label_boot(ctx, static_cast<pxe_label *>(choice))) return;
  if (result == 1 || result == -ENOENT) boot_unattempted_labels(ctx, cfg);
}

// Records a loaded file. Fails if it has overwritten another one.
int note_loaded(LoadedFiles &loaded, const char *variable, ulong start, ulong end) {
  for (auto &file : loaded.files) {
    if (!file.variable || !strcmp(file.variable, variable)) {
      file = {variable, start, end};
      return 1;
    }
    if (!overlap(start, end, file.start, file.end)) continue;
    printf("The file at %s was written over the one at %s\n", variable, file.variable);
    loaded.damaged = true;
    return -ENOSPC;
  }
  return -ENOSPC;
}

}  // namespace

int pxe_setup_ctx(pxe_context *ctx, const cmd_tbl *cmdtp, pxe_getfile_func *getfile, void *userdata,
                  bool allow_abs_path, const char *bootfile, bool use_ipv6) {
  const char *slash = bootfile ? strrchr(bootfile, '/') : nullptr;
  if (bootfile && strlen(bootfile) >= kLongestPxePath) return -ENOSPC;
  *ctx = {.cmdtp = cmdtp,
          .getfile = getfile,
          .userdata = userdata,
          .allow_abs_path = allow_abs_path,
          .bootdir = strndup(bootfile ? bootfile : "", slash ? size_t(slash + 1 - bootfile) : 0),
          .use_ipv6 = use_ipv6};
  return ctx->bootdir ? 0 : -ENOMEM;
}

void pxe_destroy_ctx(pxe_context *ctx) {
  free(ctx->bootdir);
  ctx->bootdir = nullptr;
}

int get_relfile(pxe_context *ctx, const char *file_path, ulong file_addr, ulong *filesizep) {
  if (had_ctrlc()) return -EINTR;  // Ctrl-C during one file cancels the others, too
  const char *folder = file_path[0] == '/' && ctx->allow_abs_path ? "" : ctx->bootdir;
  char path[kLongestPxePath + 1];
  if (snprintf(path, sizeof path, "%s%s", folder, file_path) >= int(sizeof path)) {
    printf("Base path too long (%s%s)\n", folder, file_path);
    return -ENAMETOOLONG;
  }
  printf("Retrieving file: %s\n", path);
  char address[20];
  snprintf(address, sizeof address, "%lx", file_addr);
  ulong size;
  if (int result = ctx->getfile(ctx, path, address, &size); result < 0) return result;
  // An empty file leaves old data at the address, perhaps the previous label's kernel.
  if (!size) return -ENODATA;
  if (filesizep) *filesizep = size;
  return 1;
}

int get_relfile_envaddr(pxe_context *ctx, const char *file_path, const char *envaddr_name, ulong *filesizep) {
  const char *text = from_env(envaddr_name);
  if (!text) return -ENOENT;
  ulong address, size;
  if (strict_strtoul(text, 16, &address)) return -EINVAL;
  if (int result = get_relfile(ctx, file_path, address, &size); result < 0) return result;
  if (filesizep) *filesizep = size;
  return note_loaded(ctx->loaded, envaddr_name, address, address + size);
}

int get_pxe_file(pxe_context *ctx, const char *file_path, ulong file_addr) {
  ulong size = 0;
  int result = get_relfile(ctx, file_path, file_addr, &size);
  if (result < 0 && result != -ENODATA) return result;  // a menu may be empty
  if (!writable_memory_at(file_addr + size)) return -ENOSPC;
  reinterpret_cast<char *>(file_addr)[size] = 0;
  return 1;
}

int pxe_process(pxe_context *ctx, ulong pxefile_addr_r, bool prompt) {
  PxeMenu parsed;
  if (parse_pxefile(ctx, pxefile_addr_r, &parsed.menu) < 0) {
    printf("Error parsing config file\n");
    return 1;
  }
  if (list_empty(&parsed.menu.labels)) printf("The menu has no label\n");  // a power cut can empty its file
  if (prompt) parsed.menu.prompt = 1;
  handle_pxe_menu(ctx, parsed.menu);
  return 0;
}

}  // namespace tarn
