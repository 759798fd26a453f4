// Hardware sources of random numbers.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct dm_rng_ops {
  int (*read)(udevice *dev, void *data, size_t len);
};

[[nodiscard]] int dm_rng_read(udevice *dev, void *buffer, size_t size);

}  // namespace tarn
