// The controller as a gadget: its endpoints, its connection to the host, and the driver that is bound to it.
#include <algorithm>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/panic/bug.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc3.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Device = Dwc3Device;

// Until a connection shows the real speed, endpoint 0 is set up with the packet size of
// SuperSpeed; connected() then replaces it.
constexpr u16 kFirstPacketSize = 512;

// Both directions of endpoint 0 use this descriptor. It has no wMaxPacketSize yet: that must be
// filled in before enable_control_endpoint passes it on.
constinit usb_endpoint_descriptor ep0_desc = {
    .bLength = sizeof(usb_endpoint_descriptor),
    .bDescriptorType = USB_DT_ENDPOINT,
    .bmAttributes = USB_ENDPOINT_XFER_CONTROL,
};

// --- Operations of the gadget ---

int dwc3_gadget_get_frame(usb_gadget *gadget) { return int(gadget_to_dwc(gadget)->regs.get(Device::frame)); }

int dwc3_gadget_set_selfpowered(usb_gadget *gadget, int is_selfpowered) {
  gadget_to_dwc(gadget)->is_selfpowered = is_selfpowered;
  return 0;
}

int dwc3_gadget_pullup(usb_gadget *gadget, int is_on) {
  constexpr int kPolls = 500;
  constexpr u32 kRxDetect = 5;
  dwc3 *dwc = gadget_to_dwc(gadget);
  // The run bit is cleared up front, so switching off needs nothing more than the write below.
  u32 control = dwc->regs.read(Device::control) & ~Device::run;
  if (is_on) {
    if (dwc->revision <= kRelease187a)
      control = (control & ~Device::target_link.mask()) | Device::target_link(kRxDetect);
    if (dwc->revision >= kRelease194a) control &= ~Device::keep_connect;
    control |= Device::run;
  }
  dwc->regs.write(Device::control, control);
  for (int i = 0; i < kPolls; i++) {
    // The halted bit is the opposite of running, so this waits for 0 after switching on and for 1
    // after switching off. With 500 polls 1 us apart, it gives up after roughly half a
    // millisecond.
    if (dwc->regs.get(Device::halted) == !is_on) return 0;
    udelay(1);
  }
  return -ETIMEDOUT;
}

// Sets the speed at which to connect. From release 2.20a on, it is limited to what port and bound functions support.
void set_speed(dwc3 *dwc) {
  dwc3_speed speed = DWC3_SUPER_SPEED;
  if (dwc->revision >= kRelease220a) {
    switch (std::min(dwc->maximum_speed, dwc->gadget.max_speed)) {
      case USB_SPEED_LOW: speed = DWC3_LOW_SPEED; break;
      case USB_SPEED_FULL: speed = DWC3_FULL_SPEED_48MHZ; break;
      case USB_SPEED_HIGH: speed = DWC3_HIGH_SPEED; break;
      default: break;
    }
  }
  dwc->regs.set(Device::speed, speed);
}

// The flag ignore is false for the first start and true when connected() changes endpoints that
// are already in use. If the second direction fails at the first start, the first is disabled
// again, so that a failed start leaves neither enabled; during a change, it is left as it is.
int enable_control_endpoint(dwc3 *dwc, bool ignore) {
  for (uint n = 0; n < 2; n++) {
    int error = __dwc3_gadget_ep_enable(dwc->eps[n], &ep0_desc, ignore);
    if (!error) continue;
    dev_err(dwc->dev, "failed to enable %s\n", dwc->eps[n]->name);
    if (n && !ignore) __dwc3_gadget_ep_disable(dwc->eps[0]);
    return error;
  }
  return 0;
}

int dwc3_gadget_start(usb_gadget *gadget, usb_gadget_driver *driver) {
  dwc3 *dwc = gadget_to_dwc(gadget);
  if (dwc->gadget_driver) {
    dev_err(dwc->dev, "%s is already bound to %s\n", gadget->name, dwc->gadget_driver->function);
    return -EBUSY;
  }
  set_speed(dwc);
  dwc->start_config_issued = false;
  ep0_desc.wMaxPacketSize = kFirstPacketSize;
  // The driver is stored after this step, so a failed start leaves the controller unbound and a
  // later start isn't refused with -EBUSY.
  if (int error = enable_control_endpoint(dwc, false)) return error;
  dwc->gadget_driver = driver;
  // The driver, the state and the first setup transfer must be in place before the last write
  // enables events, because a setup packet can arrive from then on and may be passed to the
  // driver.
  dwc->ep0state = EP0_SETUP_PHASE;
  dwc3_ep0_out_start(dwc);
  dwc->regs.write(Device::event_enable, Device::kEvents);
  return 0;
}

