// The standard requests that concern the controller itself: address, state, power saving, halted endpoints.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/panic/bug.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Device = Dwc3Device;

// These are wValue selectors of SET_FEATURE and CLEAR_FEATURE, whose meaning depends on the
// recipient: 0 is function suspend for an interface but halt for an endpoint. So they are compared
// after the recipient has been decoded.
constexpr u16 kU1Enable = 48, kU2Enable = 49, kFunctionSuspend = 0;

void dwc3_ep0_status_cmpl(usb_ep *, usb_request *) {}

// The driver's answer is passed on unchanged, so it can be USB_GADGET_DELAYED_STATUS as well as 0
// or an error.
int delegate(dwc3 *dwc, const devrequest *ctrl) { return dwc->gadget_driver->setup(&dwc->gadget, ctrl); }

// get_status and set_sel share this one request and setup_buf, so a second call before the first
// has completed would overwrite it. For data from the host, complete is the first point at which
// the buffer holds it.
int queue_own_request(dwc3 *dwc, u32 length, void (*complete)(usb_ep *ep, usb_request *req)) {
  usb_request &request = dwc->ep0_usb_req.request;
  request.buf = dwc->setup_buf;
  request.length = length;
  request.zero = false;
  request.complete = complete;
  usb_ep *ep0 = dwc->gadget.ep0;
  return ep0->ops->queue(ep0, &request);
}

// Returns the endpoint that wIndex names, or null if it doesn't exist or is disabled.
dwc3_ep *dwc3_wIndex_to_dep(const dwc3 *dwc, u16 index) {
  // Each endpoint number has two slots, the even one for OUT and the odd one for IN: wIndex 0x81
  // gives 1 << 1 | 1 = 3, and 0x02 gives 4.
  uint number = (index & USB_ENDPOINT_NUMBER_MASK) << 1 | (index & USB_DIR_IN ? 1 : 0);
  dwc3_ep *dep = dwc->eps[number];
  return dep && dep->flags & EP_ENABLED ? dep : nullptr;
}

int device_status(const dwc3 *dwc) {
  int status = dwc->is_selfpowered;
  if (dwc->speed != DWC3_SUPER_SPEED) return status;
  // U1 and U2 are reported at SuperSpeed only, in bits 2 and 3. A self-powered device with just U1
  // enabled answers 1 | 1 << 2 = 5.
  return status | dwc->regs.get(Device::initiate_u1) << 2 | dwc->regs.get(Device::initiate_u2) << 3;
}

int get_status(dwc3 *dwc, const devrequest *ctrl) {
  int status = 0;
  switch (ctrl->requesttype & USB_RECIP_MASK) {
    case USB_RECIP_DEVICE: status = device_status(dwc); break;
    case USB_RECIP_INTERFACE: break;
    case USB_RECIP_ENDPOINT: {
      const dwc3_ep *dep = dwc3_wIndex_to_dep(dwc, ctrl->index);
      if (!dep) return -EINVAL;
      status = dep->flags & EP_STALL ? 1 : 0;
      break;
    }
    default: return -EINVAL;
  }
  // The answer is a 16-bit value, low byte first. The flags used here all lie in the low byte.
  dwc->setup_buf[0] = u8(status);
  dwc->setup_buf[1] = 0;
  // The host may ask for less than the two bytes, and must not be sent more than wLength.
  return queue_own_request(dwc, std::min<u32>(2, ctrl->length), dwc3_ep0_status_cmpl);
}

int handle_device_feature(dwc3 *dwc, const devrequest *ctrl, bool set) {
  switch (u16(ctrl->value)) {
    case USB_DEVICE_REMOTE_WAKEUP: return 0;
    case USB_DEVICE_TEST_MODE:
      // Test mode can be set but not cleared by a request. The high byte of wIndex selects the
      // mode and the low byte must be 0, so 0x0400 selects mode 4.
      if (!set || ctrl->index & 0xff) return -EINVAL;
      dwc->test_mode_nr = ctrl->index >> 8;
      dwc->test_mode = true;  // entered after the status stage
      return 0;
    case kU1Enable:
    case kU2Enable:
      if (dwc->gadget.state != USB_STATE_CONFIGURED || dwc->speed != DWC3_SUPER_SPEED) return -EINVAL;
      dwc->regs.set(ctrl->value == kU1Enable ? Device::initiate_u1 : Device::initiate_u2, set);
      return 0;
    default: return -EINVAL;
  }
}

int handle_endpoint_feature(dwc3 *dwc, const devrequest *ctrl, bool set) {
  dwc3_ep *dep = dwc3_wIndex_to_dep(dwc, ctrl->index);
  if (ctrl->value != USB_ENDPOINT_HALT || !dep) return -EINVAL;
  // A wedged endpoint stays halted, yet the host is told that its request succeeded.
  if (!set && dep->flags & EP_WEDGE) return 0;
  return __dwc3_gadget_ep_set_halt(dep, set, true) ? -EINVAL : 0;
}

int dwc3_ep0_handle_feature(dwc3 *dwc, const devrequest *ctrl, bool set) {
  switch (ctrl->requesttype & USB_RECIP_MASK) {
    case USB_RECIP_DEVICE: return handle_device_feature(dwc, ctrl, set);
    case USB_RECIP_INTERFACE: return ctrl->value == kFunctionSuspend ? 0 : -EINVAL;
    case USB_RECIP_ENDPOINT: return handle_endpoint_feature(dwc, ctrl, set);
    default: return -EINVAL;
  }
}

