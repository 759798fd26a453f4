// What all boot devices and methods share.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct bootstd_priv {
  const char *const *prefixes;  // folders to look into; null: the default ones
  u32 hunters_used;             // one bit for each
};

[[nodiscard]] int bootstd_get_priv(bootstd_priv **stdp);
const char *const *bootstd_get_prefixes(udevice *dev);
// The labels to try in their order, as one block on the heap; null without "boot_targets".
char **bootstd_get_bootdev_order(bool *okp);

}  // namespace tarn
