// The "led" command: shows and switches light-emitting diodes.
#include "drivers/led/led.h"

#include "labelled_devices.h"

namespace tarn {
namespace {

constexpr const char *kStates[] = {"off", "on", "toggle"};

int show_led(udevice *dev, const char *label) {
  printf("LED '%s': ", label);
  int state = known_state(led_get_state(dev), kStates);
  if (state < 0) return state;
  printf("%s\n", kStates[state]);
  return 0;
}

// Accepts abbreviations. Ignores unknown words.
int switch_led(udevice *dev, const char *word) {
  for (int state = LEDST_OFF; state < LEDST_COUNT; state++)
    if (!strncmp(kStates[state], word, strlen(word))) return led_set_state(dev, led_state_t(state));
  return 0;
}

int do_led(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  const char *label = argv[1];
  if (!strncmp(label, "list", 4)) return list_labelled_devices<led_uc_plat>(UCLASS_LED, led_get_state, kStates);
  udevice *dev;
  if (int error = led_get_by_label(label, &dev)) {
    printf("LED '%s' not found (err=%d)\n", label, error);
    return CMD_RET_FAILURE;
  }
  int error = argc > 2 ? switch_led(dev, argv[2]) : show_led(dev, label);
  if (error >= 0) return CMD_RET_SUCCESS;
  printf("LED '%s' operation failed (err=%d)\n", label, error);
  return CMD_RET_FAILURE;
}

}  // namespace

COMMAND(led) = {
    .name = "led",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_led,
    .usage = "manage LEDs",
    .help =
        "<led_label> on|off|toggle\tChange LED state\n"
        "led <led_label>\tGet LED state\n"
        "led list\t\tshow a list of LEDs",
};

}  // namespace tarn
