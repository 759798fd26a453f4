#include "download/g_dnl.h"

#include <cstring>
#include <utility>

#include "board/board.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env_attributes.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr u16 kVendorId = 0x1209;
constexpr u16 kProductId = 3;           // the default; g_dnl_bind_fixup() may change it
constexpr u16 kDeviceRelease = 0x0200;  // by which flashing tools recognise the board
constexpr char kProduct[] = "USB download gadget";

enum { kManufacturerString, kProductString, kSerialString, kStringCount };

constinit usb_device_descriptor device_desc = {
    .bLength = sizeof(usb_device_descriptor),
    .bDescriptorType = USB_DT_DEVICE,
    .bcdUSB = 0x0200,
    .idVendor = kVendorId,
    .idProduct = kProductId,
    .bcdDevice = kDeviceRelease,
    .bNumConfigurations = 1,
};

char g_dnl_serial[256];
constinit usb_string g_dnl_string_defs[kStringCount + 1] = {{0, "Corvanetics"}, {0, kProduct}, {0, g_dnl_serial}, {}};
constinit usb_gadget_strings g_dnl_string_tab = {0x0409, g_dnl_string_defs};
constinit usb_gadget_strings *g_dnl_composite_strings[] = {&g_dnl_string_tab, nullptr};

bool g_dnl_detach_request;
bool port_in_use;  // a script sent by a host could try to start a second gadget

extern usb_composite_driver g_dnl_driver;

int g_dnl_do_config(usb_configuration *config) {
  for (const g_dnl_bind_callback &callback : g_dnl_bind_callbacks_entries())
    if (!strcmp(callback.usb_function_name, g_dnl_driver.name)) return callback.fptr(config);
  return -ENODEV;
}

int add_configuration(usb_composite_dev *cdev) {
  auto config = HeapPtr<usb_configuration>::zeroed();
  if (!config) return -ENOMEM;
  config->bind = g_dnl_do_config;
  config->bConfigurationValue = 1;
  config->iConfiguration = 2;
  config->bmAttributes = USB_CONFIG_ATT_ONE | USB_CONFIG_ATT_SELFPOWER;
  if (usb_add_config(cdev, config.get())) return -ENOMEM;
  config.release();  // freed with the composite device
  return 0;
}

int take_string_id(usb_composite_dev *cdev, int string, u8 *descriptor_field) {
  int id = usb_string_id(cdev);
  if (id < 0) return id;
  *descriptor_field = g_dnl_string_defs[string].id = u8(id);
  return 0;
}

int g_dnl_bind(usb_composite_dev *cdev) {
  if (int error = take_string_id(cdev, kManufacturerString, &device_desc.iManufacturer)) return error;
  if (int error = take_string_id(cdev, kProductString, &device_desc.iProduct)) return error;
  if (int error = g_dnl_bind_fixup(&device_desc, g_dnl_driver.name)) return error;
  g_dnl_string_defs[kSerialString].id = device_desc.iSerialNumber = 0;
  if (*g_dnl_serial)
    if (int error = take_string_id(cdev, kSerialString, &device_desc.iSerialNumber)) return error;
  return add_configuration(cdev);
}

constinit usb_composite_driver g_dnl_driver = {
    .dev = &device_desc,
    .strings = g_dnl_composite_strings,
    .max_speed = USB_SPEED_SUPER,
    .bind = g_dnl_bind,
};

int on_serialno(const char *, const char *value, env_op, int) {
  g_dnl_set_serialnumber(value);
  return 0;
}
ENV_CALLBACK(serialno, on_serialno);

}  // namespace

int g_dnl_register(const char *name) {
  g_dnl_driver.name = name;
  int error = usb_composite_register(&g_dnl_driver);
  if (error) printf("%s: failed!, error: %d\n", __func__, error);
  return error;
}

void g_dnl_unregister() { usb_composite_unregister(&g_dnl_driver); }

void g_dnl_set_product(const char *s) { g_dnl_string_defs[kProductString].s = s ? s : kProduct; }

void g_dnl_set_serialnumber(const char *s) { strlcpy(g_dnl_serial, s ? s : "", sizeof(g_dnl_serial)); }

bool g_dnl_detach() { return g_dnl_detach_request; }
void g_dnl_trigger_detach() { g_dnl_detach_request = true; }
void g_dnl_clear_detach() { g_dnl_detach_request = false; }

int g_dnl_board_usb_cable_connected() { return -EOPNOTSUPP; }

int DownloadGadget::initialize() {
  if (port_in_use) return -EBUSY;
  int error = usb_gadget_initialize(controller_);
  port_in_use = initialized_ = !error;
  return error;
}

int DownloadGadget::start(const char *function) {
  int error = g_dnl_register(function);
  started_ = !error;
  return error;
}

void DownloadGadget::stop() {
  if (std::exchange(started_, false)) g_dnl_unregister();
  if (!std::exchange(initialized_, false)) return;
  usb_gadget_release(controller_);
  port_in_use = false;
}

}  // namespace tarn
