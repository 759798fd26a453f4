// Auxiliary processors, selected by their number: loading, starting and stopping their firmware.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

enum rproc_mem_type : int { RPROC_INTERNAL_MEMORY_MAPPED = 0 };

// The class's data of a processor; also the platform data of a processor without a device-tree node.
struct dm_rproc_uclass_pdata {
  const char *name;
  rproc_mem_type mem_type;
  void *driver_plat_data;
};

struct dm_rproc_ops {
  int (*init)(udevice *dev);
  int (*load)(udevice *dev, ulong addr, ulong size);
  int (*start)(udevice *dev);
  int (*stop)(udevice *dev);
  int (*reset)(udevice *dev);
  int (*is_running)(udevice *dev);  // 0 running, 1 not running
  int (*ping)(udevice *dev);        // 0 answered, 1 no answer
  void *(*device_to_virt)(udevice *dev, ulong da, ulong size);
};

bool rproc_is_initialized();
[[nodiscard]] int rproc_init();
[[nodiscard]] int rproc_dev_init(int id);
[[nodiscard]] int rproc_load(int id, ulong addr, ulong size);
[[nodiscard]] int rproc_start(int id);
[[nodiscard]] int rproc_stop(int id);
[[nodiscard]] int rproc_reset(int id);
[[nodiscard]] int rproc_ping(int id);
int rproc_is_running(int id);

// Firmware as a 32-bit ELF file in memory. It contains the auxiliary processor's addresses, which `device_to_virt`
// translates.
[[nodiscard]] int rproc_elf32_sanity_check(ulong addr, ulong size);
[[nodiscard]] int rproc_elf32_load_image(udevice *dev, ulong addr, ulong size);
[[nodiscard]] int rproc_elf32_load_rsc_table(udevice *dev, ulong fw_addr, ulong fw_size, ulong *rsc_addr,
                                             ulong *rsc_size);

}  // namespace tarn
