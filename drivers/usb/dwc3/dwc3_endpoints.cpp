// The controller's endpoints: commands to them, switching them on and off, and stalling them.
#include <algorithm>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/panic/bug.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Drives the endpoints through commands, each of which is written to registers and then polled
// until the controller drops its active bit. Enabling an endpoint is a chain of such commands,
// after which it is marked as enabled both in `flags` and in the controller; disabling removes the
// requests first and then clears both marks. The operations offered to gadget drivers check
// arguments and flags and keep the endpoint's name in step, then call the functions with leading
// underscores, which do the work. `flags` ties these together: it decides whether requests are
// accepted and records stalls.
constexpr int kCommandPolls = 500;
constexpr u32 kFirstBulkResource = 2;  // the control endpoint uses transfer resources 0 and 1

template <class Condition>
int await_command(Condition still_active) {
  // Waits about 500 microseconds at most. The condition is tested before the first delay, so a
  // command that finishes at once costs no wait.
  for (int i = 0; i < kCommandPolls; i++) {
    if (!still_active()) return 0;
    udelay(1);
  }
  return -ETIMEDOUT;
}

// Sends kStartConfiguration before endpoint 0 or the first other endpoint of a configuration is set up.
int start_new_config(dwc3_ep *dep) {
  dwc3 *dwc = dep->dwc;
  // Endpoint 1 is the other half of the control endpoint and is covered by the command sent for
  // endpoint 0.
  if (dep->number == 1) return 0;
  if (dep->number == 0) return dwc3_send_gadget_ep_cmd(dwc, 0, Dwc3Command::kStartConfiguration, {});
  // One command serves all endpoints of a configuration, so later ones skip it. It goes to
  // endpoint 0's registers, whichever endpoint is being enabled.
  if (dwc->start_config_issued) return 0;
  dwc->start_config_issued = true;
  u32 command = Dwc3Command::with_argument(Dwc3Command::kStartConfiguration, kFirstBulkResource);
  return dwc3_send_gadget_ep_cmd(dwc, 0, command, {});
}

int set_ep_config(dwc3_ep *dep, const usb_endpoint_descriptor *desc, bool ignore) {
  using Config = Dwc3EndpointConfig;
  usb_endpoint_type type = usb_endpoint_xfer_type(desc);
  dwc3_ep_params params{};
  params.param0 = Config::type(type) | Config::max_packet(desc->wMaxPacketSize) | Config::ignore_sequence(ignore);
  // The burst field holds the count less one, so `maxburst` must be at least 1 at SuperSpeed.
  if (dep->dwc->gadget.speed == USB_SPEED_SUPER) params.param0 |= Config::burst(dep->endpoint.maxburst - 1);
  // IN endpoint n uses FIFO n: physical endpoint 5 is IN endpoint 2 and gets FIFO 2.
  if (dep->direction) params.param0 |= Config::fifo(dep->number / 2);
  params.param1 = Config::transfer_complete | Config::transfer_not_ready | Config::number(dep->number);
  if (type != USB_ENDPOINT_XFER_CONTROL) params.param1 |= Config::transfer_in_progress;
  if (desc->bInterval) {
    params.param1 |= Config::interval(desc->bInterval - 1);
    // The descriptor gives the interval as an exponent: a `bInterval` of 4 means 2^3 = 8
    // microframes. It is capped at 16, which gives 32768 and keeps the shift in range.
    dep->interval = 1u << (std::min<u32>(desc->bInterval, 16) - 1);
  }
  return dwc3_send_gadget_ep_cmd(dep->dwc, dep->number, Dwc3Command::kSetConfiguration, params);
}

// Makes the last block of an isochronous endpoint's pool a link back to the first.
void close_ring(dwc3_ep *dep) {
  // The link takes one block, which leaves 31 of the 32 for data.
  dwc3_trb *link = &dep->trb_pool[DWC3_TRB_NUM - 1];
  ulong first = ulong(dep->trb_pool);
  *link = {
      .bpl = u32(first), .bph = u32(first >> 32), .ctrl = Dwc3Trb::type(DWC3_TRB_LINK) | Dwc3Trb::owned_by_hardware};
}

