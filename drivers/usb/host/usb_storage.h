// USB disks, each unit of which is a block device of the interface "usb".
#pragma once

namespace tarn {

int usb_stor_info();          // lists them; 1 when there are none
int usb_stor_scan(int mode);  // prints their number; 0 when there are any, else -1
void usb_stor_reset();        // they are all gone

}  // namespace tarn
