// Control transfers: a setup packet, optional data, and a status. Each stage is a transfer of its own: the data stage
// starts when its request is queued, the status stage when the controller reports that the host has reached it.
#include <algorithm>
#include <cstring>
#include <span>

#include "common/console/log.h"
#include "common/panic/bug.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Runs control transfers as a state machine with one queued request and one small set of transfer
// blocks for all stages. When a transfer completes, `ep0state` selects what follows: the setup
// packet is inspected and passed on, the data is counted, or the next setup packet is awaited. A
// not-ready event starts the status stage, provided that `ep0_next_event` expects it. A handler
// normally queues its request during the setup callback, or later if it asked for a delayed
// status. Refusing a transfer stalls it, gives back its request and waits for a new setup packet.
struct Piece {
  const void *memory;
  u32 length;
};

dwc3_request *pending_request(const dwc3 *dwc) { return first_request(&dwc->eps[0]->request_list); }

// Starts the transfer of one stage. It has one piece of memory, or two if only the end of the data needs the bounce
// buffer.
int dwc3_ep0_start_trans(dwc3 *dwc, uint number, dwc3_trb_type type, std::span<const Piece> pieces) {
  dwc3_ep *dep = dwc->eps[number];
  // A running transfer still uses the shared blocks, so they must not be overwritten. The caller
  // gets 0, as if the transfer had been started.
  if (dep->flags & EP_BUSY) return 0;
  refresh_from_device(dwc->ep0_trb, kCacheLine);
  for (size_t i = 0; i < pieces.size(); i++) {
    const Piece &piece = pieces[i];
    // Only the final piece ends the transfer and raises the completion event; the one before it is
    // chained to it.
    u32 position = i + 1 == pieces.size() ? Dwc3Trb::last | Dwc3Trb::interrupt_on_completion : Dwc3Trb::chain;
    clean_for_device(piece.memory, piece.length);
    dwc->ep0_trb[i] = {
        .bpl = u32(ulong(piece.memory)),
        .bph = u32(u64(ulong(piece.memory)) >> 32),
        .size = piece.length,
        .ctrl = Dwc3Trb::type(type) | position | Dwc3Trb::interrupt_on_short | Dwc3Trb::owned_by_hardware};
  }
  // The controller reads the blocks from memory, so they must leave the cache before the transfer
  // starts. This covers one cache line, which has to hold all the blocks used.
  clean_for_device(dwc->ep0_trb, kCacheLine);
  int error = dwc3_start_transfer(dep, dwc->ep0_trb, 0);
  if (!error) dwc->ep0_next_event = DWC3_EP0_COMPLETE;
  return error;
}

int start_empty_stage(dwc3 *dwc, uint number, dwc3_trb_type type) {
  // The setup packet's address only fills the field; with length 0, no data is moved.
  const Piece nothing{dwc->ctrl_req, 0};
  return dwc3_ep0_start_trans(dwc, number, type, {&nothing, 1});
}

void dwc3_ep0_stall_and_restart(dwc3 *dwc) {
  // Assigning rather than clearing single bits also drops EP_BUSY, which would make the next
  // `dwc3_ep0_start_trans` return without starting anything. The same is done for endpoint 0
  // below, after the halt has set EP_STALL.
  dwc->eps[1]->flags = EP_ENABLED;
  dwc->delayed_status = false;
  // This comes first, because a queued request would prevent the halt.
  if (dwc3_request *req = pending_request(dwc)) dwc3_gadget_giveback(dwc->eps[0], req, -ECONNRESET);
  __dwc3_gadget_ep_set_halt(dwc->eps[0], true, false);
  dwc->eps[0]->flags = EP_ENABLED;
  dwc->ep0state = EP0_SETUP_PHASE;
  dwc3_ep0_out_start(dwc);
}

// --- The data stage ---