const char *type_suffix(usb_endpoint_type type) {
  // Indexed by the transfer type, so the order must follow the values of `usb_endpoint_type`.
  constexpr const char *kSuffixes[] = {"-control", "-isoc", "-bulk", "-int"};
  return kSuffixes[type];
}

void set_enabled(dwc3_ep *dep, bool enabled) {
  Mmio regs = dep->dwc->regs;
  u32 bit = 1u << dep->number;
  if (enabled) regs.set_bits(Dwc3Device::endpoints_enabled, bit);
  else regs.clear_bits(Dwc3Device::endpoints_enabled, bit);
}

int dwc3_gadget_ep_enable(usb_ep *ep, const usb_endpoint_descriptor *desc) {
  if (!ep || !desc || desc->bDescriptorType != USB_DT_ENDPOINT || !desc->wMaxPacketSize) return -EINVAL;
  dwc3_ep *dep = to_dwc3_ep(ep);
  if (dep->flags & EP_ENABLED) {
    printf("%s is already enabled\n", dep->name);
    return 0;
  }
  // The suffix is appended to the plain name, giving for instance "ep1in-bulk". If enabling fails,
  // the name is rebuilt, as otherwise the next attempt would append a second suffix.
  strlcat(dep->name, type_suffix(usb_endpoint_xfer_type(desc)), sizeof(dep->name));
  int error = __dwc3_gadget_ep_enable(dep, desc, false);
  if (error) dwc3_name_endpoint(dep);
  return error;
}

int dwc3_gadget_ep_disable(usb_ep *ep) {
  if (!ep) return -EINVAL;
  dwc3_ep *dep = to_dwc3_ep(ep);
  if (!(dep->flags & EP_ENABLED)) {
    printf("%s is already disabled\n", dep->name);
    return 0;
  }
  dwc3_name_endpoint(dep);
  return __dwc3_gadget_ep_disable(dep);
}

int dwc3_gadget_ep_queue(usb_ep *ep, usb_request *request) {
  dwc3_ep *dep = to_dwc3_ep(ep);
  dwc3_request *req = to_dwc3_request(request);
  if (!(dep->flags & EP_ENABLED)) return -ESHUTDOWN;
  // A request is tied to the endpoint that allocated it and can't be queued at another.
  if (req->dep != dep) {
    printf("request %p belongs to '%s'\n", request, req->dep->name);
    return -EINVAL;
  }
  return __dwc3_gadget_ep_queue(dep, req);
}

int dwc3_gadget_ep_set_halt(usb_ep *ep, int value) { return __dwc3_gadget_ep_set_halt(to_dwc3_ep(ep), value, false); }

}  // namespace

constinit const usb_ep_ops dwc3_gadget_ep_ops = {
    .enable = dwc3_gadget_ep_enable,
    .disable = dwc3_gadget_ep_disable,
    .alloc_request = dwc3_gadget_ep_alloc_request,
    .free_request = dwc3_gadget_ep_free_request,
    .queue = dwc3_gadget_ep_queue,
    .dequeue = dwc3_gadget_ep_dequeue,
    .set_halt = dwc3_gadget_ep_set_halt,
    .set_wedge = dwc3_gadget_ep_set_wedge,
};

int dwc3_send_gadget_ep_cmd(dwc3 *dwc, uint ep, u32 cmd, const dwc3_ep_params &params) {
  Dwc3Command registers{ep};
  // The parameters must be in place before the command is written, because the active bit makes
  // the controller start on it.
  dwc->regs.write(registers.parameter(0), params.param0);
  dwc->regs.write(registers.parameter(1), params.param1);
  dwc->regs.write(registers.parameter(2), params.param2);
  dwc->regs.write(registers.command(), cmd | Dwc3Command::kActive);
  return await_command([&] { return dwc->regs.read(registers.command()) & Dwc3Command::kActive; });
}

int dwc3_send_gadget_generic_command(dwc3 *dwc, u32 cmd, u32 param) {
  dwc->regs.write(Dwc3Device::generic_parameter, param);
  dwc->regs.write(Dwc3Device::generic_command, cmd | Dwc3Device::generic_active);
  return await_command([&] { return dwc->regs.get(Dwc3Device::generic_active); });
}

