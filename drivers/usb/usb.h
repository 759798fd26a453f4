// USB: the host stack and firmware download.
#pragma once

#include "lib/bytes.h"

namespace tarn {

struct cmd_tbl;

// As a device describes itself to the host.
struct usb_device_descriptor {
  u8 bLength, bDescriptorType;
  le16 bcdUSB;
  u8 bDeviceClass, bDeviceSubClass, bDeviceProtocol, bMaxPacketSize0;
  le16 idVendor, idProduct, bcdDevice;
  u8 iManufacturer, iProduct, iSerialNumber, bNumConfigurations;
};
static_assert(sizeof(usb_device_descriptor) == 18);

int usb_init();
int usb_stop();

int dfu_write_by_name(const char *dfu_entity_name, void *addr, uint len, const char *interface, const char *devstring);
int do_dfu(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]);

}  // namespace tarn
