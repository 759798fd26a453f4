// A gadget made of functions: configurations hold functions, functions bring interfaces and endpoints. The composite
// layer answers the standard control requests from their descriptors, and passes the others to the function concerned.
#pragma once

#include "drivers/usb/gadget/gadget.h"

namespace tarn {

struct usb_composite_dev;
struct usb_configuration;

struct usb_string {
  u8 id;          // given out by usb_string_id()
  const char *s;  // UTF-8
};

struct usb_gadget_strings {
  u16 language;         // LANGID
  usb_string *strings;  // ends with an entry whose `s` is null
};

// A list of descriptors of any type, ended by a null pointer.
using usb_descriptor_list = const void *const *;
inline const usb_descriptor_header *header_of(const void *descriptor) {
  return static_cast<const usb_descriptor_header *>(descriptor);
}

constexpr usb_endpoint_descriptor usb_bulk_endpoint(u8 direction, u16 packet, u8 interval = 0) {
  return {.bLength = sizeof(usb_endpoint_descriptor),
          .bDescriptorType = USB_DT_ENDPOINT,
          .bEndpointAddress = direction,
          .bmAttributes = USB_ENDPOINT_XFER_BULK,
          .wMaxPacketSize = packet,
          .bInterval = interval};
}

struct usb_function {
  const char *name;
  usb_gadget_strings *const *strings;  // ended by a null pointer; may be null
  // The descriptors for each speed: the interface, its endpoints, and so on. Null if the function doesn't support the
  // speed.
  usb_descriptor_list descriptors;  // full speed
  usb_descriptor_list hs_descriptors;
  usb_descriptor_list ss_descriptors;
  usb_configuration *config;
  // `set_alt` and `disable` are required, the others are optional. Negative results are errors.
  int (*bind)(usb_configuration *config, usb_function *f);
  void (*unbind)(usb_configuration *config, usb_function *f);
  int (*set_alt)(usb_function *f, uint interface, uint alt);  // the host selects a configuration or alternate setting
  int (*get_alt)(usb_function *f, uint interface);
  void (*disable)(usb_function *f);
  int (*setup)(usb_function *f, const devrequest *ctrl);
  void (*suspend)(usb_function *f);
  void (*resume)(usb_function *f);
  list_head list;
  u32 endpoints;  // bit n: OUT endpoint n, bit 16 + n: IN endpoint n
};

constexpr int MAX_CONFIG_INTERFACES = 16;

struct usb_configuration {
  usb_gadget_strings *const *strings;
  usb_descriptor_list descriptors;  // sent before those of the functions
  int (*bind)(usb_configuration *config);
  void (*unbind)(usb_configuration *config);
  int (*setup)(usb_configuration *config, const devrequest *ctrl);
  u8 bConfigurationValue, iConfiguration, bmAttributes, bMaxPower;
  usb_composite_dev *cdev;
  list_head list;
  list_head functions;
  u8 next_interface_id;
  // Whether any function has descriptors for this speed.
  bool highspeed : 1;
  bool fullspeed : 1;
  bool superspeed : 1;
  usb_function *interface[MAX_CONFIG_INTERFACES];
};

struct usb_composite_driver {
  const char *name;
  const usb_device_descriptor *dev;
  usb_gadget_strings *const *strings;
  usb_device_speed max_speed;
  int (*bind)(usb_composite_dev *cdev);
  int (*unbind)(usb_composite_dev *cdev);
  void (*disconnect)(usb_composite_dev *cdev);
  void (*suspend)(usb_composite_dev *cdev);
  void (*resume)(usb_composite_dev *cdev);
};

// The gadget while it is bound to a controller.
struct usb_composite_dev {
  usb_gadget *gadget;
  // The request for answers on endpoint 0; its buffer has `bufsiz` bytes. Its `complete`, `zero` and `length` are reset
  // before each control request is handled.
  usb_request *req;
  u32 bufsiz;
  usb_configuration *config;  // chosen by the host, or null
  le16 qw_sign[7];
  u8 b_vendor_code;
  usb_configuration *os_desc_config;
  bool use_os_string : 1;
  bool suspended : 1;
  usb_device_descriptor desc;
  list_head configs;
  usb_composite_driver *driver;
  u8 next_string_id;
};

[[nodiscard]] int usb_composite_register(usb_composite_driver *driver);
void usb_composite_unregister(usb_composite_driver *driver);

// --- While binding ---

[[nodiscard]] int usb_add_config(usb_composite_dev *cdev, usb_configuration *config);
[[nodiscard]] int usb_add_function(usb_configuration *config, usb_function *f);
// These return the next free number, or -ENODEV if there is none left.
[[nodiscard]] int usb_interface_id(usb_configuration *config, usb_function *f);
[[nodiscard]] int usb_string_id(usb_composite_dev *cdev);
// Returns a free endpoint that suits the full-speed descriptor, or null if there is none. Sets the descriptor's address
// and, for bulk endpoints, its packet size. The caller claims the endpoint by setting its `driver_data`.
usb_ep *usb_ep_autoconfig(usb_gadget *gadget, usb_endpoint_descriptor *desc);
// Claims an endpoint for `owner`. `descriptors` describes it for each speed, the slowest first; all of them get its
// address. Returns null if there is no suitable endpoint left.
usb_ep *usb_claim_endpoint(usb_gadget *gadget, std::span<usb_endpoint_descriptor> descriptors, void *owner);
void usb_ep_autoconfig_reset(usb_gadget *gadget);

// --- Answering control requests ---

// Answers with the first `length` bytes of the control request's buffer, but no more than the host has asked for.
[[nodiscard]] int composite_answer(usb_composite_dev *cdev, const devrequest *ctrl, int length);

// --- Descriptors ---

// Copies descriptors to `buf`. Returns their total size, or -EINVAL if they don't fit.
[[nodiscard]] int usb_descriptor_fillbuf(ByteSpan buf, usb_descriptor_list src);
// Writes the string descriptor for `id` to `buf`, which must have 256 bytes; id 0 gives the table's language. Returns
// the descriptor's length, or -EINVAL.
[[nodiscard]] int usb_gadget_get_string(const usb_gadget_strings *table, int id, u8 *buf);

}  // namespace tarn
