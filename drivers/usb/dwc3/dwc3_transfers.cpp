// Transfers on all endpoints except the control endpoint. When the host wants to transfer data, the controller reports
// that; the oldest request then gets a transfer block, and a transfer is started with it. Only isochronous endpoints
// give the controller several blocks at a time.
#include "common/console/log.h"
#include "common/panic/bug.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kLinkSlot = DWC3_TRB_NUM - 1;

void move_to(list_head *list, dwc3_request *req) {
  list_del(&req->request.list);
  list_add_tail(&req->request.list, list);
}

u32 next_slot(u32 slot) { return slot + 1 == kLinkSlot ? 0 : slot + 1; }

// Finds the slot for the next request: the next one in the ring of an isochronous endpoint, otherwise always the first
// one. Returns false if the ring is full.
bool take_slot(dwc3_ep *dep, bool starting, u32 *slot) {
  if (!is_isochronous(dep)) {
    *slot = 0;
    return true;
  }
  if (starting) dep->free_slot = dep->busy_slot = 1;
  else if (next_slot(dep->free_slot) == dep->busy_slot) return false;
  *slot = dep->free_slot;
  dep->free_slot = next_slot(dep->free_slot);
  return true;
}

u32 trb_control(const dwc3_ep *dep, const usb_request &request) {
  u32 control = Dwc3Trb::interrupt_on_completion(!request.no_interrupt) | Dwc3Trb::owned_by_hardware;
  if (!is_isochronous(dep)) return control | Dwc3Trb::type(DWC3_TRB_NORMAL) | Dwc3Trb::last;
  return control | Dwc3Trb::type(DWC3_TRB_ISOCHRONOUS_FIRST) | Dwc3Trb::continue_on_short | Dwc3Trb::interrupt_on_short;
}

// Gives the oldest waiting request a transfer block.
void dwc3_prepare_trbs(dwc3_ep *dep, bool starting) {
  dwc3_request *req = first_request(&dep->request_list);
  u32 slot;
  if (!req || !take_slot(dep, starting, &slot)) return;
  move_to(&dep->req_queued, req);
  req->trb = &dep->trb_pool[slot];
  refresh_from_device(req->trb, sizeof(*req->trb));  // the controller may have changed other blocks in its cache line
  *req->trb = {.bpl = u32(req->request.dma),
               .bph = u32(u64(req->request.dma) >> 32),
               .size = Dwc3Trb::length(req->request.length),
               .ctrl = trb_control(dep, req->request)};
  clean_for_device(req->trb, sizeof(*req->trb));
}

int __dwc3_gadget_kick_transfer(dwc3_ep *dep, u32 argument, bool start_new) {
  if (start_new && dep->flags & EP_BUSY) return -EBUSY;
  dep->flags &= ~EP_PENDING_REQUEST;
  if (!start_new || list_empty(&dep->req_queued)) dwc3_prepare_trbs(dep, start_new);
  const dwc3_request *req = first_request(&dep->req_queued);
  if (!req) {
    dep->flags |= EP_PENDING_REQUEST;
    return 0;
  }
  u32 update = Dwc3Command::with_argument(Dwc3Command::kUpdateTransfer, argument);
  int error = start_new ? dwc3_start_transfer(dep, req->trb, argument)
                        : dwc3_send_gadget_ep_cmd(dep->dwc, dep->number, update, {});
  // The caller may still be queueing the request, so it isn't given back here but by dwc3_return_failed_requests().
  if (error) dep->dwc->failed_starts |= 1u << dep->number;
  return error;
}

bool any_endpoint_is_active(const dwc3 *dwc) {
  for (uint n = 2; n < DWC3_ENDPOINTS_NUM; n++) {
    const dwc3_ep *dep = dwc->eps[n];
    if (dep && dep->flags & EP_ENABLED && !list_empty(&dep->req_queued)) return true;
  }
  return false;
}

