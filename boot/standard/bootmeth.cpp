// The class of boot methods, their order in a scan, and how those that use files read them.
#include "boot/standard/bootmeth.h"

#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr size_t kLongestPath = 200;

const bootmeth_ops *ops_of(const udevice *dev) { return driver_ops<bootmeth_ops>(dev); }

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

int bootmeth_setup_iter_order(bootflow_iter *iter) {
  int count = uclass_id_count(UCLASS_BOOTMETH);
  if (!count) return -ENOENT;
  iter->method_order = static_cast<udevice **>(calloc(size_t(count), sizeof(udevice *)));
  if (!iter->method_order) return -ENOMEM;
  collect(iter, count, false);
  iter->first_glob_method = iter->num_methods;
  collect(iter, count, true);
  if (!iter->num_methods) return -ENOENT;
  if (iter->first_glob_method != iter->num_methods) {
    iter->cur_method = iter->first_glob_method;
    iter->doing_global = true;
  }
  return 0;
}

std::expected<fs::Volume, int> bootmeth_open_volume(const bootflow *bflow) {
  if (!bflow->interface) return std::unexpected{-ENOENT};
  blk_desc *disk = blk_get_devnum_by_uclass_id(bflow->interface, bflow->disk);
  if (!disk) return std::unexpected{-ENODEV};
  return fs::open(disk, bflow->part);
}

int bootmeth_try_file(bootflow *bflow, fs::Volume &volume, const char *prefix, const char *fname) {
  char path[kLongestPath];
  if (snprintf(path, sizeof path, "%s%s", prefix ? prefix : "", fname) >= int(sizeof path)) return -ENAMETOOLONG;
  free(bflow->fname);
  bflow->fname = strdup(path);
  if (!bflow->fname) return -ENOMEM;
  auto size = volume.size(path);
  if (!size) return size.error();
  // No boot file is larger, and `bflow->size` can't hold every size that a file system can.
  if (*size > kLargestBootFile) return -E2BIG;
  bflow->size = int(*size);
  bflow->state = BOOTFLOWST_FILE;
  return 0;
}

int bootmeth_alloc_file(bootflow *bflow, fs::Volume &volume, uint size_limit, uint align) {
  auto size = size_t(bflow->size);
  if (size > size_limit) return -E2BIG;
  HeapPtr<char> buffer{static_cast<char *>(memalign(align, size + 1))};
  if (!buffer) return -ENOMEM;
  if (size) {
    auto done = volume.read(bflow->fname, bytes_at(buffer.get(), size));
    if (!done) return done.error();
    if (*done != size) return -EIO;
  }
  buffer[size] = 0;
  free(bflow->buf);
  bflow->buf = buffer.release();
  bflow->state = BOOTFLOWST_READY;
  return 0;
}

int read_boot_file(fs::Volume &volume, const char *file_path, ulong addr, ulong *sizep) {
  auto size = volume.size(file_path);
  if (!size) return size.error();
  if (!*size) return -ENODATA;
  if (*size > *sizep) return -ENOSPC;
  if (!check_target(addr, *size)) return -ENOSPC;
  auto done = volume.read(file_path, bytes_at(reinterpret_cast<void *>(addr), *size));
  if (!done) return done.error();
  *sizep = *done;
  return 0;
}

int bootmeth_common_read_file(udevice *, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep) {
  auto volume = bootmeth_open_volume(bflow);
  return volume ? read_boot_file(*volume, file_path, addr, sizep) : volume.error();
}

UCLASS_DRIVER(bootmeth) = {
    .name = "bootmeth",
    .id = UCLASS_BOOTMETH,
    .per_device_plat_auto = sizeof(bootmeth_uc_plat),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