int dwc3_gadget_stop(usb_gadget *gadget) {
  dwc3 *dwc = gadget_to_dwc(gadget);
  // Events go off first, so that no new ones are raised for endpoints that are being disabled.
  dwc->regs.write(Device::event_enable, 0);
  for (uint n = 0; n < 2; n++) __dwc3_gadget_ep_disable(dwc->eps[n]);
  dwc->gadget_driver = nullptr;
  return 0;
}

constexpr usb_gadget_ops dwc3_gadget_ops = {
    .get_frame = dwc3_gadget_get_frame,
    .wakeup = dwc3_gadget_wakeup,
    .set_selfpowered = dwc3_gadget_set_selfpowered,
    .pullup = dwc3_gadget_pullup,
    .udc_start = dwc3_gadget_start,
    .udc_stop = dwc3_gadget_stop,
};

// --- Creation ---

int init_endpoint(dwc3 *dwc, u8 number) {
  // The pointer owns the endpoint until it is stored in eps, so an early return frees it. The
  // endpoint joins ep_list after the last step that can fail, which keeps freed memory out of that
  // list.
  auto dep = HeapPtr<dwc3_ep>::zeroed();
  if (!dep) return -ENOMEM;
  dep->dwc = dwc;
  dep->number = number;
  dep->direction = number & 1;
  dwc3_name_endpoint(dep.get());
  INIT_LIST_HEAD(&dep->request_list);
  INIT_LIST_HEAD(&dep->req_queued);

  usb_ep &ep = dep->endpoint;
  ep.name = dep->name;
  ep.maxpacket = kFirstPacketSize;
  ep.maxburst = 1;
  if (number < 2) {
    ep.ops = &dwc3_gadget_ep0_ops;
    if (!number) dwc->gadget.ep0 = &ep;
  } else {
    ep.ops = &dwc3_gadget_ep_ops;
    // Endpoints 0 and 1 get no pool of their own, as control transfers have ep0_trb.
    dep->trb_pool = dma_zeroed<dwc3_trb>(DWC3_TRB_NUM).release();
    if (!dep->trb_pool) {
      dev_err(dwc->dev, "failed to allocate trb pool for %s\n", dep->name);
      return -ENOMEM;
    }
    list_add_tail(&ep.ep_list, &dwc->gadget.ep_list);
  }
  dwc->eps[number] = dep.release();
  return 0;
}

int init_endpoints(dwc3 *dwc) {
  for (u8 direction : {0, 1}) {
    u8 count = direction ? dwc->num_in_eps : dwc->num_out_eps;
    // OUT endpoints take the even numbers and IN endpoints the odd ones: the third IN endpoint has
    // i = 2 and becomes 2 * 2 + 1 = 5. The second condition keeps the number inside eps, whatever
    // count the hardware reports.
    for (u8 i = 0; i < count && 2 * i < int(DWC3_ENDPOINTS_NUM); i++)
      if (int error = init_endpoint(dwc, u8(2 * i + direction))) return error;
  }
  // Both directions of endpoint 0 are required, because starting, stopping and connecting use
  // eps[0] and eps[1] without a check.
  return dwc->eps[0] && dwc->eps[1] ? 0 : -ENODEV;
}

// This also runs when dwc3_gadget_init stops halfway, so slots of eps can still be null here.
void free_device_side(dwc3 *dwc) {
  for (dwc3_ep *&dep : dwc->eps) {
    if (dep) dma_free(dep->trb_pool, DWC3_TRB_NUM * sizeof(dwc3_trb));
    free(dep);
    dep = nullptr;
  }
  dma_free(dwc->ctrl_req, kCacheLine);
  dma_free(dwc->ep0_trb, kCacheLine);
  dma_free(dwc->setup_buf, DWC3_EP0_BOUNCE_SIZE);
  dma_free(dwc->ep0_bounce, DWC3_EP0_BOUNCE_SIZE);
}

// On failure, the buffers allocated so far stay in dwc, and the guard in dwc3_gadget_init frees
// them.
int allocate_control_buffers(dwc3 *dwc) {
  struct Buffer {
    void **place;
    size_t size;
    const char *message;
  };
  const Buffer buffers[] = {
      {reinterpret_cast<void **>(&dwc->ctrl_req), kCacheLine, "failed to allocate ctrl request\n"},
      {reinterpret_cast<void **>(&dwc->ep0_trb), kCacheLine, "failed to allocate ep0 trb\n"},
      {reinterpret_cast<void **>(&dwc->setup_buf), DWC3_EP0_BOUNCE_SIZE, ""},
      {reinterpret_cast<void **>(&dwc->ep0_bounce), DWC3_EP0_BOUNCE_SIZE, "failed to allocate ep0 bounce buffer\n"},
  };
  for (const Buffer &buffer : buffers) {
    *buffer.place = dma_zeroed(buffer.size).release();
    if (*buffer.place) continue;
    if (*buffer.message) dev_err(dwc->dev, "%s", buffer.message);
    return -ENOMEM;
  }
  return 0;
}

