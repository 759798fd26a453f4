// What all boot devices and methods share.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

struct bootstd_priv {
  const char *const *prefixes;  // folders to look into; null: the default ones
  char **env_order;             // "boot_targets", split
  list_head glob_head;          // all bootflows found
  u32 hunters_used;             // one bit for each
};

[[nodiscard]] int bootstd_get_priv(bootstd_priv **stdp);
const char *const *bootstd_get_prefixes(udevice *dev);
// The labels to try in their order; null without "boot_targets".
const char *const *bootstd_get_bootdev_order(udevice *dev, bool *okp);
void bootstd_clear_glob();

}  // namespace tarn
