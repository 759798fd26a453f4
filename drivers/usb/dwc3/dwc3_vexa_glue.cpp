// The wrapper of this SoC: the system controller must be told whether the port supports SuperSpeed.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "dwc3_glue.h"

namespace tarn {
namespace {

struct Usb3DualRole {
  static constexpr Reg32 control{0};  // at the offset given in the device tree
  static constexpr Field usb2_only{control, 4, 3};
  static constexpr u32 kUsb2Only = 3;
};

// Resets the controller after its setting has changed.
void pulse_resets(udevice *wrapper) {
  auto *glue = plat<dwc3_glue_data>(wrapper);
  if (int error = reset_assert_bulk(&glue->resets)) {
    dev_err(wrapper, "reset_assert_bulk error: %d\n", error);
    return;
  }
  if (int error = reset_deassert_bulk(&glue->resets)) dev_err(wrapper, "reset_deassert_bulk error: %d\n", error);
}

}  // namespace

void dwc3_vexa_glue_configure(udevice *wrapper, int, usb_dr_mode) {
  regmap *map = syscon_regmap_lookup_by_phandle(wrapper, "zq,syscfg");
  if (is_error(map)) {
    dev_err(wrapper, "unable to find regmap\n");
    return;
  }
  int phys = ofnode_count_phandle_with_args(dev_read_first_subnode(wrapper), "phys", "#phy-cells", 0);
  if (phys <= 0) {
    dev_err(wrapper, "unable to find phys\n");
    return;
  }
  bool usb2_only = phys == 1;
  dev_info(wrapper, "configured in %s mode\n", usb2_only ? "usb2" : "usb3");
  u32 offset;
  if (int error = dev_read_u32_index(wrapper, "zq,syscfg", 1, &offset)) {
    dev_err(wrapper, "Can't get sysconfig usb3drcr offset (%d)\n", error);
    return;
  }
  u32 value = Usb3DualRole::usb2_only(usb2_only ? Usb3DualRole::kUsb2Only : 0);
  if (int error = regmap_update_bits(map, offset, Usb3DualRole::usb2_only.mask(), value)) {
    dev_err(wrapper, "regmap_write error: %d\n", error);
    return;
  }
  pulse_resets(wrapper);
}

}  // namespace tarn
