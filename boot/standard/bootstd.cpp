// The parent device of all boot methods, and what they share. It needs no node in the device tree.
#include "boot/standard/bootstd.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "arch/global_data.h"
#include "boot/standard/bootmeth.h"
#include "common/events/event.h"
#include "common/heap/growing_array.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr const char *default_prefixes[] = {"/", "/boot/", nullptr};

// Returns one block: the list of pointers, followed by the strings.
char **split_at_blanks(const char *text) {
  size_t length = strlen(text) + 1, most = length / 2 + 1;
  auto **list = static_cast<char **>(malloc((most + 1) * sizeof(char *) + length));
  if (!list) return nullptr;
  char *rest = static_cast<char *>(memcpy(list + most + 1, text, length));
  size_t count = 0;
  while (char *word = strsep(&rest, kBetweenWords))
    if (*word) list[count++] = word;
  list[count] = nullptr;
  return list;
}

int order_of(const driver *method) { return static_cast<const bootmeth_ops *>(method->ops)->order; }

int bind_methods(udevice *std) {
  GrowingArray<const driver *> methods;
  for (const driver &method : driver_entries())
    if (method.id == UCLASS_BOOTMETH && !methods.add(&method)) return -ENOMEM;
  std::ranges::sort(methods, {}, order_of);
  for (const driver *method : methods) {
    std::string_view name = method->name, prefix = "bootmeth_";
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
    udevice *dev;
    if (int error = device_bind(std, method, name.data(), nullptr, ofnode_null(), &dev)) return error;
  }
  return 0;
}

}  // namespace

int bootstd_get_priv(bootstd_priv **stdp) {
  udevice *dev;
  if (int error = uclass_first_device_err(UCLASS_BOOTSTD, &dev)) return error;
  *stdp = priv<bootstd_priv>(dev);
  return 0;
}

const char *const *bootstd_get_prefixes(udevice *dev) {
  auto *std = priv<bootstd_priv>(dev);
  return std->prefixes ? std->prefixes : default_prefixes;
}

char **bootstd_get_bootdev_order(bool *okp) {
  *okp = true;
  const char *targets = env_get("boot_targets");
  if (!targets || !*targets) return nullptr;
  char **order = split_at_blanks(targets);
  *okp = order;
  return order;
}

static int dm_scan_other(bool) {
  if (!(gd->flags & GD_FLG_RELOC)) return 0;
  udevice *std, *method;
  if (uclass_find_first_device(UCLASS_BOOTSTD, &std) || !std) {
    if (int error = device_bind_driver(gd->dm_root, "bootstd_drv", "bootstd", &std)) return error;
  }
  if (!uclass_find_first_device(UCLASS_BOOTMETH, &method) && method) return 0;
  return bind_methods(std);
}

static int on_scanned(void *, event *) { return dm_scan_other(false); }
EVENT_LISTENER(EVT_DM_SCANNED, on_scanned);

constexpr udevice_id kBootstdIds[] = {{"q-tarn,boot-std"}, {}};

DRIVER(bootstd_drv) = {
    .name = "bootstd_drv",
    .id = UCLASS_BOOTSTD,
    .of_match = kBootstdIds,
    .priv_auto = sizeof(bootstd_priv),
};

UCLASS_DRIVER(bootstd) = {
    .name = "bootstd",
    .id = UCLASS_BOOTSTD,
    .post_bind = dm_scan_fdt_dev,
};

}  // namespace tarn
