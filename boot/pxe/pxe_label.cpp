// Boots one label of a menu: loads the files that it names and starts them.
#include <algorithm>
#include <cstring>

#include "boot/image.h"
#include "boot/start_image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/usb/host/usb_host.h"
#include "env/env.h"
#include "lib/pe_headers.h"
#include "pxe_menu.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr size_t kCommandLine = 1024;
constexpr int kIpappendAddress = 1, kIpappendMac = 2;

bool same(const char *a, const char *b) { return a && b && !strcmp(a, b); }

int skip(const pxe_label *label, const char *reason) {
  printf("Skipping %s for failure retrieving %s\n", label->name, reason);
  return 1;
}

// Expands the variables in a text and stores it as the kernel's command line. False when it does not fit: half a
// command line could start a system with the wrong disk.
bool set_bootargs(const char *text) {
  auto expanded = HeapPtr<char>::zeroed(2 * kCommandLine);
  if (!expanded || cli_simple_process_macros(text, expanded.get(), 2 * kCommandLine)) {
    printf("bootarg overflow: the command line is too long after expanding its variables\n");
    return false;
  }
  env_set("bootargs", expanded.get());
  return true;
}

int label_localboot(const pxe_label *label) {
  if (label->localboot_val < 0) return 0;
  const char *commands = from_env("localcmd");
  if (!commands) return 0;
  if (label->append && !set_bootargs(label->append)) return 0;
  (void)run_command_list(commands, -1, 0);  // their result doesn't matter: a local boot always counts as started
  return 0;
}

const char *value_or_nothing(const char *name) {
  const char *value = env_get(name);
  return value ? value : "";
}

bool set_command_line(const pxe_label *label) {
  char address[kCommandLine] = "", mac[32] = "";
  int address_length = 0;
  if (label->ipappend & kIpappendAddress) {
    address_length = snprintf(address, sizeof address, " ip=%s:%s:%s:%s", value_or_nothing("ipaddr"),
                              value_or_nothing("serverip"), value_or_nothing("gatewayip"), value_or_nothing("netmask"));
  }
  if (label->ipappend & kIpappendMac) {
    constexpr char kName[] = " BOOTIF=";
    strcpy(mac, kName);
    if (format_mac_pxe(mac + strlen(kName), sizeof mac - strlen(kName)) < 0) mac[strlen(kName)] = 0;
  }
  if (!(label->ipappend & (kIpappendAddress | kIpappendMac)) && !label->append) return true;

  const char *append = label->append ? label->append : "";
  if (strlen(append) + size_t(address_length) + strlen(mac) + 1 > kCommandLine) {
    printf("bootarg overflow %zd+%zd+%zd+1 > %zd\n", strlen(append), size_t(address_length), strlen(mac), kCommandLine);
    return false;
  }
  char line[kCommandLine];
  snprintf(line, sizeof line, "%s%s%s", append, address, mac);
  if (!set_bootargs(line)) return false;
  printf("append: %s\n", value_or_nothing("bootargs"));
  return true;
}

// The device tree's file when only its folder is given. Null when memory ran out.
char *tree_in_folder(const char *folder) {
  size_t length = strlen(folder);
  const char *separator = !length ? "./" : folder[length - 1] == '/' ? "" : "/";
  const char *file = env_get("fdtfile"), *soc = value_or_nothing("soc"), *board = value_or_nothing("board");
  const char *dash = *soc && *board ? "-" : "";
  size_t room = length + 10 + (file ? strlen(file) : strlen(soc) + strlen(board));
  char *path = static_cast<char *>(malloc(room));
  if (!path) return nullptr;
  if (file) snprintf(path, room, "%s%s%s", folder, separator, file);
  else snprintf(path, room, "%s%s%s%s%s.dtb", folder, separator, soc, dash, board);
  return path;
}

// Chooses the device tree argument for the boot, null for none, and loads the tree if it is a separate file.
int load_tree(pxe_context *ctx, const pxe_label *label, char *kernel, char **tree) {
  char *address = const_cast<char *>(env_get("fdt_addr_r"));
  *tree = address;
  if (same(label->fdt, label->kernel_label)) {
    *tree = kernel;
    return 0;
  }
  if (!address) return 0;
  if (label->fdt) {
    if (!load_tree_file(ctx, label->fdt, "fdt_addr_r")) return skip(label, "FDT");
  } else if (label->fdtdir) {
    HeapPtr<char> path{tree_in_folder(label->fdtdir)};
    if (!path) {
      printf("malloc fail (FDT filename)\n");
      return 1;
    }
    if (!load_tree_file(ctx, path.get(), "fdt_addr_r")) {
      printf("Skipping fdtdir %s for failure retrieving dts\n", label->fdtdir);
      *tree = nullptr;
    }
  } else {
    *tree = nullptr;
    return 0;
  }
  if (label->kaslrseed) add_kaslr_seed();
  if (label->fdtoverlays) apply_overlays(ctx, label->fdtoverlays);
  return 0;
}

