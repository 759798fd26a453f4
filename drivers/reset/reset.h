// Reset lines: consumers get handles through their device-tree node; providers are devices of class "reset".
#pragma once

#include "drivers/core/device.h"

namespace tarn {

struct ofnode_phandle_args;

struct reset_ctl {
  udevice *dev;  // the provider; null until a lookup succeeds
  ulong id;
  ulong data, polarity;  // for the provider's own use
};

struct reset_ctl_bulk {
  reset_ctl *resets;
  uint count;
};

// Any function may be null. Without of_xlate, a reference in the device tree has one cell, the number of the line.
struct reset_ops {
  int (*of_xlate)(reset_ctl *ctl, ofnode_phandle_args *args);
  int (*request)(reset_ctl *ctl);
  int (*rfree)(reset_ctl *ctl);
  int (*rst_assert)(reset_ctl *ctl);
  int (*rst_deassert)(reset_ctl *ctl);
  int (*rst_status)(reset_ctl *ctl);
};

[[nodiscard]] int reset_get_by_index(udevice *dev, int index, reset_ctl *ctl);
[[nodiscard]] int reset_get_by_index_nodev(ofnode node, int index, reset_ctl *ctl);
[[nodiscard]] int reset_get_by_name(udevice *dev, const char *name, reset_ctl *ctl);
[[nodiscard]] int reset_get_bulk(udevice *dev, reset_ctl_bulk *bulk);
int reset_free(reset_ctl *ctl);
[[nodiscard]] int reset_assert(reset_ctl *ctl);
[[nodiscard]] int reset_deassert(reset_ctl *ctl);
[[nodiscard]] int reset_assert_bulk(reset_ctl_bulk *bulk);
[[nodiscard]] int reset_deassert_bulk(reset_ctl_bulk *bulk);
// Resets a device. If this fails, the device may still be in reset and must not be used.
[[nodiscard]] int reset_pulse(reset_ctl *ctl, ulong microseconds = 2);
int reset_release_all(reset_ctl *ctls, int count);

}  // namespace tarn
