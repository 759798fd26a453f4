// Hubs: the one built into each controller and those plugged in.
#pragma once

#include "drivers/usb/host/usb_host.h"

namespace tarn {

struct usb_hub_descriptor {
  u8 bLength, bDescriptorType, bNbrPorts;
  le16 wHubCharacteristics;
  u8 bPwrOn2PwrGood;  // in units of 2 ms
  u8 bHubContrCurrent;
};
static_assert(sizeof(usb_hub_descriptor) == 7);

// The status of a port, as a hub sends it.
struct usb_port_status {
  le16 wPortStatus, wPortChange;
};

enum usb_port_status_bits : u16 {
  USB_PORT_STAT_CONNECTION = 0x0001,
  USB_PORT_STAT_ENABLE = 0x0002,
  USB_PORT_STAT_SUSPEND = 0x0004,
  USB_PORT_STAT_OVERCURRENT = 0x0008,
  USB_PORT_STAT_RESET = 0x0010,
  USB_PORT_STAT_POWER = 0x0100,
  USB_PORT_STAT_LOW_SPEED = 0x0200,
  USB_PORT_STAT_HIGH_SPEED = 0x0400,
  USB_PORT_STAT_SUPER_SPEED = 0x0600,
  USB_PORT_STAT_SPEED = 0x0600,
};

enum usb_port_change_bits : u16 {
  USB_PORT_STAT_C_CONNECTION = 0x0001,
  USB_PORT_STAT_C_ENABLE = 0x0002,
  USB_PORT_STAT_C_OVERCURRENT = 0x0008,
  USB_PORT_STAT_C_RESET = 0x0010,
  USB_PORT_STAT_C_BH_RESET = 0x0020,
};

enum usb_port_feature : u16 {
  USB_PORT_FEAT_ENABLE = 1,
  USB_PORT_FEAT_SUSPEND = 2,
  USB_PORT_FEAT_RESET = 4,
  USB_PORT_FEAT_POWER = 8,
  USB_PORT_FEAT_C_CONNECTION = 16,
  USB_PORT_FEAT_C_ENABLE = 17,
  USB_PORT_FEAT_C_SUSPEND = 18,
  USB_PORT_FEAT_C_OVER_CURRENT = 19,
  USB_PORT_FEAT_C_RESET = 20,
  USB_PORT_FEAT_TEST = 21,
  USB_PORT_FEAT_C_BH_PORT_RESET = 29,
};

// Request types for hubs and for their ports.
constexpr u8 USB_RT_HUB = USB_TYPE_CLASS | USB_RECIP_DEVICE, USB_RT_PORT = USB_TYPE_CLASS | USB_RECIP_OTHER;

// Transaction translator: the part of a high-speed hub that speaks to slower devices.
struct usb_tt {
  bool multi;       // one for each port
  uint think_time;  // in ns
};

// The class's data for each hub.
struct usb_hub_device {
  usb_device *pusb_dev;
  usb_hub_descriptor desc;
  ulong connect_timeout, query_delay;  // absolute times, in ms
  u8 overcurrent_count[255];           // by port
  int hub_depth;                       // hubs between this one and the root hub; -1 for the root hub
  usb_tt tt;
};

bool usb_hub_is_root_hub(const udevice *hub);
[[nodiscard]] int usb_get_port_status(usb_device *hub, int port, usb_port_status *status);
// Returns false if a port on the path to the device reports that it is no longer enabled.
bool usb_is_connected(const usb_device *udev);
int usb_set_port_feature(usb_device *hub, int port, int feature);
int usb_clear_port_feature(usb_device *hub, int port, int feature);
[[nodiscard]] int usb_get_hub_descriptor(usb_device *hub, void *data, int size);
[[nodiscard]] int usb_hub_port_connect_change(usb_device *hub, int port_index);

}  // namespace tarn