void __dwc3_ep0_do_control_data(dwc3 *dwc, dwc3_request *req) {
  usb_request &request = req->request;
  bool is_in = dwc->ep0_expect_in;
  u32 packet = dwc->eps[0]->endpoint.maxpacket, length = request.length;
  if (!length) {
    warn_on(start_empty_stage(dwc, is_in, DWC3_TRB_CONTROL_DATA));
    return;
  }
  usb_gadget_map_request(&dwc->gadget, &request, is_in);
  Piece pieces[2] = {{request.buf, length}};
  size_t count = 1;
  // The controller receives whole packets, so an OUT buffer that ends within a packet could be
  // overrun. IN data may end anywhere and needs no bounce buffer.
  dwc->ep0_bounced = !is_in && length % packet;
  dwc->ep0_direct_length = 0;
  if (dwc->ep0_bounced) {
    // With packets of 64 bytes, 100 bytes fit the bounce buffer and use one piece of 128 there.
    // For 1000 bytes, 960 go directly into the request's buffer and the last 40 into a bounce
    // piece of 64.
    if (length > DWC3_EP0_BOUNCE_SIZE) dwc->ep0_direct_length = length - length % packet;
    pieces[0].length = dwc->ep0_direct_length;
    count = dwc->ep0_direct_length ? 2 : 1;
    u32 rest = length - dwc->ep0_direct_length;
    pieces[count - 1] = {dwc->ep0_bounce, align_up(rest, packet)};
  }
  // `is_in` doubles as the physical endpoint: 0 for OUT, 1 for IN.
  warn_on(dwc3_ep0_start_trans(dwc, is_in, DWC3_TRB_CONTROL_DATA, {pieces, count}));
}

u32 received_with_bounce(dwc3 *dwc, const usb_request &request) {
  u32 direct = dwc->ep0_direct_length, packet = dwc->eps[0]->endpoint.maxpacket;
  const dwc3_trb *trb = dwc->ep0_trb;
  u32 received = 0;
  if (direct) {
    refresh_from_device(request.buf, direct);
    // The controller leaves the number of bytes not transferred in the block's length field.
    received = direct - Dwc3Trb::length.in(trb->size);
    trb++;
    // A short first piece ended the transfer, so the second block was never used and its length
    // says nothing.
    if (received < direct) return received;
  }
  u32 rest = request.length - direct, bounced = align_up(rest, packet);
  // For a rest of 40 in a bounce piece of 64, a remainder of 24 means that 40 bytes arrived. If
  // the host fills the whole packet, the minimum keeps the copy within the request's buffer.
  u32 arrived = std::min(rest, bounced - Dwc3Trb::length.in(trb->size));
  refresh_from_device(dwc->ep0_bounce, DWC3_EP0_BOUNCE_SIZE);
  memcpy(static_cast<u8 *>(request.buf) + direct, dwc->ep0_bounce, arrived);
  return received + arrived;
}

void dwc3_ep0_complete_data(dwc3 *dwc) {
  dwc->ep0_next_event = DWC3_EP0_NRDY_STATUS;
  dwc3_request *req = pending_request(dwc);
  // There is no request left when the empty packet that ends IN data completes; only the expected
  // event had to be updated.
  if (!req) return;
  dwc3_ep *ep0 = dwc->eps[0];
  usb_request &request = req->request;
  refresh_from_device(dwc->ep0_trb, kCacheLine);
  // The second block counts only if the data was split in two; otherwise both tests look at the
  // first.
  const dwc3_trb *last = dwc->ep0_trb + (dwc->ep0_bounced && dwc->ep0_direct_length ? 1 : 0);
  // The host has already sent a new setup packet, so this transfer is abandoned and its byte count
  // is of no use.
  if (Dwc3Trb::status.in(dwc->ep0_trb->size) == Dwc3Trb::kSetupPending ||
      Dwc3Trb::status.in(last->size) == Dwc3Trb::kSetupPending) {
    dwc3_gadget_giveback(ep0, req, -ECONNRESET);
    return;
  }
  request.actual =
      dwc->ep0_bounced ? received_with_bounce(dwc, request) : request.length - Dwc3Trb::length.in(dwc->ep0_trb->size);
  if (dwc->ep0_expect_in && request.actual < request.length) {
    // The request is still queued here, so the restart gives it back with -ECONNRESET.
    dwc3_ep0_stall_and_restart(dwc);
    return;
  }
  // Read these fields first: once the request is given back, its owner may reuse it.
  bool needs_end =
      dwc->ep0_expect_in && request.zero && request.length && request.length % ep0->endpoint.maxpacket == 0;
  dwc3_gadget_giveback(ep0, req, 0);
  if (needs_end) warn_on(start_empty_stage(dwc, 1, DWC3_TRB_CONTROL_DATA));
}

// --- The status stage ---