void finish_request(dwc3_ep *dep, dwc3_request *req, u32 event) {
  udevice *dev = dep->dwc->dev;
  refresh_from_device(req->trb, sizeof(*req->trb));
  if (Dwc3Trb::owned_by_hardware.in(req->trb->ctrl))
    dev_err(dev, "%s's TRB (%p) still owned by HW\n", dep->name, req->trb);
  u32 left = Dwc3Trb::length.in(req->trb->size);
  if (dep->direction) {
    bool missed = left && Dwc3Trb::status.in(req->trb->size) == Dwc3Trb::kMissedIsochronous;
    if (missed) dep->flags |= EP_MISSED_ISOC;
    else if (left) dev_err(dev, "incomplete IN transfer %s\n", dep->name);
    else dep->flags &= ~EP_MISSED_ISOC;
  }
  req->request.actual += req->request.length - left;
  dwc3_gadget_giveback(dep, req, Dwc3Event::bus_error.in(event) ? -ECONNRESET : 0);
}

// Ends an isochronous stream that has run out of blocks. The next request starts a new one.
void end_isochronous_stream(dwc3_ep *dep) {
  if (list_empty(&dep->request_list)) {
    dep->flags = EP_PENDING_REQUEST | EP_ENABLED;
  } else {
    dwc3_stop_active_transfer(dep->dwc, dep->number);
    dep->flags = EP_ENABLED;
  }
}

void dwc3_endpoint_transfer_complete(dwc3_ep *dep, u32 event) {
  dwc3 *dwc = dep->dwc;
  dwc3_request *req = first_request(&dep->req_queued);
  if (!is_isochronous(dep)) dep->flags &= ~EP_BUSY;
  if (!warn_on(!req)) finish_request(dep, req, event);
  if (is_isochronous(dep) && list_empty(&dep->req_queued)) end_isochronous_stream(dep);
  if (dwc->revision >= kRelease183a || !dwc->u1u2 || any_endpoint_is_active(dwc)) return;
  dwc->regs.set_bits(Dwc3Device::control, dwc->u1u2);
  dwc->u1u2 = 0;
}

void start_isochronous_stream(dwc3_ep *dep, u32 event) {
  if (list_empty(&dep->request_list)) {
    dep->flags |= EP_PENDING_REQUEST;
    return;
  }
  u32 now = align_down(Dwc3Event::parameters.in(event), dep->interval);
  __dwc3_gadget_kick_transfer(dep, u16(now + 4 * dep->interval), true);
}

}  // namespace

int dwc3_start_transfer(dwc3_ep *dep, const dwc3_trb *trb, u32 argument) {
  dwc3 *dwc = dep->dwc;
  u32 command = Dwc3Command::with_argument(Dwc3Command::kStartTransfer, argument);
  dwc3_ep_params params = {.param0 = u32(u64(ulong(trb)) >> 32), .param1 = u32(ulong(trb))};
  if (int error = dwc3_send_gadget_ep_cmd(dwc, dep->number, command, params)) return error;
  dep->flags |= EP_BUSY;
  dep->resource_index = u8(dwc->regs.get(Dwc3Command{dep->number}.argument()));
  warn_on(!dep->resource_index);
  return 0;
}

void dwc3_stop_active_transfer(dwc3 *dwc, uint number) {
  dwc3_ep *dep = dwc->eps[number];
  if (!dep->resource_index) return;
  u32 command = Dwc3Command::with_argument(Dwc3Command::kEndTransfer, dep->resource_index) |
                Dwc3Command::kForceRemoval | Dwc3Command::kInterruptOnCompletion;
  warn_on(dwc3_send_gadget_ep_cmd(dwc, number, command, {}));
  dep->resource_index = 0;
  dep->flags &= ~EP_BUSY;
  udelay(100);
}

void dwc3_remove_requests(dwc3_ep *dep) {
  dwc3_stop_active_transfer(dep->dwc, dep->number);
  while (dwc3_request *req = first_request(&dep->req_queued)) dwc3_gadget_giveback(dep, req, -ESHUTDOWN);
  while (dwc3_request *req = first_request(&dep->request_list)) dwc3_gadget_giveback(dep, req, -ESHUTDOWN);
}

