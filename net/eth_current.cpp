// Selects the current Ethernet device: the environment determines it, and if a device doesn't respond, the next one is
// tried.
#include "net/eth_current.h"

#include <cstring>

#include "common/text/format.h"
#include "env/env.h"
#include "eth_private.h"
#include "net/protocol.h"

namespace tarn {

int eth_errno;

namespace {

udevice *first_failed;  // where the search for a device that responds began

bool may_rotate() {
  const char *rotate = env_get("ethrotate");
  return !rotate || strcmp(rotate, "no");
}

// Returns the number after "eth", -1 if the name has another form.
int sequence_in(const char *name) {
  if (strncmp(name, "eth", 3) || name[3] < '0' || name[3] > '9') return -1;
  char *end;
  ulong number = dectoul(name + 3, &end);
  return *end || number > 0xffff ? -1 : int(number);
}

}  // namespace

// A static variable, because this is called several times for each frame, and looking up the class's data would be
// slow.
eth_uclass_priv &eth_class() {
  static eth_uclass_priv state;
  return state;
}

udevice *eth_get_dev() {
  eth_uclass_priv &state = eth_class();
  if (state.current) return state.current;
  eth_errno = uclass_get_device_by_seq(UCLASS_ETH, 0, &state.current);
  if (eth_errno) eth_errno = uclass_first_device_err(UCLASS_ETH, &state.current);
  if (eth_errno) state.current = nullptr;
  return state.current;
}

void eth_set_dev(udevice *dev) {
  if (dev && !device_active(dev)) {
    eth_errno = device_probe(dev);
    if (eth_errno) dev = nullptr;
  }
  eth_class().current = dev;
}

udevice *eth_get_dev_by_name(const char *devname) {
  for (udevice &dev : devices(UCLASS_ETH))
    if (!strcmp(dev.name, devname) && !device_probe(&dev)) return &dev;
  int sequence = sequence_in(devname);
  if (sequence < 0) return nullptr;
  for (udevice &dev : devices(UCLASS_ETH))
    if (dev_seq(&dev) == sequence && !device_probe(&dev)) return &dev;
  return nullptr;
}

int eth_get_dev_index() {
  const udevice *dev = eth_get_dev();
  return dev ? dev_seq(dev) : -1;
}

const char *eth_get_name() {
  const udevice *dev = eth_get_dev();
  return dev ? dev->name : "unknown";
}

u8 *eth_get_ethaddr() {
  const udevice *dev = eth_get_dev();
  return dev ? plat<eth_pdata>(dev)->enetaddr : nullptr;
}

void eth_set_current() {
  const char *name = env_get("ethact");
  if (!name) name = env_get("ethprime");
  eth_set_dev(name ? eth_get_dev_by_name(name) : nullptr);
  eth_current_changed();
}

void eth_current_changed() {
  if (!may_rotate()) return;
  const char *name = env_get("ethact");
  const udevice *dev = eth_get_dev();
  if (dev && (!name || strcmp(name, dev->name))) env_set("ethact", dev->name);
  if (!dev && name) env_set("ethact", nullptr);
}

void eth_set_current_to_next() {
  udevice *dev = eth_class().current;
  if (dev) uclass_find_next_device(&dev);
  if (!dev) uclass_find_first_device(UCLASS_ETH, &dev);
  eth_set_dev(dev);
}

void eth_try_another(bool first_restart) {
  if (!may_rotate()) return;
  udevice *dev = eth_get_dev();
  if (!dev) return;
  if (first_restart) first_failed = dev;
  eth_set_current_to_next();
  eth_current_changed();
  if (eth_get_dev() == first_failed) conversation().all_tried = true;
}

}  // namespace tarn
