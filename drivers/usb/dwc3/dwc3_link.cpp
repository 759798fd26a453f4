// The state of the link to the host: saving power, waking the host, and test signals.
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Device = Dwc3Device;

int await_link(dwc3 *dwc, auto condition) {
  constexpr int kPolls = 9999;
  for (int i = 0; i < kPolls; i++) {
    if (condition()) return 0;
    udelay(5);
  }
  return -ETIMEDOUT;
}

int dwc3_gadget_set_link_state(dwc3 *dwc, dwc3_link_state state) {
  if (dwc->revision >= kRelease194a) {
    if (int error = await_link(dwc, [&] { return !dwc->regs.get(Device::not_ready); })) return error;
    dwc->regs.set(Device::link_request, state);
    return 0;
  }
  dwc->regs.set(Device::link_request, state);
  return await_link(dwc, [&] { return dwc->regs.get(Device::link) == state; });
}

bool leaves_power_saving(const dwc3 *dwc, dwc3_link_state next) {
  return next == DWC3_LINK_U0 && (dwc->link_state == DWC3_LINK_U1 || dwc->link_state == DWC3_LINK_U2);
}

// Disables the link states U1 and U2 until all transfers have ended. Only for releases before 1.83a.
void keep_awake(dwc3 *dwc) {
  u32 control = dwc->regs.read(Device::control);
  if (!dwc->u1u2) dwc->u1u2 = control & Device::u1u2_enables.mask();
  dwc->regs.write(Device::control, control & ~Device::u1u2_enables.mask());
}

}  // namespace

void dwc3_tell_driver(dwc3 *dwc, void (*usb_gadget_driver::*callback)(usb_gadget *)) {
  if (dwc->gadget_driver && dwc->gadget_driver->*callback) (dwc->gadget_driver->*callback)(&dwc->gadget);
}

void dwc3_link_changed(dwc3 *dwc, dwc3_link_state next) {
  bool hibernates = dwc->regs.get(Dwc3Parameters::power_optimisation) == Dwc3Parameters::kHibernation;
  if (dwc->revision < kRelease250a && !hibernates && dwc->link_state == DWC3_LINK_U3 && next == DWC3_LINK_RESUME)
    return;
  if (dwc->revision < kRelease183a && leaves_power_saving(dwc, next)) {
    keep_awake(dwc);
    dwc->link_state = next;
    return;
  }
  if (next == DWC3_LINK_U2 || next == DWC3_LINK_U3) dwc3_tell_driver(dwc, &usb_gadget_driver::suspend);
  if (next == DWC3_LINK_RESUME) dwc3_tell_driver(dwc, &usb_gadget_driver::resume);
  dwc->link_state = next;
}

int dwc3_gadget_wakeup(usb_gadget *gadget) {
  constexpr int kReads = 1000;
  dwc3 *dwc = gadget_to_dwc(gadget);
  u32 link = dwc->regs.get(Device::link);
  if (dwc->regs.get(Device::connected_speed) == DWC3_SUPER_SPEED) return -EINVAL;
  if (link != DWC3_LINK_U3 && link != DWC3_LINK_RX_DET) return -EINVAL;
  if (int error = dwc3_gadget_set_link_state(dwc, DWC3_LINK_RECOVERY)) {
    dev_err(dwc->dev, "failed to put link in Recovery\n");
    return error;
  }
  if (dwc->revision < kRelease194a) dwc->regs.set(Device::link_request, 0);
  for (int i = 0; i < kReads; i++)
    if (dwc->regs.get(Device::link) == DWC3_LINK_U0) return 0;
  dev_err(dwc->dev, "failed to send remote wakeup\n");
  return -EINVAL;
}

int dwc3_gadget_set_test_mode(dwc3 *dwc, int mode) {
  constexpr int kFirst = 1, kLast = 5;
  if (mode < kFirst || mode > kLast) return -EINVAL;
  dwc->regs.set(Device::test_mode, u32(mode));
  return 0;
}

}  // namespace tarn
