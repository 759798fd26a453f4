// Verified boot for embedded: methods that keep their firmware in an area of a medium, and requests that a kernel image
// makes of the loader.
#pragma once

#include "devicetree/ofnode_handle.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

// Walk the boot methods of this kind without probing them; null at the end.
int vbe_find_first_device(udevice **devp);
int vbe_find_next_device(udevice **devp);

// What the medium says about the installed firmware.
struct simple_state {
  char fw_version[256];
  u32 fw_vernum;  // major number in the upper half
};
[[nodiscard]] int vbe_simple_read_state(udevice *dev, simple_state *state);
[[nodiscard]] int vbe_simple_fixup_node(ofnode node, const simple_state *state);

}  // namespace tarn
