// Enumerates the device on a port, and binds its driver.
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Tests only the fields whose flag is set, so an id without device flags accepts any device. Both
// ends of the bcdDevice range are included.
bool device_matches(const usb_device_descriptor &desc, const usb_device_id &id) {
  u16 flags = id.match_flags;
  auto wrong = [flags](u16 flag, bool equal) { return flags & flag && !equal; };
  return !wrong(USB_DEVICE_ID_MATCH_VENDOR, id.idVendor == desc.idVendor) &&
         !wrong(USB_DEVICE_ID_MATCH_PRODUCT, id.idProduct == desc.idProduct) &&
         !wrong(USB_DEVICE_ID_MATCH_DEV_LO, id.bcdDevice_lo <= desc.bcdDevice) &&
         !wrong(USB_DEVICE_ID_MATCH_DEV_HI, id.bcdDevice_hi >= desc.bcdDevice) &&
         !wrong(USB_DEVICE_ID_MATCH_DEV_CLASS, id.bDeviceClass == desc.bDeviceClass) &&
         !wrong(USB_DEVICE_ID_MATCH_DEV_SUBCLASS, id.bDeviceSubClass == desc.bDeviceSubClass) &&
         !wrong(USB_DEVICE_ID_MATCH_DEV_PROTOCOL, id.bDeviceProtocol == desc.bDeviceProtocol);
}

// The flags that make an id depend on the interface. usb_match_one_id needs them to tell such ids
// from those that describe only the device.
constexpr u16 kInterfaceFlags = USB_DEVICE_ID_MATCH_INT_CLASS | USB_DEVICE_ID_MATCH_INT_SUBCLASS |
                                USB_DEVICE_ID_MATCH_INT_PROTOCOL | USB_DEVICE_ID_MATCH_INT_NUMBER;

bool interface_matches(const usb_interface_descriptor &desc, const usb_device_id &id) {
  u16 flags = id.match_flags;
  auto wrong = [flags](u16 flag, bool equal) { return flags & flag && !equal; };
  return !wrong(USB_DEVICE_ID_MATCH_INT_CLASS, id.bInterfaceClass == desc.bInterfaceClass) &&
         !wrong(USB_DEVICE_ID_MATCH_INT_SUBCLASS, id.bInterfaceSubClass == desc.bInterfaceSubClass) &&
         !wrong(USB_DEVICE_ID_MATCH_INT_PROTOCOL, id.bInterfaceProtocol == desc.bInterfaceProtocol) &&
         !wrong(USB_DEVICE_ID_MATCH_INT_NUMBER, id.bInterfaceNumber == desc.bInterfaceNumber);
}

// Only the first interface is compared, so the others play no part in the choice of a driver.
bool matches(const usb_device &udev, const usb_device_id &id) {
  return usb_match_one_id(&udev.descriptor, &udev.config.if_desc[0].desc, &id);
}

// Finds an inactive child that matches the device, for example one bound earlier from the device tree.
udevice *find_waiting_child(const udevice *parent, const usb_device &udev) {
  // Active children already belong to a device. The id of the others was set by
  // usb_child_post_bind, or by bind_driver_for in an earlier scan.
  for (udevice &child : children(parent))
    if (!device_active(&child) && matches(udev, parent_plat<usb_dev_plat>(&child)->id)) return &child;
  return nullptr;
}

// Finds the device-tree node for a port. The root hub (port 0) shares its controller's node.
ofnode node_of_port(const udevice *parent, int port) {
  if (!port) return dev_ofnode(parent);
  if (!dev_has_ofnode(parent)) return ofnode_null();
  for (ofnode node : ofnode_subnodes(dev_ofnode(parent))) {
    u32 reg;
    // A node belongs to the port that its "reg" gives: port 2 needs reg = <2>. Nodes without a
    // readable "reg" are passed over.
    if (!ofnode_read_u32(node, "reg", &reg) && int(reg) == port) return node;
  }
  return ofnode_null();
}

// The fallback for devices that no driver matches. Bus 0 and address 10 give
// "generic_bus_0_dev_a", as both numbers are in hex.
int bind_generic(udevice *parent, const usb_device &udev, ofnode node, udevice **devp) {
  char name[40];
  snprintf(name, sizeof name, "generic_bus_%x_dev_%x", dev_seq(udev.controller_dev), udev.devnum);
  HeapPtr<char> copy{strdup(name)};
  if (!copy) return -ENOMEM;
  if (int err = device_bind_driver_to_node(parent, "usb_dev_generic_drv", copy.get(), node, devp)) return err;
  // The device uses the name from now on, so it must outlive this function. Until the binding has
  // succeeded, `copy` still owns it and frees it on an error.
  copy.release();
  device_set_name_alloced(*devp);
  return 0;
}

// The first match wins, in the order of the driver entries and then of their ids. An id without
// flags ends each table. If binding the match fails, no other driver is tried.
int bind_driver_for(udevice *parent, const usb_device &udev, udevice **devp) {
  ofnode node = node_of_port(parent, udev.portnr);
  for (const usb_driver_entry &entry : usb_driver_entry_entries()) {
    for (const usb_device_id *id = entry.match; id->match_flags; id++) {
      if (!matches(udev, *id)) continue;
      const driver *drv = entry.driver;
      if (int err = device_bind_with_driver_data(parent, drv, drv->name, id->driver_info, node, devp)) return err;
      // Stored so that find_waiting_child can recognize the device in a later scan, instead of
      // binding a second one.
      parent_plat<usb_dev_plat>(*devp)->id = *id;
      return 0;
    }
  }
  return bind_generic(parent, udev, node, devp);
}