// --- Events of the whole device ---

bool has_endpoint(const dwc3 *dwc, uint number, u32 flag) { return dwc->eps[number] && dwc->eps[number]->flags & flag; }

void disconnected(dwc3 *dwc) {
  dwc->regs.set(Device::initiate_u1, false);
  dwc->regs.set(Device::initiate_u2, false);
  dwc3_tell_driver(dwc, &usb_gadget_driver::disconnect);
  dwc->gadget.speed = USB_SPEED_UNKNOWN;
  dwc->setup_packet_pending = false;
  dwc->start_config_issued = false;
  usb_gadget_set_state(&dwc->gadget, USB_STATE_NOTATTACHED);
}

void reset_by_host(dwc3 *dwc) {
  // On these releases, a reset with a setup packet still pending is first handled as a disconnect.
  // That sets the speed to unknown, so the next condition fails and the driver hears of a
  // disconnect but not of a reset too.
  if (dwc->revision < kRelease188a && dwc->setup_packet_pending) disconnected(dwc);
  if (dwc->gadget_driver && dwc->gadget.speed != USB_SPEED_UNKNOWN)
    usb_gadget_udc_reset(&dwc->gadget, dwc->gadget_driver);
  dwc->regs.set(Device::test_mode, 0);
  dwc->test_mode = false;
  for (uint n = 2; n < DWC3_ENDPOINTS_NUM; n++)
    if (has_endpoint(dwc, n, EP_ENABLED)) dwc3_remove_requests(dwc->eps[n]);
  for (uint n = 1; n < DWC3_ENDPOINTS_NUM; n++) {
    if (!has_endpoint(dwc, n, EP_STALL)) continue;
    // The flag is dropped even if the command fails; the failure just causes a warning.
    dwc->eps[n]->flags &= ~EP_STALL;
    warn_on(dwc3_send_gadget_ep_cmd(dwc, n, Dwc3Command::kClearStall, {}));
  }
  dwc->start_config_issued = false;
  // After a reset, a USB device answers to address 0 until the host assigns a new one.
  dwc->regs.set(Device::address, 0);
  dwc3_ep0_reset(dwc);
}

struct Speed {
  usb_device_speed speed;
  u16 control_packet;
};
// Indexed by dwc3_speed.
constexpr Speed kSpeeds[] = {
    {USB_SPEED_HIGH, 64}, {USB_SPEED_FULL, 64}, {USB_SPEED_LOW, 8}, {USB_SPEED_FULL, 64}, {USB_SPEED_SUPER, 512}};

void configure_link_power(dwc3 *dwc) {
  const dwc3_options &options = dwc->options;
  // LPM is a power saving feature of USB 2 links, so at SuperSpeed, and on releases up to 1.94a,
  // the threshold is just cleared.
  if (dwc->revision <= kRelease194a || dwc->speed == DWC3_SUPER_SPEED) {
    dwc->regs.set(Device::hird, 0);
    return;
  }
  dwc->regs.set(Device::lpm_capable, true);
  // The old threshold is masked out before the new one is merged in, since a bitwise or would mix
  // the two.
  u32 control = dwc->regs.read(Device::control) & ~Device::hird.mask();
  control |= Device::hird(options.hird_threshold);
  if (options.has_lpm_erratum && dwc->revision >= kRelease240a) control |= Device::lpm_nyet(options.lpm_nyet_threshold);
  else if (options.has_lpm_erratum) puts("LPM Erratum not available on dwc3 revisisions < 2.40a\n");
  dwc->regs.write(Device::control, control);
}

void connected(dwc3 *dwc) {
  dwc->speed = dwc3_speed(dwc->regs.get(Device::connected_speed));
  // Before release 1.90a, a SuperSpeed connection is handled as a reset too. This must come before
  // the new speed is stored, because reset_by_host looks at the speed of the previous connection
  // to decide whether to tell the driver.
  if (dwc->speed == DWC3_SUPER_SPEED && dwc->revision < kRelease190a) reset_by_host(dwc);
  // A value outside the table leaves speed and packet size as they were.
  if (dwc->speed < std::size(kSpeeds)) {
    const Speed &speed = kSpeeds[dwc->speed];
    dwc->gadget.speed = speed.speed;
    dwc->gadget.ep0->maxpacket = speed.control_packet;
    ep0_desc.wMaxPacketSize = speed.control_packet;
  }
  configure_link_power(dwc);
  // Endpoint 0 has been enabled since dwc3_gadget_start, so this only applies the new packet size.
  enable_control_endpoint(dwc, true);
}

