// The pin-control class. Each group of settings in a pin controller's node becomes a device, too, so that it can be
// found through references such as "pinctrl-0".
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Gives a device to each settings node below a pin controller when the controller is bound, and
// finds those devices again when a state is selected. A state name becomes a number N, the
// property "pinctrl-N" becomes a list of phandles, and the settings device behind each phandle is
// applied by the nearest pin controller above it. The remaining functions pass queries to
// operations that a driver may leave out.
const pinctrl_ops *operations(const udevice *dev) { return driver_ops<pinctrl_ops>(dev); }

int pinctrl_post_bind(udevice *dev) {
  // The other functions use the table without a null check, so a controller that has none must
  // fail here.
  if (!operations(dev)) return -EINVAL;
  if (!dev_has_ofnode(dev)) return 0;
  bool pre_reloc_only = !(gd->flags & GD_FLG_RELOC);
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    if (pre_reloc_only && !ofnode_pre_reloc(node)) continue;
    constexpr int kPropertyNotFound = -1;  // the flat-tree library's code
    int length = 0;
    if (ofnode_get_property(node, "compatible", &length)) continue;
    // A settings node normally has no "compatible"; only another error ends the binding.
    if (length != kPropertyNotFound) return length;
    if (ofnode_read_bool(node, "gpio-controller")) continue;
    const char *name = ofnode_get_name(node);
    if (!name) return -EINVAL;
    if (int err = device_bind_driver_to_node(dev, "pinconfig", name, node, nullptr)) return err;
  }
  return 0;
}

int apply(udevice *config) {
  // The search starts at the device itself and climbs, so settings may sit several levels below
  // their controller.
  udevice *controller = config;
  while (controller && device_get_uclass_id(controller) != UCLASS_PINCTRL) controller = dev_get_parent(controller);
  if (!controller) {
    dev_err(config, "could not find pctldev\n");
    return -EINVAL;
  }
  auto set_state = operations(controller)->set_state;
  return set_state ? set_state(controller, config) : -ENOSYS;
}

int state_number(udevice *dev, const char *name) {
  int number = dev_read_stringlist_search(dev, "pinctrl-names", name);
  if (number >= 0) return number;
  char *end;
  // A name that isn't listed may still be a plain number: "1" gives 1, while "sleep" leaves unread
  // characters and gives -ENOSYS.
  ulong parsed = dectoul(name, &end);
  return *end ? -ENOSYS : int(parsed);
}

}  // namespace

int pinctrl_select_state(udevice *dev, const char *statename) {
  constexpr const char *kFunction = "pinctrl_select_state_full";
  if (!dev_has_ofnode(dev)) return 0;
  int number = state_number(dev, statename);
  if (number < 0) return number;
  char property[32];
  snprintf(property, sizeof property, "pinctrl-%d", number);
  int size;
  auto *phandles = static_cast<const be32 *>(dev_read_prop(dev, property, &size));
  if (!phandles) return -ENOSYS;

  // The property holds big-endian cells and its size is in bytes, so 8 bytes are two phandles.
  for (u32 phandle : std::span(phandles, size / sizeof *phandles)) {
    udevice *config;
    if (int err = uclass_get_device_by_phandle_id(UCLASS_PINCONFIG, phandle, &config))
      dev_warn(dev, "%s: uclass_get_device_by_phandle_id: err=%d\n", kFunction, err);
    else if (int err = apply(config)) dev_warn(dev, "%s: pinctrl_config_one: err=%d\n", kFunction, err);
  }
  return 0;
}

int pinctrl_get_pins_count(udevice *dev) {
  auto get = operations(dev)->get_pins_count;
  return get ? get(dev) : -ENOSYS;
}

int pinctrl_get_pin_name(udevice *dev, int selector, char *buf, int size) {
  auto get = operations(dev)->get_pin_name;
  if (!get) return -ENOSYS;
  // The copy matters because a driver may reuse its string for the next pin. Longer names are cut
  // to fit.
  strlcpy(buf, get(dev, selector), size);
  return 0;
}

int pinctrl_get_pin_muxing(udevice *dev, int selector, char *buf, int size) {
  auto get = operations(dev)->get_pin_muxing;
  return get ? get(dev, selector, buf, size) : -ENOSYS;
}

UCLASS_DRIVER(pinctrl) = {
    .name = "pinctrl",
    .id = UCLASS_PINCTRL,
    .post_bind = pinctrl_post_bind,
    .flags = UCF_SEQ_ALIAS,
};
UCLASS_DRIVER(pinconfig) = {.name = "pinconfig", .id = UCLASS_PINCONFIG};
DRIVER(pinconfig) = {.name = "pinconfig", .id = UCLASS_PINCONFIG};

}  // namespace tarn
