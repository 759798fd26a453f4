// Light-emitting diodes, found by their label.
#pragma once

namespace tarn {

struct udevice;

enum led_state_t : int { LEDST_OFF, LEDST_ON, LEDST_TOGGLE, LEDST_COUNT };

// The data that the class keeps for each LED.
struct led_uc_plat {
  const char *label;
  led_state_t default_state;  // LEDST_COUNT: none
};

struct led_ops {
  int (*set_state)(udevice *dev, led_state_t state);
  int (*get_state)(udevice *dev);
};

[[nodiscard]] int led_get_by_label(const char *label, udevice **devp);
int led_set_state(udevice *dev, led_state_t state);
int led_get_state(udevice *dev);  // a led_state_t or an error

}  // namespace tarn
