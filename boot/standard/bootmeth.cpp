// The class of boot methods, their order in a scan, and how those that use files read them.
#include "boot/standard/bootmeth.h"

#include <cstring>

#include "arch/init.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kLongestPath = 200;

const bootmeth_ops *ops_of(const udevice *dev) { return driver_ops<bootmeth_ops>(dev); }

blk_desc *desc_of(const bootflow *bflow) { return bflow->blk ? uclass_plat<blk_desc>(bflow->blk) : nullptr; }

// Adds the methods of one kind. Numbers may be missing, as devices can be unbound.
void collect(bootflow_iter *iter, int room, bool global) {
  for (int number = 0; number < 2 * room + 20 && iter->num_methods < room; number++) {
    udevice *dev;
    if (uclass_get_device_by_seq(UCLASS_BOOTMETH, number, &dev)) continue;
    bool is_global = uclass_plat<bootmeth_uc_plat>(dev)->flags & BOOTMETHF_GLOBAL;
    if (is_global == global) iter->method_order[iter->num_methods++] = dev;
  }
}

}  // namespace

int bootmeth_check(udevice *dev, bootflow_iter *iter) { return ops_of(dev)->check ? ops_of(dev)->check(dev, iter) : 0; }

int bootmeth_read_bootflow(udevice *dev, bootflow *bflow) {
  return ops_of(dev)->read_bootflow ? ops_of(dev)->read_bootflow(dev, bflow) : -ENOSYS;
}

int bootmeth_read_file(udevice *dev, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep) {
  return ops_of(dev)->read_file ? ops_of(dev)->read_file(dev, bflow, file_path, addr, sizep) : -ENOSYS;
}

int bootmeth_boot(udevice *dev, bootflow *bflow) { return ops_of(dev)->boot ? ops_of(dev)->boot(dev, bflow) : -ENOSYS; }

int bootmeth_get_bootflow(udevice *dev, bootflow *bflow) {
  bootflow_init(bflow, nullptr, dev);
  return bootmeth_read_bootflow(dev, bflow);
}

int bootmeth_setup_iter_order(bootflow_iter *iter, bool include_global) {
  int count = uclass_id_count(UCLASS_BOOTMETH);
  if (!count) return -ENOENT;
  iter->method_order = static_cast<udevice **>(calloc(size_t(count), sizeof(udevice *)));
  if (!iter->method_order) return -ENOMEM;
  collect(iter, count, false);
  if (include_global) {
    iter->first_glob_method = iter->num_methods;
    collect(iter, count, true);
  }
  if (!iter->num_methods) return -ENOENT;
  if (include_global && iter->first_glob_method != iter->num_methods) {
    iter->cur_method = iter->first_glob_method;
    iter->doing_global = true;
  }
  return 0;
}

int bootmeth_setup_fs(const bootflow *bflow, blk_desc *desc) {
  return desc ? fs_set_blk_dev_with_part(desc, bflow->part) : 0;
}

int bootmeth_try_file(bootflow *bflow, blk_desc *desc, const char *prefix, const char *fname) {
  char path[kLongestPath];
  if (snprintf(path, sizeof path, "%s%s", prefix ? prefix : "", fname) >= int(sizeof path)) return -ENAMETOOLONG;
  free(bflow->fname);
  bflow->fname = strdup(path);
  if (!bflow->fname) return -ENOMEM;
  loff_t size;
  if (int error = bootmeth_setup_fs(bflow, desc)) return error;
  if (int error = fs_size(path, &size)) return error;
  // Nothing that boots is larger, and the size has less room here than in a file system.
  if (ulong(size) > kLargestBootFile) return -E2BIG;
  bflow->size = int(size);
  bflow->state = BOOTFLOWST_FILE;
  return 0;
}

int bootmeth_alloc_file(bootflow *bflow, uint size_limit, uint align) {
  if (uint(bflow->size) > size_limit) return -E2BIG;
  if (int error = bootmeth_setup_fs(bflow, desc_of(bflow))) return error;
  void *buffer;
  if (int error = fs_read_alloc(bflow->fname, ulong(bflow->size), align, &buffer)) return error;
  free(bflow->buf);
  bflow->buf = static_cast<char *>(buffer);
  bflow->state = BOOTFLOWST_READY;
  return 0;
}

int read_selected_file(const char *file_path, ulong addr, ulong *sizep) {
  ScopeExit close{[] { fs_close(); }};
  const fstype_info &fs = fs_selected();
  loff_t size;
  if (int error = fs.size(file_path, &size)) return error;
  if (!size) return -ENODATA;
  if (ulong(size) > *sizep) return -ENOSPC;
  if (!ram_is_free(addr, ulong(size))) {
    log_err(LOGC_BOOT, "** Reading file would overwrite reserved memory **\n");
    return -ENOSPC;
  }
  if (int error = fs.read(file_path, reinterpret_cast<void *>(addr), 0, 0, &size)) return error;
  *sizep = ulong(size);
  return 0;
}

int bootmeth_common_read_file(udevice *, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep) {
  if (int error = bootmeth_setup_fs(bflow, desc_of(bflow))) return error;
  return read_selected_file(file_path, addr, sizep);
}

UCLASS_DRIVER(bootmeth) = {
    .name = "bootmeth",
    .id = UCLASS_BOOTMETH,
    .per_device_plat_auto = sizeof(bootmeth_uc_plat),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
