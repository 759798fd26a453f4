// Firmware download over USB (DFU 1.1): the USB function, and the loop that serves the host. storage/dfu/dfu.h explains
// what alternates are.
#pragma once

#include "lib/types.h"

namespace tarn {

constexpr u32 DFU_USB_BUFSIZ = 4096;  // the largest block, in bytes

// Runs a download function on a USB device controller until the host detaches the board, the user presses Ctrl-C, or
// the list of alternates must be rebuilt. The list must exist. Returns 0, or another value after printing a message.
[[nodiscard]] int run_usb_dnl_gadget(int usbctrl_index, const char *usb_dnl_gadget);

struct dfu_entity;
// The alternate whose data has been received completely and is still being written to the medium by the loop, or null.
extern dfu_entity *dfu_defer_flush;

// Does the work of the "dfu" command: builds the list of alternates and serves the host. Starts again with a new list
// if a received script may have changed it.
[[nodiscard]] int serve_dfu(int controller, const char *interface, const char *devstr);

}  // namespace tarn