void __dwc3_ep0_do_control_status(dwc3 *dwc, uint number) {
  warn_on(start_empty_stage(dwc, number, dwc->three_stage_setup ? DWC3_TRB_CONTROL_STATUS3 : DWC3_TRB_CONTROL_STATUS2));
}

void dwc3_ep0_complete_status(dwc3 *dwc) {
  // A request queued for a transfer without data has been waiting for this moment; after a data
  // stage the list is normally empty.
  if (dwc3_request *req = pending_request(dwc)) dwc3_gadget_giveback(dwc->eps[0], req, 0);
  // The test mode starts only now because the host must first see the status of the request that
  // asked for it.
  if (dwc->test_mode && dwc3_gadget_set_test_mode(dwc, dwc->test_mode_nr)) {
    dwc3_ep0_stall_and_restart(dwc);
    return;
  }
  dwc->ep0state = EP0_SETUP_PHASE;
  dwc3_ep0_out_start(dwc);
}

// --- The setup stage ---

void dwc3_ep0_inspect_setup(dwc3 *dwc) {
  if (!dwc->gadget_driver) {
    dwc3_ep0_stall_and_restart(dwc);
    return;
  }
  refresh_from_device(dwc->ctrl_req, sizeof(*dwc->ctrl_req));
  // Works on a copy, since `ctrl_req` is the target of the next setup transfer, which a handler
  // can start by halting the endpoint.
  const devrequest ctrl = *dwc->ctrl_req;
  dwc->three_stage_setup = ctrl.length != 0;
  // A length of 18 with the IN bit set expects IN data next. With length 0 the direction bit is
  // ignored and the status stage follows directly.
  dwc->ep0_expect_in = ctrl.length && ctrl.requesttype & USB_DIR_IN;
  dwc->ep0_next_event = ctrl.length ? DWC3_EP0_NRDY_DATA : DWC3_EP0_NRDY_STATUS;
  // Type bits of 0 mark a standard request, which the driver looks at first; class and vendor
  // requests go straight to the gadget driver.
  int result = ctrl.requesttype & USB_TYPE_MASK ? dwc->gadget_driver->setup(&dwc->gadget, &ctrl)
                                                : dwc3_ep0_std_request(dwc, &ctrl);
  if (result == USB_GADGET_DELAYED_STATUS) dwc->delayed_status = true;
  // If nothing was queued for the data stage, the host would wait for it forever.
  bool is_stuck = dwc->three_stage_setup && !dwc->delayed_status && dwc->ep0state == EP0_SETUP_PHASE;
  if (result < 0 || is_stuck) dwc3_ep0_stall_and_restart(dwc);
}

void dwc3_ep0_xfer_complete(dwc3 *dwc, uint number) {
  dwc3_ep *dep = dwc->eps[number];
  // The endpoint must be free before the handlers below run, because they start the next stage.
  dep->flags &= ~EP_BUSY;
  dep->resource_index = 0;
  dwc->setup_packet_pending = false;
  switch (dwc->ep0state) {
    case EP0_SETUP_PHASE: dwc3_ep0_inspect_setup(dwc); break;
    case EP0_DATA_PHASE: dwc3_ep0_complete_data(dwc); break;
    case EP0_STATUS_PHASE: dwc3_ep0_complete_status(dwc); break;
    default: printf("UNKNOWN ep0state %d\n", dwc->ep0state);
  }
}

// Stalls the control transfer when the host transfers data in the wrong direction, or more data than expected.
void refuse_data(dwc3 *dwc) {
  dwc3_stop_active_transfer(dwc, dwc->ep0_expect_in);
  dwc3_ep0_stall_and_restart(dwc);
}

void dwc3_ep0_xfernotready(dwc3 *dwc, uint number, u32 stage) {
  dwc->setup_packet_pending = true;
  bool is_over = dwc->ep0_next_event == DWC3_EP0_NRDY_STATUS;
  // Data is wrong once the data stage is over, or if it comes on the other endpoint. Otherwise
  // nothing needs doing here, since queueing the request starts the transfer.
  if (stage == Dwc3Event::kWantsData && (is_over || number != dwc->ep0_expect_in)) refuse_data(dwc);
  if (stage != Dwc3Event::kWantsStatus || dwc->ep0_next_event != DWC3_EP0_NRDY_STATUS) return;
  dwc->ep0state = EP0_STATUS_PHASE;
  // A delayed status is left for `dwc3_gadget_ep0_queue` to start. Recording the state above tells
  // it that the host is already waiting.
  if (dwc->delayed_status) warn_on(number != 1);
  else __dwc3_ep0_do_control_status(dwc, number);
}

