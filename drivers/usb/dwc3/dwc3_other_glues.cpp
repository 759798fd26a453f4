// The wrappers of other makers' SoCs.
#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "dwc3_glue.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct TiWrapper {
  static constexpr Reg32 utmi{0x84}, utmi_am437x{0x504};
  static constexpr u32 kModeBit = 1u << 31;
  static constexpr u32 kLevels = 0x1a;  // to be cleared before the levels of a role are set
  static constexpr u32 kHostLevels = 0x204, kDeviceLevels = 0x216;
};

struct Imx8mpWrapper {
  static constexpr Reg32 features{0x0}, polarity{0x4};
  static constexpr Field permanently_attached{features, 23, 22};
  static constexpr Bit port_power_control{features, 12};
  static constexpr Bit over_current_active_low{polarity, 16}, power_active_low{polarity, 17};
};

}  // namespace

void dwc3_ti_glue_configure(udevice *wrapper, int, usb_dr_mode mode) {
  Mmio regs{plat<dwc3_glue_data>(wrapper)->regs};
  const Reg32 utmi = device_is_compatible(wrapper, "ti,am437x-dwc3") ? TiWrapper::utmi_am437x : TiWrapper::utmi;
  bool utmi_mode_1 = dev_read_u32_default(wrapper, "utmi-mode", 0) == 1;
  bool fixed_role = mode == USB_DR_MODE_HOST || mode == USB_DR_MODE_PERIPHERAL;
  if (!utmi_mode_1 || fixed_role) regs.set_bits(utmi, TiWrapper::kModeBit);
  u32 levels = utmi_mode_1 && mode == USB_DR_MODE_HOST ? TiWrapper::kHostLevels : TiWrapper::kDeviceLevels;
  regs.write(utmi, (regs.read(utmi) & ~TiWrapper::kLevels) | levels);
}

void dwc3_imx8mp_glue_configure(udevice *wrapper, int, usb_dr_mode) {
  using Wrapper = Imx8mpWrapper;
  Mmio regs{dev_read_addr_index(wrapper, 1)};
  auto says = [=](const char *property) { return dev_read_bool(wrapper, property); };
  regs.set(Wrapper::permanently_attached, says("fsl,permanently-attached") ? 3 : 0);
  regs.set(Wrapper::port_power_control, !says("fsl,disable-port-power-control"));
  regs.set(Wrapper::over_current_active_low, says("fsl,over-current-active-low"));
  regs.set(Wrapper::power_active_low, says("fsl,power-active-low"));
}

int dwc3_rk_glue_get_ctrl_dev(udevice *wrapper, ofnode *node) {
  *node = dev_ofnode(wrapper);
  return ofnode_valid(*node) ? 0 : -EINVAL;
}

}  // namespace tarn
