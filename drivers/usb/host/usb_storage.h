// USB disks, each unit of which is a block device of the interface "usb".
#pragma once

namespace tarn {

int usb_stor_info();          // lists them; returns 1 if there are none
int usb_stor_scan(int mode);  // prints their number; returns 0 if there are any, else -1
void usb_stor_reset();        // called when all of them have been removed
void usb_stor_flush();        // called before they may lose their power

}  // namespace tarn
