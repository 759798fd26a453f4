// The pin-control class.
#include "error_codes.h"
#include "pinctrl.h"

namespace tarn {

// There is no pin controller yet that could apply a state.
int pinctrl_select_state(udevice *dev, const char *statename) { return -ENOSYS; }

}  // namespace tarn
