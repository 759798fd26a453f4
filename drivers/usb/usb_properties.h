// Properties of device-tree nodes that all USB controllers share.
#pragma once

#include "devicetree/ofnode_handle.h"
#include "drivers/usb/usb.h"

namespace tarn {

enum usb_dr_mode : int { USB_DR_MODE_UNKNOWN, USB_DR_MODE_HOST, USB_DR_MODE_PERIPHERAL, USB_DR_MODE_OTG };

enum usb_phy_interface : int {
  USBPHY_INTERFACE_MODE_UNKNOWN,
  USBPHY_INTERFACE_MODE_UTMI,
  USBPHY_INTERFACE_MODE_UTMIW,
  USBPHY_INTERFACE_MODE_ULPI,
  USBPHY_INTERFACE_MODE_SERIAL,
  USBPHY_INTERFACE_MODE_HSIC,
};

// These return 0 for an unknown string or a missing property.
usb_dr_mode usb_get_dr_mode(ofnode node);
usb_dr_mode usb_get_role_switch_default_mode(ofnode node);
usb_device_speed usb_get_maximum_speed(ofnode node);
usb_phy_interface usb_get_phy_mode(ofnode node);

}  // namespace tarn
