// The hub driver: probing a hub powers its ports and polls each of them until a device is found or its time is up. Hubs
// found meanwhile add their ports to the same list, so that nested hubs need no recursion.
#include "drivers/usb/host/usb_hub.h"

#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kHubRequestTimeout = 100;  // in ms

enum HubProtocol : u8 { kSingleTranslator = 1, kMultipleTranslators = 2, kSuperSpeed = 3 };

// A port that is still to be scanned.
struct usb_device_scan {
  usb_device *dev;
  usb_hub_device *hub;
  int port;  // from 0
  list_head list;
};

constinit list_head usb_scan_list = {&usb_scan_list, &usb_scan_list};
bool running = false;

usb_hub_device *hub_of(const usb_device *udev) { return uclass_priv<usb_hub_device>(udev->dev); }
bool is_super_speed(const usb_device *hub) { return hub->descriptor.bDeviceProtocol == kSuperSpeed; }
bool has_passed(ulong time, ulong now) { return long(now - time) >= 0; }

int send_port_feature(usb_device *hub, u8 request, int port, int feature) {
  return usb_control_msg(hub, usb_sndctrlpipe(hub), request, USB_RT_PORT, u16(feature), u16(port), nullptr, 0,
                         kHubRequestTimeout);
}

// --- Configuring a hub ---

int read_descriptor(usb_device *udev, usb_hub_device *hub) {
  u8 data[12] = {};
  int result = usb_get_hub_descriptor(udev, data, 4);
  if (result < 0) return result;
  result = usb_get_hub_descriptor(udev, data, std::min<int>(data[0], sizeof data));
  if (result < 0) return result;
  memcpy(static_cast<void *>(&hub->desc), data, sizeof hub->desc);
  udev->maxchild = hub->desc.bNbrPorts;
  return 0;
}

void set_up_translators(usb_device *udev, usb_hub_device *hub) {
  if (udev->descriptor.bDeviceProtocol == kMultipleTranslators && !usb_set_interface(udev, 0, 1)) hub->tt.multi = true;
  uint code = hub->desc.wHubCharacteristics >> 5 & 3;
  if (code || udev->descriptor.bDeviceProtocol) hub->tt.think_time = 666 * (code + 1);
}

int measure_depth(usb_device *udev, usb_hub_device *hub) {
  hub->hub_depth = -1;
  for (const udevice *dev = udev->dev; !usb_hub_is_root_hub(dev); dev = dev->parent) hub->hub_depth++;
  if (!is_super_speed(udev) || hub->hub_depth < 0) return 0;
  constexpr int kDeepest = 4;
  if (hub->hub_depth > kDeepest) return -EINVAL;
  int result = usb_control_msg(udev, usb_sndctrlpipe(udev), USB_REQ_SET_HUB_DEPTH, USB_RT_HUB, u16(hub->hub_depth), 0,
                               nullptr, 0, kHubRequestTimeout);
  return std::min(result, 0);
}

void power_on(usb_device *udev, usb_hub_device *hub) {
  for (int port = 1; port <= udev->maxchild; port++) usb_set_port_feature(udev, port, USB_PORT_FEAT_POWER);
  ulong delay = hub->desc.bPwrOn2PwrGood * 2;
  if (const char *wanted = env_get("usb_pgood_delay")) delay = std::max(delay, simple_strtoul(wanted, nullptr, 0));
  hub->query_delay = get_timer(0) + std::max(100ul, delay);
  hub->connect_timeout = hub->query_delay + 1000;
}

int queue_ports(usb_device *udev, usb_hub_device *hub) {
  for (int port = 0; port < udev->maxchild; port++) {
    auto scan = HeapPtr<usb_device_scan>::zeroed();
    if (!scan) {
      printf("Can't allocate memory for USB device!\n");
      return -ENOMEM;
    }
    scan->dev = udev;
    scan->hub = hub;
    scan->port = port;
    list_add_tail(&scan.release()->list, &usb_scan_list);
  }
  return 0;
}

// --- Scanning ports ---

// Tries up to five times, with a shorter delay after the first reset.
int reset_port(usb_device *hub, int port, usb_port_status *status) {
  for (int attempt = 0; attempt < 5; attempt++) {
    if (int result = usb_set_port_feature(hub, port, USB_PORT_FEAT_RESET); result < 0) return result;
    mdelay(attempt ? 200 : 20);
    if (usb_get_port_status(hub, port, status) < 0) return -1;
    if (status->wPortStatus & USB_PORT_STAT_ENABLE) return 0;
  }
  return -1;
}

