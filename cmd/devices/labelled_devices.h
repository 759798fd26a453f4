// What the commands for LEDs and buttons have in common.
#pragma once

#include <cstring>
#include <span>

#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {

using StateNames = std::span<const char *const>;

// Returns the state or error that a driver has reported, or -EINVAL if there is no name for the state.
inline int known_state(int state, StateNames names) { return state < int(names.size()) ? state : -EINVAL; }

// Prints the label and the state of each device, without probing it. `Plat` is the type of the class's platform data,
// which contains the label.
template <class Plat>
int list_labelled_devices(uclass_id id, int (*get_state)(udevice *dev), StateNames names) {
  uclass *uc;
  if (uclass_get(id, &uc)) return CMD_RET_SUCCESS;
  for (udevice &dev : devices(uc)) {
    const char *label = uclass_plat<Plat>(&dev)->label;
    if (!label) continue;
    int state = device_active(&dev) ? known_state(get_state(&dev), names) : 0;
    printf("%-15s ", label);
    if (!device_active(&dev)) printf("<inactive>\n");
    else if (state < 0) printf("Error %d\n", state);
    else printf("%s\n", names[state]);
  }
  return CMD_RET_SUCCESS;
}

}  // namespace tarn
