// What the "usb" command prints about devices.
#pragma once

namespace tarn {

struct udevice;
struct usb_device;

void usb_show_tree();
void usb_show_all();  // every device in full
void usb_display_device(usb_device *udev);
// The device with the address `number` + 1, or null.
usb_device *usb_find_device(int number);

}  // namespace tarn