int set_address(dwc3 *dwc, const devrequest *ctrl) {
  constexpr u16 kLastAddress = 127;
  if (ctrl->value > kLastAddress || dwc->gadget.state == USB_STATE_CONFIGURED) return -EINVAL;
  dwc->regs.set(Device::address, ctrl->value);
  // Address 0 takes the device back to the default state.
  usb_gadget_set_state(&dwc->gadget, ctrl->value ? USB_STATE_ADDRESS : USB_STATE_DEFAULT);
  return 0;
}

int set_config(dwc3 *dwc, const devrequest *ctrl) {
  // Read before the driver runs, because the old state decides below whether this is the step from
  // addressed to configured.
  usb_device_state state = dwc->gadget.state;
  if (state != USB_STATE_ADDRESS && state != USB_STATE_CONFIGURED) return -EINVAL;
  dwc->start_config_issued = false;
  int result = delegate(dwc, ctrl);
  // A delayed status is no failure: the gadget's state is left alone for now, but a first
  // configuration already lets the link accept U1 and U2.
  if (result && result != USB_GADGET_DELAYED_STATUS) return result;
  if (!ctrl->value) {
    if (!result) usb_gadget_set_state(&dwc->gadget, USB_STATE_ADDRESS);
  } else if (state == USB_STATE_ADDRESS) {
    if (!result) usb_gadget_set_state(&dwc->gadget, USB_STATE_CONFIGURED);
    dwc->regs.set_bits(Device::control, Device::accept_u1 | Device::accept_u2);
  }
  return result;
}

// How long it takes to leave the link states U1 and U2: for the whole system (sel), and for the path to the host (pel).
struct ExitLatencies {
  u8 u1sel, u1pel;
  le16 u2sel, u2pel;
};
static_assert(sizeof(ExitLatencies) == 6);

void dwc3_ep0_set_sel_cmpl(usb_ep *ep, usb_request *req) {
  constexpr u32 kLongest = 125;
  // A failed or short transfer leaves the earlier latencies in place.
  if (req->status || req->actual < sizeof(ExitLatencies)) return;
  dwc3 *dwc = to_dwc3_ep(ep)->dwc;
  ExitLatencies latencies;
  memcpy(&latencies, req->buf, sizeof(latencies));
  dwc->u1sel = latencies.u1sel;
  dwc->u1pel = latencies.u1pel;
  dwc->u2sel = latencies.u2sel;
  dwc->u2pel = latencies.u2pel;

  // If the host has enabled both states, the latency of U1 is used; with neither, the parameter is
  // 0. A latency above 125 is also sent as 0, so 125 is kept and 126 is not.
  u32 parameter = dwc->regs.get(Device::initiate_u1) ? dwc->u1pel : dwc->regs.get(Device::initiate_u2) ? dwc->u2pel : 0;
  if (parameter > kLongest) parameter = 0;
  warn_on(dwc3_send_gadget_generic_command(dwc, Device::kSetPeriodicParameter, parameter));
}

int set_sel(dwc3 *dwc, const devrequest *ctrl) {
  if (dwc->gadget.state == USB_STATE_DEFAULT) return -EINVAL;
  if (ctrl->length != sizeof(ExitLatencies)) {
    dev_err(dwc->dev, "Set SEL should be 6 bytes, got %d\n", int(ctrl->length));
    return -EINVAL;
  }
  // Six bytes are expected, but the request covers a whole packet, because the controller wants
  // OUT buffers in multiples of the packet size. The completion function checks how much arrived.
  return queue_own_request(dwc, dwc->gadget.ep0->maxpacket, dwc3_ep0_set_sel_cmpl);
}

int set_isoch_delay(dwc3 *dwc, const devrequest *ctrl) {
  if (ctrl->index || ctrl->length) return -EINVAL;
  dwc->isoch_delay = ctrl->value;
  return 0;
}

}  // namespace

// Requests that touch controller state are handled here, and the rest go to the bound driver.
// SET_CONFIGURATION and SET_INTERFACE need both: the controller's state is prepared first, then
// the driver decides.
int dwc3_ep0_std_request(dwc3 *dwc, const devrequest *ctrl) {
  switch (ctrl->request) {
    case USB_REQ_GET_STATUS: return get_status(dwc, ctrl);
    case USB_REQ_CLEAR_FEATURE: return dwc3_ep0_handle_feature(dwc, ctrl, false);
    case USB_REQ_SET_FEATURE: return dwc3_ep0_handle_feature(dwc, ctrl, true);
    case USB_REQ_SET_ADDRESS: return set_address(dwc, ctrl);
    case USB_REQ_SET_CONFIGURATION: return set_config(dwc, ctrl);
    case USB_REQ_SET_INTERFACE:
      dwc->start_config_issued = false;  // the function enables its endpoints again, which takes new resources
      return delegate(dwc, ctrl);
    case USB_REQ_SET_SEL: return set_sel(dwc, ctrl);
    case USB_REQ_SET_ISOCH_DELAY: return set_isoch_delay(dwc, ctrl);
    default: return delegate(dwc, ctrl);
  }
}

}  // namespace tarn
