// Boots from "extlinux/extlinux.conf" on a partition.
#include <cstring>

#include "boot/pxe/extlinux.h"
#include "boot/standard/bootmeth.h"
#include "boot/standard/bootstd.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr uint kLargestConfiguration = 64 * KiB;

int extlinux_check(udevice *, bootflow_iter *iter) { return bootflow_iter_check_blk(iter); }

int extlinux_read_bootflow(udevice *, bootflow *bflow) {
  udevice *std;
  if (int error = uclass_first_device_err(UCLASS_BOOTSTD, &std)) return error;
  if (!bflow->part) return -ENOENT;
  auto volume = bootmeth_open_volume(bflow);
  if (!volume) return volume.error();
  int error = -ENOENT;
  for (const char *const *prefix = bootstd_get_prefixes(std); error && *prefix; prefix++)
    error = bootmeth_try_file(bflow, *volume, *prefix, EXTLINUX_FNAME);
  if (error) return error;
  return bootmeth_alloc_file(bflow, *volume, kLargestConfiguration, 1);
}

int read_named_file(pxe_context *ctx, const char *file_path, char *file_addr, ulong *sizep) {
  auto *bflow = static_cast<bootflow *>(ctx->userdata);
  *sizep = kLargestBootFile;
  return bootmeth_read_file(bflow->method, bflow, file_path, hextoul(file_addr, nullptr), sizep);
}

int extlinux_boot(udevice *, bootflow *bflow) { return extlinux_process(bflow, bflow->fname, true); }

int bind(udevice *dev) {
  uclass_plat<bootmeth_uc_plat>(dev)->desc = "extlinux";
  return 0;
}

constexpr bootmeth_ops kOps = {
    .order = 1,
    .check = extlinux_check,
    .read_bootflow = extlinux_read_bootflow,
    .read_file = bootmeth_common_read_file,
    .boot = extlinux_boot,
};

constexpr udevice_id kIds[] = {{"q-tarn,extlinux"}, {}};

}  // namespace

int extlinux_process(bootflow *bflow, const char *bootfile, bool allow_abs_path) {
  cmd_tbl command{};
  pxe_context ctx;
  if (pxe_setup_ctx(&ctx, &command, read_named_file, bflow, allow_abs_path, bootfile, false)) return -EINVAL;
  ScopeExit destroy{[&] { pxe_destroy_ctx(&ctx); }};
  // Included files are loaded to the memory after the text, so the text is copied to its usual address, where there is
  // room for them.
  ulong address = env_get_hex("pxefile_addr_r", 0);
  if (ulong(bflow->size) < free_ram_at(address)) {
    memcpy(reinterpret_cast<void *>(address), bflow->buf, size_t(bflow->size) + 1);
  } else {
    address = ulong(bflow->buf);
  }
  return pxe_process(&ctx, address, false) ? -EINVAL : 0;
}

DRIVER(bootmeth_extlinux) = {
    .name = "bootmeth_extlinux",
    .id = UCLASS_BOOTMETH,
    .of_match = kIds,
    .bind = bind,
    .ops = &kOps,
};

}  // namespace tarn