void device_event(dwc3 *dwc, u32 event) {
  if (Dwc3Event::source.in(event)) {
    dev_err(dwc->dev, "UNKNOWN IRQ type %d\n", event);
    return;
  }
  switch (Dwc3Event::type.in(event)) {
    case Dwc3Event::kDisconnect: disconnected(dwc); break;
    case Dwc3Event::kReset: reset_by_host(dwc); break;
    case Dwc3Event::kConnectDone: connected(dwc); break;
    case Dwc3Event::kLinkChange: dwc3_link_changed(dwc, dwc3_link_state(Dwc3Event::link.in(event))); break;
    case Dwc3Event::kWakeup: dwc3_tell_driver(dwc, &usb_gadget_driver::resume); break;
    case Dwc3Event::kHibernationRequest: puts("unexpected hibernation event\n"); break;
  }
}

void dispatch(dwc3 *dwc, u32 event) {
  if (Dwc3Event::of_device.in(event)) {
    device_event(dwc, event);
    return;
  }
  uint number = Dwc3Event::endpoint.in(event);
  // An event can still be in the buffer when its endpoint has been disabled, so such events are
  // dropped.
  if (!has_endpoint(dwc, number, EP_ENABLED)) return;
  if (number < 2) dwc3_ep0_interrupt(dwc, event);
  else dwc3_endpoint_interrupt(dwc->eps[number], event);
}

// Handles the events that were waiting when the count was read; later ones are left for the next
// call. The buffer is a ring: lpos is the offset of the next event to read and keeps its value
// between calls.
void drain(dwc3 *dwc, uint n) {
  constexpr u32 kWholeEvents = 0xfffc;
  Dwc3EventRing ring{n};
  dwc3_event_buffer &buffer = dwc->ev_buffs[n];
  // Events are four bytes long, and the mask rounds the count down to whole ones, so that the loop
  // ends exactly at 0: 10 becomes 8, which is two events.
  u32 count = dwc->regs.read(ring.count()) & kWholeEvents;
  if (!count) return;
  dwc->regs.set(ring.masked(), true);
  for (; count; count -= sizeof(u32)) {
    le32 event;
    refresh_from_device(buffer.buf + buffer.lpos, sizeof(event));  // may have changed since the last refresh
    memcpy(&event, buffer.buf + buffer.lpos, sizeof(event));
    // After the last slot, the offset returns to 0.
    buffer.lpos = (buffer.lpos + sizeof(event)) % DWC3_EVENT_BUFFERS_SIZE;
    dispatch(dwc, event);
    // This gives the four bytes back to the controller, which subtracts them from its count. It is
    // done per event, so the space is free again as soon as that event has been handled.
    dwc->regs.write(ring.count(), sizeof(event));
  }
  dwc->regs.set(ring.masked(), false);
}

}  // namespace

int dwc3_gadget_init(dwc3 *dwc) {
  // Each early return below frees what has been allocated so far; dismiss() at the end hands it
  // over to dwc3_gadget_exit.
  ScopeExit undo{[=] { free_device_side(dwc); }};
  if (int error = allocate_control_buffers(dwc)) return error;
  dwc->gadget.ops = &dwc3_gadget_ops;
  dwc->gadget.speed = USB_SPEED_UNKNOWN;
  dwc->gadget.max_speed = USB_SPEED_SUPER;
  dwc->gadget.name = "dwc3-gadget";
  INIT_LIST_HEAD(&dwc->gadget.ep_list);
  if (int error = init_endpoints(dwc)) return error;
  dwc->ep0_usb_req.dep = dwc->eps[0];
  // Registration comes last, because the USB core can call the gadget's operations from then on
  // and needs the endpoints and buffers.
  if (int error = usb_add_gadget_udc(dwc->dev, &dwc->gadget)) {
    dev_err(dwc->dev, "failed to register udc\n");
    return error;
  }
  undo.dismiss();
  return 0;
}

void dwc3_gadget_exit(dwc3 *dwc) {
  // Unregistering comes first, because the core may still use the endpoints while it unbinds the
  // driver.
  usb_del_gadget_udc(&dwc->gadget);
  free_device_side(dwc);
}

// This is called to poll for events. Failed requests are returned after all event buffers have
// been drained.
void dwc3_gadget_qtarn_handle_interrupt(dwc3 *dwc) {
  for (uint n = 0; n < dwc->num_event_buffers; n++) drain(dwc, n);
  dwc3_return_failed_requests(dwc);
}

}  // namespace tarn
