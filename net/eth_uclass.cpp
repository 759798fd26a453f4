// The class of Ethernet devices: starting, stopping, sending and receiving on the current one, and the list of devices
// that is printed at start-up.
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "drivers/core/device.h"
#include "drivers/net/phy/eth_phy.h"
#include "env/env.h"
#include "eth_private.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/net.h"

namespace tarn {

namespace {

constexpr int kFramesInBurst = 32;

int report_none(int error) {
  log_err(UCLASS_ETH, "No ethernet found.\n");
  return error;
}

int start(udevice *dev) {
  if (!device_active(dev)) return eth_errno ? eth_errno : -ENODEV;
  auto *state = uclass_priv<eth_device_priv>(dev);
  state->transitions++;
  if (int error = driver_ops<eth_ops>(dev)->start(dev); error < 0) return error;
  state->state = ETH_STATE_ACTIVE;
  state->running = true;
  return 0;
}

void stop(udevice *dev) {
  auto *state = uclass_priv<eth_device_priv>(dev);
  if (!state->running) return;
  state->transitions++;
  driver_ops<eth_ops>(dev)->stop(dev);
  state->running = false;
  state->state = ETH_STATE_PASSIVE;
}

}  // namespace

int eth_init() {
  const char *rotate = env_get("ethrotate"), *active = env_get("ethact");
  if (rotate && active && !strcmp(rotate, "no")) {
    udevice *only = eth_get_dev_by_name(active);
    eth_set_dev(only);
    return only ? start(only) : report_none(-EINVAL);
  }
  udevice *first = eth_get_dev();
  if (!first) return report_none(-ENODEV);
  int error = 0;
  // Limited, because the loop may never get back to the first device: those that can't be probed are skipped.
  for (int left = uclass_id_count(UCLASS_ETH); left > 0; left--) {
    udevice *dev = eth_get_dev();
    error = dev ? start(dev) : eth_errno;
    if (!error || error == -EINTR) return error;
    eth_try_another(false);
    if (eth_get_dev() == first) break;
  }
  return error;
}

void eth_halt() {
  if (udevice *dev = eth_get_dev(); dev && device_active(dev)) stop(dev);
}

void eth_halt_state_only() {
  udevice *dev = eth_get_dev();
  if (dev && device_active(dev)) uclass_priv<eth_device_priv>(dev)->state = ETH_STATE_PASSIVE;
}

bool eth_is_active(const udevice *dev) {
  return dev && device_active(dev) && uclass_priv<eth_device_priv>(dev)->state == ETH_STATE_ACTIVE;
}

int eth_send(void *packet, int length) {
  udevice *dev = eth_get_dev();
  if (!dev) return -ENODEV;
  if (!eth_is_active(dev)) return -EINVAL;
  return driver_ops<eth_ops>(dev)->send(dev, packet, length);
}

int eth_rx() {
  udevice *dev = eth_get_dev();
  if (!dev) return -ENODEV;
  if (!eth_is_active(dev)) return -EINVAL;
  const auto *ops = driver_ops<eth_ops>(dev);
  const auto *state = uclass_priv<eth_device_priv>(dev);
  const u32 transitions = state->transitions;
  int result = 0;
  for (int i = 0; i < kFramesInBurst; i++) {
    u8 *packet = nullptr;
    result = ops->recv(dev, i ? 0 : ETH_RECV_CHECK_DEVICE, &packet);
    if (result > 0) net_process_received_packet(packet, result);
    // A handler may have stopped the device, and perhaps started it again: then the driver has already taken back its
    // buffers.
    if (state->transitions != transitions) break;
    if (result >= 0 && ops->free_pkt) ops->free_pkt(dev, packet, result);
    if (result <= 0) break;
  }
  return result == -EAGAIN ? 0 : result;
}

int eth_initialize() {
  eth_common_init();
  udevice *first;
  int first_error = uclass_first_device_check(UCLASS_ETH, &first);
  if (!first) {
    bootstage_error_name(BOOTSTAGE_ID_NET_ETH_START, "eth_initialize");
    return report_none(0);
  }
  const char *prime_name = env_get("ethprime");
  udevice *prime = prime_name ? eth_get_dev_by_name(prime_name) : nullptr;
  eth_set_dev(prime);
  if (prime) eth_current_changed();
  bootstage_mark_name(BOOTSTAGE_ID_NET_ETH_INIT, "eth_initialize");
  int count = 0;
  for (udevice &dev : devices(UCLASS_ETH)) {
    if (!(&dev == first ? first_error : device_probe(&dev)))
      printf("%seth%d: %s%s", count++ ? ", " : "", dev_seq(&dev), dev.name, &dev == prime ? " [PRIME]" : "");
    eth_write_hwaddr(&dev);
  }
  if (!count) report_none(0);
  putc('\n');
  return count;
}

namespace {

int eth_post_bind(udevice *dev) {
  if (strchr(dev->name, ' ')) {
    printf("\nError: eth device name \"%s\" has a space!\n", dev->name);
    return -EINVAL;
  }
  (void)eth_phy_binds_nodes(dev);  // PHYs also work without devices of their own
  if (eth_class().no_bootdevs) return 0;
  event_dm medium{dev};
  return event_notify(EVT_MEDIUM_BOUND, &medium, sizeof medium);
}

int eth_post_probe(udevice *dev) {
  *uclass_priv<eth_device_priv>(dev) = {};
  eth_choose_address(dev);
  return 0;
}

int eth_pre_remove(udevice *dev) {
  stop(dev);
  memset(plat<eth_pdata>(dev)->enetaddr, 0, ARP_HLEN);
  return 0;
}

int eth_pre_unbind(udevice *dev) {
  if (eth_class().current == dev) eth_class().current = nullptr;
  return 0;
}

}  // namespace

UCLASS_DRIVER(ethernet) = {
    .name = "ethernet",
    .id = UCLASS_ETH,
    .post_bind = eth_post_bind,
    .pre_unbind = eth_pre_unbind,
    .post_probe = eth_post_probe,
    .pre_remove = eth_pre_remove,
    .per_device_auto = sizeof(eth_device_priv),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
