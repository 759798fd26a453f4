// Boots from the configuration that a network server keeps for the board.
#include <cstring>

#include "boot/pxe/extlinux.h"
#include "boot/standard/bootmeth.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/fetch.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr size_t kLongestPath = 200;

int extlinux_pxe_check(udevice *, bootflow_iter *iter) {
  if (int error = bootflow_iter_check_net(iter)) return error;
  return iter->method_flags & BOOTFLOW_METHF_DHCP_ONLY ? -EPROTONOSUPPORT : 0;
}

int extlinux_pxe_read_bootflow(udevice *, bootflow *bflow) {
  const char *address_text = env_get("pxefile_addr_r");
  if (!address_text) return -EPERM;
  ulong address = hextoul(address_text, nullptr), size;
  char *bootfile;
  if (int error = pxe_get(address, &bootfile, &size, false)) return error;
  bflow->size = int(size);

  if (const char *slash = bootfile ? strrchr(bootfile, '/') : nullptr) {
    bflow->subdir = strndup(bootfile, size_t(slash + 1 - bootfile));
    if (!bflow->subdir) return -ENOMEM;
  }
  char path[kLongestPath];
  snprintf(path, sizeof path, "%s%s", bflow->subdir ? bflow->subdir : "", EXTLINUX_FNAME);
  bflow->fname = strdup(path);
  bflow->buf = static_cast<char *>(malloc(size + 1));
  if (!bflow->fname || !bflow->buf) return -ENOMEM;
  memcpy(bflow->buf, reinterpret_cast<const void *>(address), size + 1);
  bflow->state = BOOTFLOWST_READY;
  return 0;
}

int extlinux_pxe_read_file(udevice *, bootflow *, const char *file_path, ulong addr, ulong *sizep) {
  auto size = net_fetch({.address = addr, .file = file_path});
  if (!size) return -ENOENT;
  if (*size > *sizep) return -ENOSPC;
  *sizep = *size;
  return 0;
}

int extlinux_pxe_boot(udevice *, bootflow *bflow) { return extlinux_process(bflow, bflow->subdir, false); }

int bind(udevice *dev) {
  uclass_plat<bootmeth_uc_plat>(dev)->desc = "PXE";
  return 0;
}

constexpr bootmeth_ops kOps = {
    .order = 3,
    .check = extlinux_pxe_check,
    .read_bootflow = extlinux_pxe_read_bootflow,
    .read_file = extlinux_pxe_read_file,
    .boot = extlinux_pxe_boot,
};

constexpr udevice_id kIds[] = {{"q-tarn,extlinux-pxe"}, {}};

}  // namespace

DRIVER(bootmeth_pxe) = {
    .name = "bootmeth_pxe",
    .id = UCLASS_BOOTMETH,
    .of_match = kIds,
    .bind = bind,
    .ops = &kOps,
};

}  // namespace tarn
