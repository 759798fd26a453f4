// Byte-addressed non-volatile storage, and the named areas ("cells") that the device tree defines in it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

// Transfers return the number of bytes moved, which can be fewer than asked for, or a negative error.
struct misc_ops {
  int (*read)(udevice *dev, int offset, void *buf, int size);
  int (*write)(udevice *dev, int offset, const void *buf, int size);
  int (*ioctl)(udevice *dev, ulong request, void *buf);
  int (*call)(udevice *dev, int msgid, void *tx_msg, int tx_size, void *rx_msg, int rx_size);
  int (*set_enabled)(udevice *dev, bool val);
};

[[nodiscard]] int misc_read(udevice *dev, int offset, void *buf, int size);
[[nodiscard]] int misc_write(udevice *dev, int offset, const void *buf, int size);

struct nvmem_cell {
  udevice *nvmem;
  uint offset;
  size_t size;
};

[[nodiscard]] int nvmem_cell_get_by_index(udevice *dev, int index, nvmem_cell *cell);
[[nodiscard]] int nvmem_cell_get_by_name(udevice *dev, const char *name, nvmem_cell *cell);
[[nodiscard]] int nvmem_cell_read(nvmem_cell *cell, void *buf, size_t size);
[[nodiscard]] int nvmem_cell_write(nvmem_cell *cell, const void *buf, size_t size);

}  // namespace tarn
