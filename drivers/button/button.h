// Push-buttons, found by their label.
#pragma once

namespace tarn {

struct udevice;

enum button_state_t : int { BUTTON_OFF, BUTTON_ON, BUTTON_COUNT };

// The class's data of a button. A device that only groups buttons has no label.
struct button_uc_plat {
  const char *label;
};

struct button_ops {
  int (*get_state)(udevice *dev);
  int (*get_code)(udevice *dev);  // the key code that an input event would carry
};

[[nodiscard]] int button_get_by_label(const char *label, udevice **devp);
int button_get_state(udevice *dev);  // a button_state_t or an error

}  // namespace tarn
