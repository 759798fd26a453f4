#include "boot/fit/update.h"

#include <cstring>

#include <libfdt.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/image_layout.h"
#include "boot/fit/fit.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env.h"
#include "fit_private.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "net/net.h"
#include "storage/dfu/dfu.h"
#include "storage/place.h"

namespace tarn {
namespace {

// Fetches the file without retries, since an update server either answers or is not there. The user's settings for
// other transfers are restored.
bool download(const char *file, ulong address) {
  HeapPtr<char> old_name{strdup(net_boot_file_name)};
  ScopeExit restore{[&, old_address = image_load_addr] {
    image_load_addr = old_address;
    if (old_name) strlcpy(net_boot_file_name, old_name.get(), sizeof net_boot_file_name);
  }};
  image_load_addr = address;
  copy_filename(net_boot_file_name, file, sizeof net_boot_file_name);
  int size = net_loop({.protocol = TFTPGET, .no_retries = true});
  if (size > 0) flush_dcache_range(align_down(address, kCacheLine), align_up(address + size, kCacheLine));
  return size > 0;
}

struct Target {
  bool flash;  // else a firmware-download entity
  const char *interface, *devstring;
};

struct Piece {
  const char *name;
  const void *data;
  size_t size;
  ulong load;
};

// Writes one sub-image. Returns 0 on success, 1 after a failure that doesn't end the update, or a negative error that
// does.
int process(const void *fit, int node, const Target &target) {
  Piece piece{.name = fdt_get_name(fit, node, nullptr)};
  printf("Processing update '%s' :", piece.name);
  if (!fit_image_verify(fit, node)) {
    printf("Error: invalid update hash, aborting\n");
    return 1;
  }
  printf("\n");
  if (fit_image_get_data_and_size(fit, node, &piece.data, &piece.size) || fit_image_get_load(fit, node, &piece.load)) {
    printf("Error: can't get update parameters, aborting\n");
    return 1;
  }
  if (target.flash) {
    if (piece.size && !storage::MappedFlash{piece.load}.write_all(bytes_at(piece.data, piece.size))) return 0;
    printf("Error: can't flash update, aborting\n");
    return 1;
  }
  if (!fit_image_check_type(fit, node, IH_TYPE_FIRMWARE)) return 0;
  return dfu_write_by_name(piece.name, piece.data, uint(piece.size), target.interface, target.devstring);
}

// Checks all places before the first one is written: a new kernel may not start with the old system.
int check_places(const void *fit, const Target &target) {
  int node, images = fdt_path_offset(fit, "/images");
  fdt_for_each_subnode(node, fit, images) {
    const void *data;
    size_t size;
    if (!fit_image_check_type(fit, node, IH_TYPE_FIRMWARE) || fit_image_get_data_and_size(fit, node, &data, &size))
      continue;
    const char *name = fdt_get_name(fit, node, nullptr);
    int result = dfu_check_by_name(name, uint(size), target.interface, target.devstring);
    if (result == kDfuChangesPlaces) break;
    if (!result) continue;
    printf("No place for update '%s', aborting auto-update\n", name);
    return result;
  }
  return 0;
}

int process_all(const void *fit, const Target &target) {
  if (!target.flash)
    if (int error = check_places(fit, target)) return error;
  int result = 0, images = fdt_path_offset(fit, "/images"), node;
  fdt_for_each_subnode(node, fit, images) {
    int error = process(fit, node, target);
    if (error < 0) return error;
    if (error) result = 1;
  }
  return result;
}

bool is_package(const void *fit) {
  if (genimg_get_format(fit) != IMAGE_FORMAT_FIT || fit_check_format(fit, ~0ul)) {
    printf("Bad FIT format of the update file, aborting auto-update\n");
    return false;
  }
  // A package has no configuration that could be signed.
  if (fit_image_may_stand_alone()) return true;
  printf("This board requires signed configurations, which update files don't have, aborting auto-update\n");
  return false;
}

// An update without firmware must fail: after a successful capsule, the board starts from the other bank.
bool brings_firmware(const void *fit) {
  int node, images = fdt_path_offset(fit, "/images");
  fdt_for_each_subnode(node, fit, images) {
    if (fit_image_check_type(fit, node, IH_TYPE_FIRMWARE)) return true;
  }
  printf("No image of the update file has the type \"firmware\", aborting auto-update\n");
  return false;
}

// Returns the address of the package, or 0 after printing a message.
ulong fetch_package() {
  printf("Auto-update from TFTP: ");
  const char *variable = env_get("updatefile");
  if (!variable) {
    printf("failed, env. variable '%s' not found\n", "updatefile");
    return 0;
  }
  printf("trying update file '%s'\n", variable);
  ulong address = env_get_hex("loadaddr", kTextBase);
  if (download(variable, address)) return address;
  printf("Can't load update file, aborting auto-update\n");
  return 0;
}

}  // namespace

int update_tftp(ulong addr, const char *interface, const char *devstring) {
  if (!interface != !devstring) {
    log_err(LOGC_NONE, "Interface: %s and devstring: %s not supported!\n", interface ? interface : "",
            devstring ? devstring : "");
    return -EINVAL;
  }
  if (!addr && !(addr = fetch_package())) return 1;
  const void *fit = reinterpret_cast<const void *>(addr);
  if (!is_package(fit) || (interface && !brings_firmware(fit))) return 1;
  return process_all(fit, {!interface, interface, devstring});
}

int fit_update(const void *fit) {
  return fit && is_package(fit) && brings_firmware(fit) ? process_all(fit, {false, nullptr, nullptr}) : -EINVAL;
}

}  // namespace tarn
