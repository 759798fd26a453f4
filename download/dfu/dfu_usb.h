// Firmware download over USB (DFU 1.1): the protocol's function, and the loop that serves a host.
#pragma once

#include "lib/types.h"

namespace tarn {

constexpr u32 DFU_USB_BUFSIZ = 4096;  // of one block

// Runs a download function on a device controller until the host says goodbye or the user presses Ctrl-C. Returns 0 or
// an error. The list of alternates must exist.
[[nodiscard]] int run_usb_dnl_gadget(int usbctrl_index, const char *usb_dnl_gadget);

struct dfu_entity;
// What the host has sent completely; the loop brings it to the medium.
extern dfu_entity *dfu_defer_flush;

// All of the "dfu" command but the reading of its words: builds the list, serves, and begins anew when a script has
// changed the list.
[[nodiscard]] int serve_dfu(int controller, const char *interface, const char *devstr);

}  // namespace tarn
