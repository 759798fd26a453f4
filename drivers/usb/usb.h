// Definitions of the USB standard for both hosts and devices: speeds, requests and descriptors. The host stack is in
// drivers/usb/host.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// Describes the structures and codes that cross the USB bus between a host and a device. A control
// transfer starts with a devrequest, whose request code has a meaning only together with the type
// bits of requesttype. Descriptors then arrive as a chain of little-endian records, each starting
// with its length and type. The structures mirror the bytes on the wire, so their sizes are
// asserted, and the inline functions take apart the packed fields of an endpoint.
struct cmd_tbl;

enum usb_device_speed : int {
  USB_SPEED_UNKNOWN,
  USB_SPEED_LOW,
  USB_SPEED_FULL,
  USB_SPEED_HIGH,
  USB_SPEED_WIRELESS,
  USB_SPEED_SUPER,
  USB_SPEED_SUPER_PLUS,
};

// The first packet of a control transfer.
struct devrequest {
  u8 requesttype, request;
  // The length counts the bytes of the data stage; with 0 there is none.
  le16 value, index, length;
};
static_assert(sizeof(devrequest) == 8);

// Parts of devrequest::requesttype: direction, type and recipient.
enum usb_request_type : u8 {
  // Three of these values are zero, so test the type and recipient by masking and comparing. For
  // example, 0xa3 is USB_DIR_IN | USB_TYPE_CLASS | USB_RECIP_OTHER.
  USB_DIR_OUT = 0x00,
  USB_DIR_IN = 0x80,  // also in endpoint addresses: from the device to the host
  USB_TYPE_STANDARD = 0x00,
  USB_TYPE_CLASS = 0x20,
  USB_TYPE_VENDOR = 0x40,
  USB_TYPE_MASK = 0x60,
  USB_RECIP_DEVICE = 0x00,
  USB_RECIP_INTERFACE = 0x01,
  USB_RECIP_ENDPOINT = 0x02,
  USB_RECIP_OTHER = 0x03,  // a port of a hub
  USB_RECIP_MASK = 0x1f,
};

enum usb_standard_request : u8 {
  USB_REQ_GET_STATUS = 0,
  USB_REQ_CLEAR_FEATURE = 1,
  USB_REQ_SET_FEATURE = 3,
  USB_REQ_SET_ADDRESS = 5,
  USB_REQ_GET_DESCRIPTOR = 6,
  USB_REQ_SET_DESCRIPTOR = 7,
  USB_REQ_GET_CONFIGURATION = 8,
  USB_REQ_SET_CONFIGURATION = 9,
  USB_REQ_GET_INTERFACE = 10,
  USB_REQ_SET_INTERFACE = 11,
  // The value 12 occurs twice; the type bits, standard or class, tell the two requests apart.
  USB_REQ_SYNCH_FRAME = 12,
  USB_REQ_SET_HUB_DEPTH = 12,  // class request of SuperSpeed hubs
  USB_REQ_SET_SEL = 48,
  USB_REQ_SET_ISOCH_DELAY = 49,
};

// Features of devices and endpoints that SET_FEATURE and CLEAR_FEATURE name.
enum usb_feature : u16 {
  USB_ENDPOINT_HALT = 0,
  USB_DEVICE_REMOTE_WAKEUP = 1,
  USB_DEVICE_TEST_MODE = 2,
};

// GET_DESCRIPTOR carries this type in the high byte of value and an index in the low byte: string
// 2 is 0x0302.
enum usb_descriptor_type : u8 {
  USB_DT_DEVICE = 1,
  USB_DT_CONFIG = 2,
  USB_DT_STRING = 3,
  USB_DT_INTERFACE = 4,
  USB_DT_ENDPOINT = 5,
  USB_DT_DEVICE_QUALIFIER = 6,
  USB_DT_OTHER_SPEED_CONFIG = 7,
  USB_DT_BOS = 15,
  USB_DT_DEVICE_CAPABILITY = 16,
  USB_DT_HUB = 0x29,
  USB_DT_SS_HUB = 0x2a,
  USB_DT_SS_ENDPOINT_COMP = 48,
};

