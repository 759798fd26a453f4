// Boot methods: ways to find and start a system.
#pragma once

#include "boot/standard/bootflow.h"
#include "fs/fs.h"

namespace tarn {

constexpr ulong kLargestBootFile = 1 * GiB;
constexpr int BOOTMETHF_GLOBAL = 0x1;  // needs no boot device

// Data that the class keeps for each method, set by the driver when the method is bound.
struct bootmeth_uc_plat {
  const char *desc;
  int flags;
};

struct bootmeth_ops {
  int order;  // among the methods: the lowest is tried first
  int (*get_state_desc)(udevice *dev, char *buf, int maxsize);
  int (*check)(udevice *dev, bootflow_iter *iter);
  int (*read_bootflow)(udevice *dev, bootflow *bflow);
  int (*read_file)(udevice *dev, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep);
  int (*boot)(udevice *dev, bootflow *bflow);
};

[[nodiscard]] int bootmeth_check(udevice *dev, bootflow_iter *iter);
[[nodiscard]] int bootmeth_read_bootflow(udevice *dev, bootflow *bflow);
[[nodiscard]] int bootmeth_read_file(udevice *dev, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep);
[[nodiscard]] int bootmeth_boot(udevice *dev, bootflow *bflow);
[[nodiscard]] int bootmeth_get_bootflow(udevice *dev, bootflow *bflow);
[[nodiscard]] int bootmeth_setup_iter_order(bootflow_iter *iter);

// For methods that read files from a partition.
[[nodiscard]] std::expected<fs::Volume, int> bootmeth_open_volume(const bootflow *bflow);
[[nodiscard]] int bootmeth_try_file(bootflow *bflow, fs::Volume &volume, const char *prefix, const char *fname);
[[nodiscard]] int bootmeth_alloc_file(bootflow *bflow, fs::Volume &volume, uint size_limit, uint align);
// `sizep` passes in the available space and returns the size of the file. The running loader is not overwritten.
[[nodiscard]] int read_boot_file(fs::Volume &volume, const char *file_path, ulong addr, ulong *sizep);
[[nodiscard]] int bootmeth_common_read_file(udevice *dev, bootflow *bflow, const char *file_path, ulong addr,
                                            ulong *sizep);

}  // namespace tarn