usb_device_speed speed_of(u16 port_status) {
  switch (port_status & USB_PORT_STAT_SPEED) {
    case USB_PORT_STAT_SUPER_SPEED: return USB_SPEED_SUPER;
    case USB_PORT_STAT_HIGH_SPEED: return USB_SPEED_HIGH;
    case USB_PORT_STAT_LOW_SPEED: return USB_SPEED_LOW;
  }
  return USB_SPEED_FULL;
}

bool is_enabled(usb_device *hub, int port) {
  usb_port_status status;
  return usb_get_port_status(hub, port, &status) >= 0 && status.wPortStatus & USB_PORT_STAT_ENABLE;
}

// Turns a port on again after an over-current. Returns whether the port must be scanned again because it isn't enabled.
bool recover_from_overcurrent(const usb_device_scan &scan) {
  constexpr int kMostRetries = 3;
  int port = scan.port + 1;
  usb_clear_port_feature(scan.dev, port, USB_PORT_FEAT_C_OVER_CURRENT);
  mdelay(100);  // for the switch to cool down
  usb_set_port_feature(scan.dev, port, USB_PORT_FEAT_POWER);
  int count = ++scan.hub->overcurrent_count[scan.port];
  if (is_enabled(scan.dev, port)) return false;
  if (count <= kMostRetries) return true;
  printf("Port %d over-current occurred %d times\n", port, count);
  return false;
}

// Returns whether the port needs no further scanning.
bool usb_scan_port(const usb_device_scan &scan, ulong now) {
  usb_device *hub = scan.dev;
  int port = scan.port + 1;
  if (!has_passed(scan.hub->query_delay, now)) return false;
  usb_port_status status;
  // After an over-current, the hub has switched the port off, and doesn't report a connection.
  constexpr u16 kChanges = USB_PORT_STAT_C_CONNECTION | USB_PORT_STAT_C_OVERCURRENT;
  if (usb_get_port_status(hub, port, &status) < 0 ||
      (!(status.wPortStatus & USB_PORT_STAT_CONNECTION) && !(status.wPortChange & kChanges)))
    return has_passed(scan.hub->connect_timeout, get_timer(0));

  u16 change = status.wPortChange;
  if (change & USB_PORT_STAT_C_RESET) usb_clear_port_feature(hub, port, USB_PORT_FEAT_C_RESET);
  if (change & USB_PORT_STAT_C_BH_RESET && is_super_speed(hub))
    usb_clear_port_feature(hub, port, USB_PORT_FEAT_C_BH_PORT_RESET);
  int result = usb_hub_port_connect_change(hub, scan.port);  // reports errors itself
  if (change & USB_PORT_STAT_C_ENABLE) usb_clear_port_feature(hub, port, USB_PORT_FEAT_C_ENABLE);
  if (status.wPortStatus & USB_PORT_STAT_SUSPEND) usb_clear_port_feature(hub, port, USB_PORT_FEAT_SUSPEND);
  if (change & USB_PORT_STAT_C_OVERCURRENT) return !recover_from_overcurrent(scan);
  // Some devices leave the bus while they start, and come back.
  return result != -ENOTCONN || has_passed(scan.hub->connect_timeout, get_timer(0));
}

void drop(usb_device_scan &scan) {
  list_del(&scan.list);
  free(&scan);
}

void scan_all_ports() {
  running = true;
  while (!list_empty(&usb_scan_list)) {
    schedule();
    ulong now = get_timer(0);  // read once, so that no port of a hub is scanned before an earlier one
    for (usb_device_scan &scan : list_range<&usb_device_scan::list>(&usb_scan_list))
      if (usb_scan_port(scan, now)) drop(scan);
  }
  running = false;
}

int usb_hub_configure(usb_device *udev) {
  usb_hub_device *hub = hub_of(udev);
  hub->pusb_dev = udev;
  if (int err = read_descriptor(udev, hub)) return err;
  set_up_translators(udev, hub);
  u8 status[4];
  int result = usb_control_msg(udev, usb_rcvctrlpipe(udev), USB_REQ_GET_STATUS, USB_DIR_IN | USB_RT_HUB, 0, 0, status,
                               sizeof status, kHubRequestTimeout);
  if (result < 0) return result;
  result = usb_update_hub_device(udev);
  if (result && result != -ENOSYS) return result;
  if (int err = measure_depth(udev, hub)) return err;
  power_on(udev, hub);
  if (int err = queue_ports(udev, hub)) return err;
  if (!running) scan_all_ports();
  return 0;
}

int usb_hub_post_probe(udevice *dev) { return usb_hub_configure(usb_device_of(dev)); }

// The ports of a removed hub must not be scanned. A hub is also removed if its probe fails.
int usb_hub_pre_remove(udevice *dev) {
  for (usb_device_scan &scan : list_range<&usb_device_scan::list>(&usb_scan_list))
    if (scan.hub == uclass_priv<usb_hub_device>(dev)) drop(scan);
  return 0;
}