enum usb_class_code : u8 {
  USB_CLASS_PER_INTERFACE = 0,
  USB_CLASS_AUDIO = 1,
  USB_CLASS_COMM = 2,
  USB_CLASS_HID = 3,
  USB_CLASS_PRINTER = 7,
  USB_CLASS_MASS_STORAGE = 8,
  USB_CLASS_HUB = 9,
  USB_CLASS_CDC_DATA = 10,
  USB_CLASS_APP_SPEC = 0xfe,
  USB_CLASS_VENDOR_SPEC = 0xff,
};

// The start shared by all descriptors. Stepping by bLength passes over unknown types, but a loop
// must reject a length below 2 or it may never advance.
struct usb_descriptor_header {
  u8 bLength, bDescriptorType;
};

struct usb_device_descriptor {
  u8 bLength, bDescriptorType;
  le16 bcdUSB;
  // bMaxPacketSize0 is byte 7, so the first 8 bytes are enough to learn the packet size of
  // endpoint 0.
  u8 bDeviceClass, bDeviceSubClass, bDeviceProtocol, bMaxPacketSize0;
  le16 idVendor, idProduct, bcdDevice;
  u8 iManufacturer, iProduct, iSerialNumber, bNumConfigurations;
};
static_assert(sizeof(usb_device_descriptor) == 18);

struct usb_qualifier_descriptor {
  u8 bLength, bDescriptorType;
  le16 bcdUSB;
  u8 bDeviceClass, bDeviceSubClass, bDeviceProtocol, bMaxPacketSize0, bNumConfigurations, bRESERVED;
};
static_assert(sizeof(usb_qualifier_descriptor) == 10);

struct usb_config_descriptor {
  u8 bLength, bDescriptorType;
  // Counts this descriptor and the interface and endpoint descriptors behind it, so a host can
  // read 9 bytes first and then the whole.
  le16 wTotalLength;
  u8 bNumInterfaces, bConfigurationValue, iConfiguration, bmAttributes, bMaxPower;
};
static_assert(sizeof(usb_config_descriptor) == 9);

enum usb_config_attributes : u8 {
  USB_CONFIG_ATT_ONE = 0x80,
  USB_CONFIG_ATT_SELFPOWER = 0x40,
  USB_CONFIG_ATT_WAKEUP = 0x20,
};

struct usb_interface_descriptor {
  u8 bLength, bDescriptorType;
  u8 bInterfaceNumber, bAlternateSetting, bNumEndpoints;
  u8 bInterfaceClass, bInterfaceSubClass, bInterfaceProtocol, iInterface;
};
static_assert(sizeof(usb_interface_descriptor) == 9);

enum usb_endpoint_type : u8 {
  USB_ENDPOINT_XFER_CONTROL,
  USB_ENDPOINT_XFER_ISOC,
  USB_ENDPOINT_XFER_BULK,
  USB_ENDPOINT_XFER_INT,
};
// The direction is bit 7 of the same byte: address 0x81 is endpoint 1, IN.
constexpr u8 USB_ENDPOINT_NUMBER_MASK = 0x0f;
constexpr u8 USB_ENDPOINT_XFERTYPE_MASK = 0x03;

struct usb_endpoint_descriptor {
  u8 bLength, bDescriptorType;
  u8 bEndpointAddress, bmAttributes;
  le16 wMaxPacketSize;
  u8 bInterval;
};
static_assert(sizeof(usb_endpoint_descriptor) == 7);

inline u8 usb_endpoint_num(const usb_endpoint_descriptor *ep) {
  return ep->bEndpointAddress & USB_ENDPOINT_NUMBER_MASK;
}
inline bool usb_endpoint_dir_in(const usb_endpoint_descriptor *ep) { return ep->bEndpointAddress & USB_DIR_IN; }
inline usb_endpoint_type usb_endpoint_xfer_type(const usb_endpoint_descriptor *ep) {
  return usb_endpoint_type(ep->bmAttributes & USB_ENDPOINT_XFERTYPE_MASK);
}

// Follows an endpoint's descriptor at super speed.
struct usb_ss_ep_comp_descriptor {
  u8 bLength, bDescriptorType;
  // bMaxBurst is one less than the number of packets: 0 means 1.
  u8 bMaxBurst, bmAttributes;
  le16 wBytesPerInterval;
};
static_assert(sizeof(usb_ss_ep_comp_descriptor) == 6);

}  // namespace tarn
