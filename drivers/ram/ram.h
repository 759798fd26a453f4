// The class of memory controllers: how much RAM there is.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct ram_info {
  phys_addr_t base;
  phys_size_t size;
};

struct ram_ops {
  int (*get_info)(udevice *dev, ram_info *info);
};

[[nodiscard]] int ram_get_info(udevice *dev, ram_info *info);

}  // namespace tarn