// --- Operations ---

int dwc3_gadget_ep0_enable(usb_ep *, const usb_endpoint_descriptor *) { return -EINVAL; }
int dwc3_gadget_ep0_disable(usb_ep *) { return -EINVAL; }

int dwc3_gadget_ep0_queue(usb_ep *ep, usb_request *request) {
  dwc3_ep *dep = to_dwc3_ep(ep);
  dwc3 *dwc = dep->dwc;
  if (!(dep->flags & EP_ENABLED)) return -ESHUTDOWN;
  // The functions here look only at the first request, so a second one is refused.
  if (pending_request(dwc)) return -EBUSY;
  if (dwc->three_stage_setup && !dwc->ep0_expect_in && !request->length) return -EINVAL;  // no buffer for the data
  dwc3_request *req = to_dwc3_request(request);
  request->actual = 0;
  request->status = -EINPROGRESS;
  list_add_tail(&request->list, &dep->request_list);

  // The queued request is the gadget driver's signal that it is ready. If the host has already
  // reached the status stage, it starts now; otherwise the cleared flag lets the not-ready event
  // start it. The status runs against the data direction, and on IN if there was no data.
  if (dwc->delayed_status) {
    dwc->delayed_status = false;
    usb_gadget_set_state(&dwc->gadget, USB_STATE_CONFIGURED);
    if (dwc->ep0state == EP0_STATUS_PHASE) __dwc3_ep0_do_control_status(dwc, !dwc->ep0_expect_in);
  } else if (dwc->three_stage_setup) {
    dwc->ep0state = EP0_DATA_PHASE;
    __dwc3_ep0_do_control_data(dwc, req);
  }
  return 0;
}

}  // namespace

constinit const usb_ep_ops dwc3_gadget_ep0_ops = {
    .enable = dwc3_gadget_ep0_enable,
    .disable = dwc3_gadget_ep0_disable,
    .alloc_request = dwc3_gadget_ep_alloc_request,
    .free_request = dwc3_gadget_ep_free_request,
    .queue = dwc3_gadget_ep0_queue,
    .dequeue = dwc3_gadget_ep_dequeue,
    .set_halt = __dwc3_gadget_ep0_set_halt,
    .set_wedge = dwc3_gadget_ep_set_wedge,
};

int __dwc3_gadget_ep0_set_halt(usb_ep *ep, int) {
  // The value is ignored: a stall of the control endpoint lasts only until the next setup packet,
  // so there is nothing to clear.
  dwc3_ep0_stall_and_restart(to_dwc3_ep(ep)->dwc);
  return 0;
}

void dwc3_ep0_out_start(dwc3 *dwc) {
  const Piece setup{dwc->ctrl_req, sizeof(*dwc->ctrl_req)};
  warn_on(dwc3_ep0_start_trans(dwc, 0, DWC3_TRB_CONTROL_SETUP, {&setup, 1}));
}

void dwc3_ep0_reset(dwc3 *dwc) {
  // The endpoint is already waiting for a setup packet, and that transfer can stay.
  if (dwc->ep0state == EP0_SETUP_PHASE && dwc->eps[0]->flags & EP_BUSY) return;
  for (uint n : {0, 1}) dwc3_stop_active_transfer(dwc, n);
  // The old request must leave the list, or the next one would be refused with -EBUSY.
  if (dwc3_request *req = pending_request(dwc)) dwc3_gadget_giveback(dwc->eps[0], req, -ECONNRESET);
  dwc->delayed_status = false;
  dwc->ep0state = EP0_SETUP_PHASE;
  dwc3_ep0_out_start(dwc);
}

void dwc3_ep0_interrupt(dwc3 *dwc, u32 event) {
  uint number = Dwc3Event::endpoint.in(event);
  u32 kind = Dwc3Event::kind.in(event);
  // Events of other kinds are ignored for the control endpoint.
  if (kind == Dwc3Event::kTransferComplete) dwc3_ep0_xfer_complete(dwc, number);
  if (kind == Dwc3Event::kTransferNotReady) dwc3_ep0_xfernotready(dwc, number, Dwc3Event::status.in(event));
}

}  // namespace tarn