void dwc3_name_endpoint(dwc3_ep *dep) {
  snprintf(dep->name, sizeof(dep->name), "ep%d%s", dep->number >> 1, dep->direction ? "in" : "out");
}

int __dwc3_gadget_ep_enable(dwc3_ep *dep, const usb_endpoint_descriptor *desc, bool ignore) {
  // An endpoint that is already enabled only has its configuration sent again; its resource, flags
  // and ring are left alone.
  bool is_new = !(dep->flags & EP_ENABLED);
  if (is_new)
    if (int error = start_new_config(dep)) return error;
  if (int error = set_ep_config(dep, desc, ignore)) return error;
  if (!is_new) return 0;

  if (int error = dwc3_send_gadget_ep_cmd(dep->dwc, dep->number, Dwc3Command::kSetTransferResource, {.param0 = 1}))
    return error;
  // Only the pointer is kept, so the descriptor must stay valid until the endpoint is disabled.
  dep->endpoint.desc = desc;
  dep->type = usb_endpoint_xfer_type(desc);
  dep->flags |= EP_ENABLED;
  set_enabled(dep, true);
  // This needs `type`, which is set just above.
  if (is_isochronous(dep)) close_ring(dep);
  return 0;
}

int __dwc3_gadget_ep_disable(dwc3_ep *dep) {
  dwc3_remove_requests(dep);
  // Clearing a stall is never refused as busy, and it has to happen while `flags` still shows the
  // stall.
  if (dep->flags & EP_STALL) __dwc3_gadget_ep_set_halt(dep, false, false);
  set_enabled(dep, false);
  dep->endpoint.desc = nullptr;
  dep->type = USB_ENDPOINT_XFER_CONTROL;
  dep->flags = 0;
  return 0;
}

usb_request *dwc3_gadget_ep_alloc_request(usb_ep *ep) {
  auto req = HeapPtr<dwc3_request>::zeroed();
  if (!req) return nullptr;
  req->dep = to_dwc3_ep(ep);
  // Callers see only the embedded request. `dwc3_gadget_ep_free_request` finds the enclosing
  // object from it, so a request must be freed through that function.
  return &req.release()->request;
}

void dwc3_gadget_ep_free_request(usb_ep *, usb_request *req) { free(to_dwc3_request(req)); }

int __dwc3_gadget_ep_set_halt(dwc3_ep *dep, int value, int protocol) {
  dwc3 *dwc = dep->dwc;
  if (is_isochronous(dep)) {
    dev_err(dwc->dev, "%s is of Isochronous type\n", dep->name);
    return -EINVAL;
  }
  // For an OUT endpoint a running transfer alone doesn't count, only requests that wait or are in
  // progress.
  bool is_busy =
      (dep->direction && dep->flags & EP_BUSY) || !list_empty(&dep->req_queued) || !list_empty(&dep->request_list);
  // Stalling would cut off data that is still to be moved, so the caller gets -EAGAIN and may
  // retry. With `protocol` set, the stall goes ahead regardless.
  if (value && !protocol && is_busy) return -EAGAIN;
  u32 command = value ? Dwc3Command::kSetStall : Dwc3Command::kClearStall;
  if (int error = dwc3_send_gadget_ep_cmd(dwc, dep->number, command, {})) {
    dev_err(dwc->dev, "failed to %s STALL on %s\n", value ? "set" : "clear", dep->name);
    return error;
  }
  // The flags change only after the controller has accepted the command. Clearing a stall also
  // ends a wedge.
  if (value) dep->flags |= EP_STALL;
  else dep->flags &= ~(EP_STALL | EP_WEDGE);
  return 0;
}

int dwc3_gadget_ep_set_wedge(usb_ep *ep) {
  dwc3_ep *dep = to_dwc3_ep(ep);
  dep->flags |= EP_WEDGE;
  // Physical endpoints 0 and 1 are the control endpoint, where a stall also has to prepare for the
  // next setup packet.
  return dep->number < 2 ? __dwc3_gadget_ep0_set_halt(ep, true) : __dwc3_gadget_ep_set_halt(dep, true, false);
}

}  // namespace tarn