int __dwc3_gadget_ep_queue(dwc3_ep *dep, dwc3_request *req) {
  usb_request &request = req->request;
  request.actual = 0;
  request.status = -EINPROGRESS;
  if (!dep->direction && request.length < dep->endpoint.maxpacket) request.length = dep->endpoint.maxpacket;
  usb_gadget_map_request(&dep->dwc->gadget, &request, dep->direction);
  list_add_tail(&request.list, &dep->request_list);

  if (dep->flags & EP_PENDING_REQUEST) {
    if (!is_isochronous(dep)) {
      __dwc3_gadget_kick_transfer(dep, 0, true);
    } else if (list_empty(&dep->req_queued)) {
      dwc3_stop_active_transfer(dep->dwc, dep->number);
      dep->flags = EP_ENABLED;
    }
  } else if (is_isochronous(dep) && dep->flags & EP_BUSY && !(dep->flags & EP_MISSED_ISOC)) {
    __dwc3_gadget_kick_transfer(dep, dep->resource_index, false);
  }
  return 0;
}

int dwc3_gadget_ep_dequeue(usb_ep *ep, usb_request *request) {
  dwc3_ep *dep = to_dwc3_ep(ep);
  dwc3 *dwc = dep->dwc;
  for (list_head *list : {&dep->request_list, &dep->req_queued}) {
    for (usb_request &queued : list_range<&usb_request::list>(list)) {
      if (&queued != request) continue;
      if (dep->number == 0) {
        // The transfer may be running in either direction.
        dwc3_stop_active_transfer(dwc, 0);
        dwc3_stop_active_transfer(dwc, 1);
      } else if (list == &dep->req_queued) {
        dwc3_stop_active_transfer(dwc, dep->number);
      }
      dwc3_gadget_giveback(dep, to_dwc3_request(request), -ECONNRESET);
      return 0;
    }
  }
  dev_err(dwc->dev, "request %p was not queued to %s\n", request, ep->name);
  return -EINVAL;
}

void dwc3_gadget_giveback(dwc3_ep *dep, dwc3_request *req, int status) {
  usb_request &request = req->request;
  if (req->trb && is_isochronous(dep)) dep->busy_slot = next_slot(dep->busy_slot);
  req->trb = nullptr;
  list_del(&request.list);
  if (request.status == -EINPROGRESS) request.status = status;
  dwc3 *dwc = dep->dwc;
  if (dep->number == 0 && dwc->ep0_bounced) dwc->ep0_bounced = false;
  else usb_gadget_unmap_request(&dwc->gadget, &request, dep->number == 0 ? dwc->ep0_expect_in : dep->direction);
  usb_gadget_giveback_request(&dep->endpoint, &request);
}

void dwc3_return_failed_requests(dwc3 *dwc) {
  while (u32 failed = dwc->failed_starts) {
    uint number = __builtin_ctz(failed);
    dwc->failed_starts &= ~(1u << number);
    dwc3_ep *dep = dwc->eps[number];
    if (dwc3_request *req = first_request(&dep->req_queued)) dwc3_gadget_giveback(dep, req, -EIO);
  }
}

void dwc3_endpoint_interrupt(dwc3_ep *dep, u32 event) {
  switch (Dwc3Event::kind.in(event)) {
    case Dwc3Event::kTransferComplete:
      dep->resource_index = 0;
      if (!is_isochronous(dep)) dwc3_endpoint_transfer_complete(dep, event);
      break;
    case Dwc3Event::kTransferInProgress: dwc3_endpoint_transfer_complete(dep, event); break;
    case Dwc3Event::kTransferNotReady:
      if (is_isochronous(dep)) start_isochronous_stream(dep, event);
      else __dwc3_gadget_kick_transfer(dep, 0, true);
      break;
    case Dwc3Event::kStream:
      if (dep->type != USB_ENDPOINT_XFER_BULK) dev_err(dep->dwc->dev, "Stream event for non-Bulk %s\n", dep->name);
      break;
  }
}

}  // namespace tarn
