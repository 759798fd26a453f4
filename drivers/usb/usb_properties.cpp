// Reads the role, speed and PHY interface of a USB controller from its device-tree node.
#include "drivers/usb/usb_properties.h"

#include <cstring>
#include <span>

#include "devicetree/ofnode.h"

namespace tarn {
namespace {

// Indexed by the values of the enums.
constexpr const char *kRoles[] = {"", "host", "peripheral", "otg"};
// The order must follow usb_device_speed, where super speed comes after wireless. The first entry
// only fills the slot of the unknown value.
constexpr const char *kSpeeds[] = {"UNKNOWN",  "low-speed",   "full-speed",      "high-speed",
                                   "wireless", "super-speed", "super-speed-plus"};
constexpr const char *kPhyInterfaces[] = {"", "utmi", "utmi_wide", "ulpi", "serial", "hsic"};

// The position of the matching string becomes the enum value: "peripheral" is entry 2 of kRoles,
// hence USB_DR_MODE_PERIPHERAL. A table and its enum must therefore change together.
template <class Value>
Value read_name(ofnode node, const char *property, std::span<const char *const> names) {
  // A null text skips the loop and so gives 0, the same as a string that matches no entry.
  const char *text = ofnode_read_string(node, property);
  for (size_t i = 0; text && i < names.size(); i++)
    if (!strcmp(text, names[i])) return Value(i);
  return Value(0);
}

}  // namespace

usb_dr_mode usb_get_dr_mode(ofnode node) { return read_name<usb_dr_mode>(node, "dr_mode", kRoles); }
usb_dr_mode usb_get_role_switch_default_mode(ofnode node) {
  return read_name<usb_dr_mode>(node, "role-switch-default-mode", kRoles);
}
usb_device_speed usb_get_maximum_speed(ofnode node) {
  return read_name<usb_device_speed>(node, "maximum-speed", kSpeeds);
}
usb_phy_interface usb_get_phy_mode(ofnode node) {
  return read_name<usb_phy_interface>(node, "phy_type", kPhyInterfaces);
}

}  // namespace tarn
