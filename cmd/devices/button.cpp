// The "button" command: shows the states of push-buttons. Scripts can use it as a condition.
#include "drivers/button/button.h"

#include "labelled_devices.h"

namespace tarn {
namespace {

constexpr const char *kStates[] = {"off", "on"};

int do_button(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  const char *label = argv[1];
  if (!strncmp(label, "list", 4))
    return list_labelled_devices<button_uc_plat>(UCLASS_BUTTON, button_get_state, kStates);
  udevice *dev;
  if (int error = button_get_by_label(label, &dev)) {
    printf("Button '%s' not found (err=%d)\n", label, error);
    return CMD_RET_FAILURE;
  }
  int state = known_state(button_get_state(dev), kStates);
  if (state >= 0) printf("%s\n", kStates[state]);
  return state == BUTTON_ON ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

}  // namespace

COMMAND(button) = {
    .name = "button",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_button,
    .usage = "manage buttons",
    .help =
        "<button_label> \tGet button state\n"
        "button list\t\tShow a list of buttons",
};

}  // namespace tarn
