// The class of host controllers: it passes transfers to the controller that a device is connected to, and starts and
// stops the stack.
#include <utility>

#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/usb/host/usb_hub.h"
#include "drivers/usb/host/usb_storage.h"
#include "lib/error_codes.h"

namespace tarn {

// Passes transfers and device calls through call() to the operations of the controller that a
// device is connected to. usb_init() starts the controllers, scans the main buses, then the
// companions if a port reset left a device to them, and unbinds what stayed inactive. usb_stop()
// flushes the disks, removes the controllers with their devices and clears the state for another
// start. Both share usb_started and the class's companion_device_count, which submit_control_msg()
// raises during a scan.
constinit bool usb_started = false;

namespace {

bool asynch_allowed = false;  // only stored: no controller driver transfers asynchronously

struct usb_uclass_priv {
  int companion_device_count;  // port resets after which a device was left to the companion controller
};

usb_uclass_priv *class_priv(const uclass *buses) { return static_cast<usb_uclass_priv *>(uclass_get_priv(buses)); }
const dm_usb_ops *ops_of(const udevice *bus) { return driver_ops<dm_usb_ops>(bus); }

// The parameter types are deduced from the slot alone, so the arguments are converted to them in
// the call and needn't match exactly. An empty slot gives -ENOSYS.
template <class... Parameters, class... Arguments>
int call(usb_device *udev, int (*dm_usb_ops::*slot)(udevice *bus, Parameters...), Arguments... arguments) {
  udevice *bus = udev->controller_dev;
  auto function = ops_of(bus)->*slot;
  return function ? function(bus, arguments...) : -ENOSYS;
}

bool is_port_reset(const devrequest &setup) {
  return setup.request == USB_REQ_SET_FEATURE && setup.requesttype == USB_RT_PORT && setup.value == USB_PORT_FEAT_RESET;
}

void usb_scan_bus(udevice *bus) {
  printf("scanning bus %s for devices... ", bus->name);
  udevice *root_hub;
  if (int err = usb_scan_device(bus, 0, USB_SPEED_FULL, &root_hub)) {
    printf("failed, error %d\n", err);
    return;
  }
  int found = uclass_priv<usb_bus_priv>(bus)->next_addr;
  if (found) printf("%d USB Device(s) found\n", found);
  else printf("No USB Device found\n");
}

void scan_buses(uclass *uc, bool companions) {
  for (udevice &bus : devices(uc))
    if (device_active(&bus) && uclass_priv<usb_bus_priv>(&bus)->companion == companions) usb_scan_bus(&bus);
}

// Starts a controller. Returns true if it works, or if its port isn't available on this board.
bool start_controller(udevice *bus) {
  printf("Bus %s: ", bus->name);
  int err = device_probe(bus);
  // Counts as working but leaves usb_started alone: if no other controller starts, usb_init()
  // prints no complaint, yet returns -ENOENT.
  if (err == -ENODEV) {
    printf("Port not available.\n");
    return true;
  }
  if (err) {
    printf("probe failed, error %d\n", err);
    return false;
  }
  udevice *companion;
  err = uclass_get_device_by_phandle(UCLASS_USB, bus, "companion", &companion);
  if (!err) {
    // Marks the other controller, not this one. usb_init() starts them all before it scans, so
    // scan_buses() finds the flags complete.
    uclass_priv<usb_bus_priv>(companion)->companion = true;
  } else if (err != -ENOENT && err != -ENODEV) {
    printf("Failed to get companion (ret=%d)\n", err);
    return false;
  }
  return usb_started = true;
}

// Returns true only after a successful unbinding. A child that can't be unbound is passed over, so
// the caller's loop ends even if some remain.
bool remove_inactive_child(uclass *uc) {
  for (udevice &parent : devices(uc)) {
    if (!device_active(&parent)) continue;
    for (udevice &child : children(&parent))
      if (!device_active(&child) && !device_unbind(&child)) return true;
  }
  return false;
}

// Unbinds devices that were found at an earlier start, or that are only in the device tree. Starts over after each of
// them, because unbinding a hub also removes other devices of the class.
void remove_inactive_children(uclass *uc) {
  while (remove_inactive_child(uc)) {
  }
}

}  // namespace

int submit_control_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length, devrequest *setup) {
  int result = call(udev, &dm_usb_ops::control, udev, pipe, buffer, length, setup);
  if (result == -ENXIO && is_port_reset(*setup)) class_priv(udev->controller_dev->uclass)->companion_device_count++;
  return result;
}

int submit_bulk_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  return call(udev, &dm_usb_ops::bulk, udev, pipe, buffer, length);
}

