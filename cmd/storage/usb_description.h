// What the "usb" command prints about devices.
#pragma once

namespace tarn {

struct udevice;
struct usb_device;

void usb_show_tree();
void usb_show_all();  // every device in full
void usb_display_device(usb_device *udev);
// Finds a device by its index, which is one less than its USB address. Returns null if there is none.
usb_device *usb_find_device(int number);

}  // namespace tarn
