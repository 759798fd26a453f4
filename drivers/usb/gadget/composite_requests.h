// What the files of the composite layer share.
#pragma once

#include "drivers/usb/gadget/composite.h"

namespace tarn {

[[nodiscard]] int composite_setup(usb_gadget *gadget, const devrequest *ctrl);
// The default callback of the control request; does nothing.
void composite_setup_complete(usb_ep *ep, usb_request *req);

// Activates the configuration with that number; 0 only deactivates the current one.
[[nodiscard]] int set_config(usb_composite_dev *cdev, uint number);

// These write into the control request's buffer and return the length of the answer or a negative error.
[[nodiscard]] int get_descriptor(usb_composite_dev *cdev, const devrequest *ctrl);
[[nodiscard]] int get_string(usb_composite_dev *cdev, u16 language, int id);

inline auto configurations(const usb_composite_dev *cdev) {
  return list_range<&usb_configuration::list>(&cdev->configs);
}
inline auto functions(const usb_configuration *config) { return list_range<&usb_function::list>(&config->functions); }

inline usb_descriptor_list function_descriptors(const usb_function *f, usb_device_speed speed) {
  return speed >= USB_SPEED_SUPER ? f->ss_descriptors : speed == USB_SPEED_HIGH ? f->hs_descriptors : f->descriptors;
}

// The bit for an endpoint in usb_function::endpoints.
constexpr u32 endpoint_bit(u8 address) { return 1u << ((address & 0x80) >> 3 | (address & 0x0f)); }

// The value for bMaxPower. It is at least 1, because a device must not claim that it needs no power at all.
inline u8 power_units(const usb_configuration *config) { return config->bMaxPower ? config->bMaxPower : 1; }

}  // namespace tarn