constexpr udevice_id usb_hub_ids[] = {{"usb-hub"}, {}};
constexpr usb_device_id hub_id_table[] = {
    {.match_flags = USB_DEVICE_ID_MATCH_DEV_CLASS, .bDeviceClass = USB_CLASS_HUB},
    {},
};

}  // namespace

bool usb_hub_is_root_hub(const udevice *hub) { return device_get_uclass_id(hub->parent) != UCLASS_USB_HUB; }

int usb_get_port_status(usb_device *hub, int port, usb_port_status *status) {
  int result = usb_control_msg(hub, usb_rcvctrlpipe(hub), USB_REQ_GET_STATUS, USB_DIR_IN | USB_RT_PORT, 0, u16(port),
                               status, sizeof *status, kHubRequestTimeout);
  if (result < 0) return result;
  if (result < int(sizeof *status)) return -EIO;
  if (!is_super_speed(hub) || usb_hub_is_root_hub(hub->dev)) return result;

  // USB 3 hubs report power and speed in other bits.
  constexpr u16 kSameBits = 0x001b, kPower = 0x0200, kSpeed = 0x1c00;
  u16 received = status->wPortStatus, folded = received & kSameBits;
  if (received & kPower) folded |= USB_PORT_STAT_POWER;
  if (!(received & kSpeed)) folded |= USB_PORT_STAT_SUPER_SPEED;
  status->wPortStatus = folded;
  return result;
}

bool usb_is_connected(const usb_device *udev) {
  while (udevice *hub = usb_parent_hub(udev)) {
    usb_device *above = usb_device_of(hub);
    usb_port_status status;
    if (usb_get_port_status(above, udev->portnr, &status) >= 0) return status.wPortStatus & USB_PORT_STAT_ENABLE;
    udev = above;  // a hub that doesn't answer may be gone itself
  }
  return true;
}

int usb_set_port_feature(usb_device *hub, int port, int feature) {
  return send_port_feature(hub, USB_REQ_SET_FEATURE, port, feature);
}

int usb_clear_port_feature(usb_device *hub, int port, int feature) {
  return send_port_feature(hub, USB_REQ_CLEAR_FEATURE, port, feature);
}

int usb_get_hub_descriptor(usb_device *hub, void *data, int size) {
  u16 type = is_super_speed(hub) ? USB_DT_SS_HUB : USB_DT_HUB;
  return usb_control_msg(hub, usb_rcvctrlpipe(hub), USB_REQ_GET_DESCRIPTOR, USB_DIR_IN | USB_RT_HUB, u16(type << 8), 0,
                         data, u16(size), kHubRequestTimeout);
}

int usb_hub_port_connect_change(usb_device *hub, int port_index) {
  int port = port_index + 1;
  usb_port_status status;
  if (int result = usb_get_port_status(hub, port, &status); result < 0) return result;
  usb_clear_port_feature(hub, port, USB_PORT_FEAT_C_CONNECTION);
  if (!(status.wPortStatus & (USB_PORT_STAT_CONNECTION | USB_PORT_STAT_ENABLE))) return -ENOTCONN;

  // Devices may need 10 ms after a reset. Some miss the first requests even so, and get two more chances.
  int result = 0;
  for (int delay : {10, 50, 200}) {
    if (int err = reset_port(hub, port, &status)) {
      // -ENXIO: the controller leaves this device to its companion.
      if (err != -ENXIO) printf("cannot reset port %i!?\n", port);
      return err;
    }
    usb_clear_port_feature(hub, port, USB_PORT_FEAT_C_RESET);
    mdelay(delay);
    udevice *child;
    result = usb_scan_device(hub->dev, port, speed_of(status.wPortStatus), &child);
    if (!result) return 0;
    if (result == -ETIMEDOUT) break;  // it had seconds to answer
  }
  usb_clear_port_feature(hub, port, USB_PORT_FEAT_ENABLE);
  return result;
}

DRIVER(usb_generic_hub) = {
    .name = "usb_hub",
    .id = UCLASS_USB_HUB,
    .of_match = usb_hub_ids,
};

UCLASS_DRIVER(usb_hub) = {
    .name = "usb_hub",
    .id = UCLASS_USB_HUB,
    .post_bind = dm_scan_fdt_dev,
    .post_probe = usb_hub_post_probe,
    .pre_remove = usb_hub_pre_remove,
    .child_post_bind = usb_child_post_bind,
    .child_pre_probe = usb_child_pre_probe,
    .per_device_auto = sizeof(usb_hub_device),
    .per_child_auto = sizeof(usb_device),
    .per_child_plat_auto = sizeof(usb_dev_plat),
};

USB_DEVICE_DRIVER(usb_generic_hub) = {DRIVER_GET(usb_generic_hub), hub_id_table};

}  // namespace tarn