bool is_hub(const udevice *dev) { return device_get_uclass_id(dev) == UCLASS_USB_HUB; }

}  // namespace

// The device's fields must match in any case. For a vendor-specific device, an id that doesn't
// name the vendor is then accepted only if it asks nothing about the interface.
bool usb_match_one_id(const usb_device_descriptor *desc, const usb_interface_descriptor *int_desc,
                      const usb_device_id *id) {
  if (!device_matches(*desc, *id)) return false;
  // If the device class is vendor-specific, so is the meaning of the interface classes: only drivers that match the
  // vendor may match them.
  if (desc->bDeviceClass == USB_CLASS_VENDOR_SPEC && !(id->match_flags & USB_DEVICE_ID_MATCH_VENDOR))
    return !(id->match_flags & kInterfaceFlags);
  return interface_matches(*int_desc, *id);
}

int usb_scan_device(udevice *parent, int port, usb_device_speed speed, udevice **devp) {
  *devp = nullptr;
  // Lives only during this call. usb_child_pre_probe copies it into the new device while
  // device_probe runs.
  usb_device udev{};
  udev.controller_dev = usb_get_bus(parent);
  if (!udev.controller_dev) return -ENODEV;
  auto *bus = uclass_priv<usb_bus_priv>(udev.controller_dev);
  // next_addr is the last address given out: if it is 3, this device gets 4.
  if (bus->next_addr >= USB_MAX_DEVICE) return -ENOSPC;
  udev.dev = parent;
  udev.speed = speed;
  udev.devnum = bus->next_addr + 1;
  udev.portnr = port;
  // From here on, each return frees what the setup has allocated, until the dismissal at the end
  // leaves it to the probed device's copy.
  ScopeExit release{[&] { usb_free_device(&udev); }};
  // Must come before the matching below, which compares the descriptors. The parent is passed on
  // only if it is a hub, and not, for example, the controller above a root hub.
  if (int err = usb_setup_device(&udev, bus->desc_before_addr, is_hub(parent) ? usb_device_of(parent) : nullptr))
    return err;

  udevice *dev = find_waiting_child(parent, udev);
  bool created = !dev;
  if (created)
    if (int err = bind_driver_for(parent, udev, &dev)) return err;
  auto *known = parent_plat<usb_dev_plat>(dev);
  known->devnum = udev.devnum;
  known->udev = &udev;
  // Counted before the probe, so that devices scanned during it, such as those behind a hub, get
  // other addresses.
  bus->next_addr++;
  int err = device_probe(dev);
  // `udev` is about to go out of scope. The pointer may still be set here if the probe failed
  // before usb_child_pre_probe.
  known->udev = nullptr;
  if (err) {
    bus->next_addr--;
    // A child that existed before the scan stays bound, so that a later scan can find it again.
    if (created) device_unbind(dev);
    return err;
  }
  release.dismiss();
  *devp = dev;
  return 0;
}

// Builds an id from the device tree, by which find_waiting_child can recognize the device. A
// missing property leaves its flag alone and so sets no condition. When bind_driver_for binds the
// device, it replaces this id with that of the driver.
int usb_child_post_bind(udevice *dev) {
  if (!dev_has_ofnode(dev)) return 0;
  usb_device_id &id = parent_plat<usb_dev_plat>(dev)->id;
  u32 value;
  if (!dev_read_u32(dev, "usb,device-class", &value)) {
    id.match_flags |= USB_DEVICE_ID_MATCH_DEV_CLASS;
    id.bDeviceClass = u8(value);
  }
  if (!dev_read_u32(dev, "usb,interface-class", &value)) {
    id.match_flags |= USB_DEVICE_ID_MATCH_INT_CLASS;
    id.bInterfaceClass = u8(value);
  }
  return 0;
}

// During a scan, the device takes over the state that usb_scan_device has set up. In a later probe
// there is none, so it is rebuilt from the bus and the stored address.
int usb_child_pre_probe(udevice *dev) {
  usb_device *udev = usb_device_of(dev);
  auto *known = parent_plat<usb_dev_plat>(dev);
  if (known->udev) {
    *udev = *known->udev;
    known->udev = nullptr;
    // Must follow the copy, whose `dev` is still the parent.
    udev->dev = dev;
    return 0;
  }
  udev->dev = dev;
  udev->controller_dev = usb_get_bus(dev);
  udev->devnum = known->devnum;
  return usb_select_config(udev);
}

// Has no probe function or operations: it only gives devices without a driver of their own a place
// among the others.
DRIVER(usb_dev_generic_drv) = {.name = "usb_dev_generic_drv", .id = UCLASS_USB_DEV_GENERIC};
UCLASS_DRIVER(usb_dev_generic) = {.name = "usb_dev_generic", .id = UCLASS_USB_DEV_GENERIC};

}  // namespace tarn
