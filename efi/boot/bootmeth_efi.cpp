// The boot method for UEFI applications: the default one for this processor on a medium, or the one that DHCP offers.
#include <cstring>

#include "arch/global_data.h"
#include "boot/image.h"
#include "boot/standard/bootmeth.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "net/fetch.h"
#include "shell/cli.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr char kApplication[] = "efi/boot/bootaa64.efi";
constexpr int kPxeArchitecture = 0xb;  // 64-bit Arm UEFI
constexpr ulong kLargestTree = 4 * MiB;
constexpr size_t kLongestPath = 200;

bool is_network(const udevice *bootdev) { return device_get_uclass_id(dev_get_parent(bootdev)) == UCLASS_ETH; }

char *tree_name(const char *prefix, const char *file) {
  char path[kLongestPath];
  snprintf(path, sizeof path, "%s/%s", prefix, file);
  return strdup(path);
}

int distro_efi_check(udevice *, bootflow_iter *iter) {
  if (bootflow_iter_check_blk(iter) && bootflow_iter_check_net(iter)) return -EPROTONOSUPPORT;
  return iter->method_flags & BOOTFLOW_METHF_PXE_ONLY ? -EPROTONOSUPPORT : 0;
}

// Chooses an address for a device tree: $fdt_addr_r or, if the program extends to there or that isn't free RAM, one
// directly after or before the program. Returns 0 after printing an error if none of these is usable.
ulong place_for_tree(ulong program, int program_size) {
  constexpr ulong kAlignment = 64 * KiB;
  const ulong usual = env_get_hex("fdt_addr_r", 0), end = program + ulong(program_size);
  for (ulong place : {usual, align_up(end, kAlignment), align_down(program - kLargestTree, kAlignment)})
    if (!overlap(program, end, place, place + kLargestTree) && kLargestTree <= free_ram_at(place)) return place;
  log_err(LOGC_BOOT, "** No free memory for a device tree at fdt_addr_r or next to the program **\n");
  return 0;
}

// Not finding a tree is no error: the system then gets the loader's own one.
int find_tree(fs::Volume &volume, bootflow *bflow) {
  const char *file = env_get("fdtfile");
  const ulong address = file ? place_for_tree(env_get_hex("kernel_addr_r", 0), bflow->size) : 0;
  if (!address) return 0;
  for (const char *prefix : {"/dtb", "", "/dtb/current"}) {
    free(bflow->fdt_fname);
    bflow->fdt_fname = tree_name(prefix, file);
    if (!bflow->fdt_fname) return -ENOMEM;
    ulong size = kLargestTree;
    int error = read_boot_file(volume, bflow->fdt_fname, address, &size);
    if (error) continue;
    bflow->fdt_size = int(size);
    bflow->fdt_addr = address;
    return 0;
  }
  return 0;
}

int distro_efi_try_bootflow_files(bootflow *bflow) {
  if (!bflow->part) return -ENOENT;
  auto volume = bootmeth_open_volume(bflow);
  if (!volume) return volume.error();
  if (int error = bootmeth_try_file(bflow, *volume, nullptr, kApplication)) return error;
  bflow->state = BOOTFLOWST_READY;  // the program itself is only read when it is booted
  return find_tree(*volume, bflow);
}

int fetch_tree(bootflow *bflow, ulong program) {
  const char *file = env_get("fdtfile");
  const ulong address = file ? place_for_tree(program, bflow->size) : 0;
  if (!address) return 0;
  bflow->fdt_fname = tree_name("/dtb", file);
  if (!bflow->fdt_fname) return -ENOMEM;
  auto size = net_fetch({.address = address, .file = bflow->fdt_fname});
  if (!size || !*size) return 0;
  bflow->fdt_size = int(*size);
  bflow->fdt_addr = address;
  return 0;
}

// Changes an environment variable until the end of the scope.
class BorrowedVariable {
 public:
  BorrowedVariable(const char *name, const char *value) : name_{name} {
    const char *before = env_get(name);
    before_.reset(before ? strdup(before) : nullptr);
    error_ = before && !before_ ? -ENOMEM : env_set(name, value);
  }
  BorrowedVariable(const BorrowedVariable &) = delete;
  ~BorrowedVariable() {
    if (error_ != -ENOMEM) env_set(name_, before_.get());
  }
  int error() const { return error_; }

 private:
  const char *name_;
  HeapPtr<char> before_;
  int error_;
};

int distro_efi_read_bootflow_net(bootflow *bflow) {
  char vendor_class[40], architecture[20];
  snprintf(vendor_class, sizeof vendor_class, "PXEClient:Arch:%05x:UNDI:003000", kPxeArchitecture);
  snprintf(architecture, sizeof architecture, "%x", kPxeArchitecture);
  // These tell the DHCP server that the client wants a UEFI program, which is only true for this request.
  BorrowedVariable vci{"bootp_vci", vendor_class}, arch{"bootp_arch", architecture};
  if (int error = vci.error() ? vci.error() : arch.error()) return error;
  ulong address = env_get_hex("kernel_addr_r", image_load_addr);
  env_set("bootfile", nullptr);
  auto size = net_fetch({.network = {DHCP, true}, .address = address});
  if (!size) return -ENOENT;
  if (!*size) return -EINVAL;
  bflow->size = int(*size);
  bflow->state = BOOTFLOWST_READY;
  return fetch_tree(bflow, address);
}

int distro_efi_read_bootflow(udevice *dev, bootflow *bflow) {
  return is_network(bflow->dev) ? distro_efi_read_bootflow_net(bflow) : distro_efi_try_bootflow_files(bflow);
}

int load_application(udevice *dev, bootflow *bflow, ulong address) {
  ulong size = ulong(bflow->size);
  if (int error = bootmeth_common_read_file(dev, bflow, bflow->fname, address, &size)) return error;
  const udevice *medium = dev_get_parent(bflow->dev);
  bool usb = device_get_uclass_id(medium) == UCLASS_MASS_STORAGE;
  char place[24];
  snprintf(place, sizeof place, "%x:%x", bflow->disk, bflow->part);
  announce_file_loaded(
      {usb ? "usb" : dev_get_uclass_name(medium), place, bflow->fname, reinterpret_cast<void *>(address), size});
  return 0;
}

int distro_efi_boot(udevice *dev, bootflow *bflow) {
  const ulong kernel = env_get_hex("kernel_addr_r", 0);
  if (!is_network(bflow->dev))
    if (int error = load_application(dev, bflow, kernel)) return error;
  const ulong tree = bflow->fdt_addr ? bflow->fdt_addr : ulong(gd->fdt_blob);
  char command[60];
  snprintf(command, sizeof command, "bootefi %lx %lx", kernel, tree);
  return run_command(command, 0) ? -EINVAL : 0;
}

int bind(udevice *dev) {
  uclass_plat<bootmeth_uc_plat>(dev)->desc = "EFI";
  return 0;
}

constexpr bootmeth_ops kOps = {
    .order = 2,
    .check = distro_efi_check,
    .read_bootflow = distro_efi_read_bootflow,
    .read_file = bootmeth_common_read_file,
    .boot = distro_efi_boot,
};

constexpr udevice_id kIds[] = {{"q-tarn,distro-efi"}, {}};

}  // namespace

DRIVER(bootmeth_efi) = {
    .name = "bootmeth_efi",
    .id = UCLASS_BOOTMETH,
    .of_match = kIds,
    .bind = bind,
    .ops = &kOps,
};

}  // namespace tarn
