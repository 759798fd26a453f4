// The pin-control class.
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"

namespace tarn {

// There is no pin controller yet that could apply a state.
int pinctrl_select_state(udevice *dev, const char *statename) { return -ENOSYS; }

}  // namespace tarn
