// Push-buttons. They hang on GPIO lines, which are not driven yet.
#include "drivers/button/button.h"
#include "lib/error_codes.h"

namespace tarn {

int button_get_by_label(const char *label, udevice **devp) { return -ENODEV; }
int button_get_state(udevice *dev) { return -ENOSYS; }

}  // namespace tarn
