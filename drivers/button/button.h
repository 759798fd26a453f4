// Push-buttons, found by their label.
#pragma once

namespace tarn {

struct udevice;

enum button_state_t : int { BUTTON_OFF, BUTTON_ON, BUTTON_COUNT };

int button_get_by_label(const char *label, udevice **devp);
int button_get_state(udevice *dev);  // a button_state_t or an error

}  // namespace tarn