// A power cut during an update can leave only the first part of a kernel, which would start and then hang. Kernels that
// UEFI can start have its headers, which tell where the parts of the file are.
bool is_truncated(ByteView kernel) {
  const auto headers = read_pe_headers(kernel);
  return headers && std::ranges::any_of(pe_sections(kernel, *headers), [kernel](const PeSection &section) {
           return section.raw_size && !part_of(kernel, section.raw_position, section.raw_size);
         });
}

image_format format_at(const char *kernel) {
  return genimg_get_format(reinterpret_cast<void *>(genimg_get_kernel_addr(kernel)));
}

// Returns only if the boot failed.
void start_kernel(const char *kernel, const char *ramdisk, const char *tree) {
  if (!tree) tree = env_get("fdt_addr");
  if (!tree && format_at(kernel) != IMAGE_FORMAT_FIT) tree = env_get("fdtcontroladdr");

  // The configurations in "overlays" extend the FIT image's own device tree, so `tree` is dropped. Other kernels need
  // `tree`, so the variable is ignored for them.
  HeapPtr<char> with_overlays;
  const char *overlays = env_get("overlays");
  if (overlays && *overlays && format_at(kernel) != IMAGE_FORMAT_FIT) {
    printf("Ignoring overlays %s: only FIT images support them\n", overlays);
  } else if (overlays && *overlays) {
    size_t room = strlen(kernel) + strlen(overlays) + 2;
    with_overlays.reset(static_cast<char *>(malloc(room)));
    if (!with_overlays) {
      printf("malloc fail (FIT address)\n");
      return;
    }
    snprintf(with_overlays.get(), room, "%s#%s", kernel, overlays);
    kernel = with_overlays.get();
    tree = nullptr;
  }

  bool container = format_at(kernel) != IMAGE_FORMAT_INVALID;
  const bool had_usb = usb_started;
  (container ? start_image : start_arm64_kernel)({kernel, ramdisk, tree});
  // Starting a system stops USB first, but the next label's files may be on a USB disk.
  if (had_usb && !usb_started) (void)usb_init();
}

}  // namespace

void label_print(void *data) {
  auto *label = static_cast<const pxe_label *>(data);
  printf("%s:\t%s\n", label->num, label->menu ? label->menu : label->name);
}

int label_boot(pxe_context *ctx, pxe_label *label) {
  label_print(label);
  label->attempted = true;
  if (label->localboot) return label_localboot(label);
  if (!label->kernel) {
    printf("No kernel given, skipping %s\n", label->name);
    return 1;
  }

  ctx->loaded = {};
  ulong kernel_size;
  if (get_relfile_envaddr(ctx, label->kernel, "kernel_addr_r", &kernel_size) < 0) return skip(label, "kernel");
  if (is_truncated(bytes_at(reinterpret_cast<void *>(env_get_hex("kernel_addr_r", 0)), kernel_size))) {
    printf("%s is truncated\n", label->kernel);
    return skip(label, "kernel");
  }
  const char *address = env_get("kernel_addr_r"), *config = label->config ? label->config : "";
  size_t room = strlen(address) + strlen(config) + 1;
  HeapPtr<char> kernel{static_cast<char *>(malloc(room))};
  if (!kernel) {
    printf("malloc fail (FIT address)\n");
    return 1;
  }
  snprintf(kernel.get(), room, "%s%s", address, config);

  char ramdisk_text[28], *ramdisk = nullptr;
  if (same(label->initrd, label->kernel_label)) {
    ramdisk = kernel.get();
  } else if (label->initrd) {
    ulong size;
    if (get_relfile_envaddr(ctx, label->initrd, "ramdisk_addr_r", &size) < 0) return skip(label, "initrd");
    note_loaded_file(env_get_hex("ramdisk_addr_r", 0), size);
    ramdisk = ramdisk_text;
    int length = snprintf(ramdisk_text, sizeof ramdisk_text, "%s:%lx", env_get("ramdisk_addr_r"), size);
    if (length >= int(sizeof ramdisk_text)) return 1;
  }

  // This label has failed when the function returns. The next system must not get its command line: some UEFI programs
  // prefer it to their own one.
  HeapPtr<char> before{strdup(value_or_nothing("bootargs"))};
  ScopeExit restore{[&] { env_set("bootargs", before.get()); }};
  if (!set_command_line(label)) return 1;
  char *tree;
  if (load_tree(ctx, label, kernel.get(), &tree)) return 1;
  if (label->fdtoverlays && (!tree || tree == kernel.get()))
    printf("Ignoring fdtoverlays %s: label %s loads no fdt to apply them to\n", label->fdtoverlays, label->name);
  if (ctx->loaded.damaged) return 1;  // an optional tree or overlay has overwritten another file
  // A copy, because the text may belong to a variable that the boot changes.
  HeapPtr<char> tree_text{tree ? strdup(tree) : nullptr};
  start_kernel(kernel.get(), ramdisk, tree_text.get());
  return 1;
}

}  // namespace tarn