int submit_int_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length, int interval, bool nonblock) {
  return call(udev, &dm_usb_ops::interrupt, udev, pipe, buffer, length, interval, nonblock);
}

int usb_alloc_device(usb_device *udev) {
  int result = call(udev, &dm_usb_ops::alloc_device, udev);
  // A controller without this operation needs no preparation for a device, so its absence isn't an
  // error here.
  return result == -ENOSYS ? 0 : result;
}

int usb_free_device(usb_device *udev) { return call(udev, &dm_usb_ops::free_device, udev); }
int usb_reset_root_port(usb_device *udev) { return call(udev, &dm_usb_ops::reset_root_port, udev); }
int usb_update_hub_device(usb_device *udev) { return call(udev, &dm_usb_ops::update_hub_device, udev); }
int usb_get_max_xfer_size(usb_device *udev, size_t *size) { return call(udev, &dm_usb_ops::get_max_xfer_size, size); }
int usb_lock_async(usb_device *udev, bool lock) { return call(udev, &dm_usb_ops::lock_async, lock); }

// Returns the earlier permission, not the earlier `disable`: the first call after usb_init() gives
// true.
bool usb_disable_asynch(bool disable) { return std::exchange(asynch_allowed, !disable); }

udevice *usb_get_bus(udevice *dev) {
  while (dev && device_get_uclass_id(dev) != UCLASS_USB) dev = dev->parent;
  return dev;
}

// `udev->dev` is either the device itself or, if its usb_device is another object, already the one
// above. Gives null for a root hub, whose parent is the controller.
udevice *usb_parent_hub(const usb_device *udev) {
  udevice *dev = udev->dev;
  udevice *above = usb_device_of(dev) == udev ? dev->parent : dev;
  return device_get_uclass_id(above) == UCLASS_USB_HUB ? above : nullptr;
}

// Climbs to the nearest high-speed hub and gives its address, with the port through which the path
// leaves it. For a device on port 2 of a full-speed hub, itself on port 3 of a high-speed hub with
// address 4, the result is 4 and 3. Both stay 0 if there is no such hub.
void usb_find_usb2_hub_address_port(const usb_device *udev, u8 *hub_address, u8 *hub_port) {
  *hub_address = *hub_port = 0;
  while (udevice *hub = usb_parent_hub(udev)) {
    const usb_device *above = usb_device_of(hub);
    if (above->speed == USB_SPEED_HIGH) {
      *hub_address = u8(above->devnum);
      *hub_port = u8(udev->portnr);
      return;
    }
    udev = above;
  }
  printf("Error: Cannot find high speed parent of usb-1 device\n");
}

int usb_init() {
  asynch_allowed = true;
  uclass *buses, *hubs;
  if (int err = uclass_get(UCLASS_USB, &buses)) return err;
  bool working = false;
  for (udevice &bus : devices(buses)) working |= start_controller(&bus);

  scan_buses(buses, false);
  // The count is known only after the main buses have been scanned, since it comes from port
  // resets there that returned -ENXIO.
  if (class_priv(buses)->companion_device_count) scan_buses(buses, true);
  remove_inactive_children(buses);
  if (!uclass_get(UCLASS_USB_HUB, &hubs)) remove_inactive_children(hubs);
  if (!working) printf("No working controllers found\n");
  return usb_started ? 0 : -ENOENT;
}

int usb_stop() {
  uclass *buses;
  if (int err = uclass_get(UCLASS_USB, &buses)) return err;
  // Has to come before the loop, while the controllers can still carry the writes.
  usb_stor_flush();
  // Holds the first error. The loop goes on after it, so that one failing bus doesn't keep the
  // others from being stopped.
  int result = 0;
  for (udevice &bus : devices(buses)) {
    if (int err = device_remove(&bus, DM_REMOVE_NORMAL); err && !result) result = err;
    // Unbinds the root hub, and with it all devices.
    if (int err = device_chld_unbind(&bus, nullptr); err && !result) result = err;
  }
  usb_stor_reset();
  class_priv(buses)->companion_device_count = 0;
  usb_started = false;
  return result;
}

UCLASS_DRIVER(usb) = {
    .name = "usb",
    .id = UCLASS_USB,
    .post_bind = dm_scan_fdt_dev,
    .child_post_bind = usb_child_post_bind,
    .child_pre_probe = usb_child_pre_probe,
    .priv_auto = sizeof(usb_uclass_priv),
    .per_device_auto = sizeof(usb_bus_priv),
    .per_child_auto = sizeof(usb_device),
    .per_child_plat_auto = sizeof(usb_dev_plat),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
