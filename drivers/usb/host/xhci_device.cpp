// Describes the devices to an xHCI controller: each has a slot with contexts that tell where the device is connected
// and what endpoints it has.
#include <algorithm>
#include <bit>

#include "common/text/format.h"
#include "drivers/usb/host/usb_hub.h"
#include "lib/error_codes.h"
#include "xhci.h"

namespace tarn {
namespace {

// In the add and drop words, context n has the bit 1 << n. The slot context is number 0, so its
// flag is 1. kControlEndpoint is a context number, and its flag is 1 << 1 = 2.
constexpr u32 kSlotFlag = 1, kControlEndpoint = 1;

// Returns null for a slot without a device. The entry points check for that; the helpers they call
// don't.
xhci_virt_device *device_of(const xhci_ctrl *ctrl, const usb_device *udev) { return ctrl->devs[udev->slot_id & 0xff]; }

// Rings that were never created still have the null pointer from the zeroed allocation. The
// controller must have stopped using the slot before, since it accesses this memory on its own.
void release(const xhci_ctrl *ctrl, xhci_virt_device *device) {
  for (xhci_ring &ring : device->eps) free(ring.trbs);
  free(device->in_ctx);
  dma_free(device->out_ctx, ctrl->context_bytes(false));
  free(device);
}

int xhci_alloc_virt_device(xhci_ctrl *ctrl, uint slot) {
  if (ctrl->devs[slot]) {
    printf("Virt dev for slot[%d] already allocated\n", slot);
    return -EEXIST;
  }
  // Until release(), these pointers own their memory, so a failed allocation frees the others on
  // return. The ring is created last because eps[0] holds a plain pointer, which no early return
  // would free.
  auto device = HeapPtr<xhci_virt_device>::zeroed();
  auto out = dma_zeroed(ctrl->context_bytes(false), XhciCapability::kPage);
  auto in = dma_zeroed(ctrl->context_bytes(true), XhciCapability::kPage);
  if (!device || !out || !in || !xhci_ring_create(&device->eps[0], true)) return -ENOMEM;
  device->out_ctx = out.release();
  device->in_ctx = in.release();
  ctrl->dcbaa[slot] = address_for_device(device->out_ctx);
  clean_for_device(&ctrl->dcbaa[slot], sizeof(le64));
  ctrl->devs[slot] = device.release();
  return 0;
}

// Makes the controller continue at the next free entry, with the cycle bit that this entry will
// get, so that it doesn't run old blocks again. Ring addresses are aligned, which leaves the
// lowest bit free for the cycle.
void point_to_ring(Mmio endpoint, const xhci_ring &ring) {
  XhciEndpoint::dequeue.write(endpoint, ring.address_of(ring.position) | ring.cycle);
}

// Copies the controller's current context to the input, as the starting point of a change.
void copy_current_context(const xhci_ctrl *ctrl, const xhci_virt_device *device, int id) {
  memcpy(reinterpret_cast<void *>(ctrl->in(device, id).base()), reinterpret_cast<void *>(ctrl->out(device, id).base()),
         ctrl->context_size);
}

// Prepares the input for changing a device that the controller already knows. The output is
// refreshed first, since the controller writes it. Zeroing the input removes what an earlier
// command left, and copying the slot context keeps its unchanged fields. Endpoint contexts must be
// filled in afterwards, or the memset erases them.
void begin_change(const xhci_ctrl *ctrl, const xhci_virt_device *device, u32 add, u32 drop = 0) {
  refresh_from_device(device->out_ctx, ctrl->context_bytes(false));
  memset(device->in_ctx, 0, ctrl->context_bytes(true));
  ctrl->in_control(device).write(XhciInputControl::add, add);
  ctrl->in_control(device).write(XhciInputControl::drop, drop);
  copy_current_context(ctrl, device, 0);
}

// The input must be complete here, because later changes might stay in the cache. Returns a
// negative error if the command didn't complete, otherwise a completion code that the caller must
// still compare with COMP_SUCCESS.
int run_with_input(xhci_ctrl *ctrl, const usb_device *udev, xhci_trb_type command) {
  u8 *input = device_of(ctrl, udev)->in_ctx;
  clean_for_device(input, ctrl->context_bytes(true));
  return xhci_run_command(ctrl, {.type = command, .slot = udev->slot_id, .pointer = address_for_device(input)});
}

int xhci_configure_endpoints(xhci_ctrl *ctrl, const usb_device *udev, bool evaluate) {
  int code = run_with_input(ctrl, udev, evaluate ? TRB_EVAL_CONTEXT : TRB_CONFIG_EP);
  if (code == COMP_SUCCESS) return 0;
  if (code < 0) return code;
  printf("ERROR: %s command returned completion code %d.\n", evaluate ? "Evaluate Context" : "Configure Endpoint",
         code);
  return -EINVAL;
}

// --- Where the device is ---

u32 speed_code(usb_device_speed speed) {
  switch (speed) {
    case USB_SPEED_FULL: return 1;
    case USB_SPEED_LOW: return 2;
    case USB_SPEED_HIGH: return 3;
    default: return 4;
  }
}

u32 control_packet(usb_device_speed speed) {
  switch (speed) {
    case USB_SPEED_LOW: return 8;
    case USB_SPEED_FULL:
    case USB_SPEED_HIGH: return 64;
    default: return 512;
  }
}

// Sets the route to the device: the port numbers on the hubs in between, four bits each. The lowest bits are for the
// hub next to the root hub.
void set_route(Mmio slot, const usb_device *udev) {
  constexpr int kHighestPort = 15;
  bool slow = udev->speed == USB_SPEED_FULL || udev->speed == USB_SPEED_LOW;
  u32 route = 0;
  // Walks from the device towards the root hub, moving earlier ports up. For a device on port 3 of
  // a hub that is on port 2 of a hub on root port 1, the route is 3, then 3 << 4 | 2 = 0x32. The
  // loop ends with udev directly below the root hub, so its portnr is the root port.
  for (udevice *hub; (hub = usb_parent_hub(udev)) && !usb_hub_is_root_hub(hub); udev = usb_device_of(hub)) {
    route = route << 4 | u32(std::min(udev->portnr, kHighestPort));
    const usb_device *above = usb_device_of(hub);
    // A full or low speed device behind a high speed hub depends on that hub's transaction
    // translator. Only the nearest such hub counts.
    if (!slow || above->speed != USB_SPEED_HIGH) continue;
    slow = false;  // above this hub, transfers run at high speed
    slot.set(XhciSlot::multiple_translators, uclass_priv<usb_hub_device>(hub)->tt.multi);
    slot.set(XhciSlot::hub_port, u32(udev->portnr));
    slot.set(XhciSlot::hub_slot, above->slot_id);
  }
  slot.set(XhciSlot::route, route);
  slot.set(XhciSlot::root_port, u32(udev->portnr));
}

// Starts from zeros instead of calling begin_change(), since it is the Address Device command that
// makes the controller fill in the output context. The add flags are 1 | 1 << 1 = 3.
void describe_for_address(const xhci_ctrl *ctrl, const usb_device *udev) {
  const xhci_virt_device *device = device_of(ctrl, udev);
  memset(device->in_ctx, 0, ctrl->context_bytes(true));
  ctrl->in_control(device).write(XhciInputControl::add, kSlotFlag | 1 << kControlEndpoint);
  Mmio slot = ctrl->in(device, 0), endpoint = ctrl->in(device, kControlEndpoint);
  slot.set(XhciSlot::last_context, kControlEndpoint);
  slot.set(XhciSlot::speed, speed_code(udev->speed));
  set_route(slot, udev);
  constexpr u32 kControl = 4;
  endpoint.set(XhciEndpoint::type, kControl);
  endpoint.set(XhciEndpoint::retries, 3);
  endpoint.set(XhciEndpoint::packet, control_packet(udev->speed));
  endpoint.set(XhciEndpoint::average_length, 8);
  point_to_ring(endpoint, device->eps[0]);
}

// --- What endpoints it has ---

class EndpointSettings {
 public:
  EndpointSettings(const usb_device *udev, const usb_endpoint_descriptor &ep,
                   const usb_ss_ep_comp_descriptor &companion)
      : speed_{udev->speed}, ep_{ep}, companion_{companion}, type_{usb_endpoint_xfer_type(&ep)} {}

  void write(Mmio context) const {
    // Descriptors number the types 1 for isochronous, 2 for bulk and 3 for interrupt. The context
    // keeps these for OUT and adds 4 for IN, so bulk IN is 6. Control, 0 in the descriptor, is 4.
    context.set(XhciEndpoint::type,
                type_ == USB_ENDPOINT_XFER_CONTROL ? 4 : type_ + (usb_endpoint_dir_in(&ep_) ? 4 : 0));
    context.set(XhciEndpoint::packet, ep_.wMaxPacketSize & 0x7ff);
    context.set(XhciEndpoint::burst, burst());
    context.set(XhciEndpoint::retries, type_ == USB_ENDPOINT_XFER_ISOC ? 0 : 3);
    context.set(XhciEndpoint::interval, interval());
    if (is_super() && type_ == USB_ENDPOINT_XFER_ISOC)
      context.set(XhciEndpoint::multiplier, companion_.bmAttributes & 3);
    context.set(XhciEndpoint::payload_high, payload() >> 16);
    context.set(XhciEndpoint::payload_low, payload());
    context.set(XhciEndpoint::average_length, type_ == USB_ENDPOINT_XFER_CONTROL ? 8 : payload());
  }

 private:
  bool is_super() const { return speed_ >= USB_SPEED_SUPER; }
  bool is_periodic() const { return type_ == USB_ENDPOINT_XFER_ISOC || type_ == USB_ENDPOINT_XFER_INT; }
  u32 more_packets() const { return ep_.wMaxPacketSize >> 11 & 3; }  // additional ones in the same interval

  u32 burst() const {
    if (is_super()) return companion_.bMaxBurst;
    return speed_ == USB_SPEED_HIGH && is_periodic() ? more_packets() : 0;
  }
  // The bytes per service interval, which only periodic endpoints have. At high speed,
  // wMaxPacketSize 0x1400 means 1024 bytes and 2 additional packets, so 1024 * (1 + 2) = 3072.
  u32 payload() const {
    if (!is_periodic()) return 0;
    return is_super() ? u32{companion_.wBytesPerInterval} : (ep_.wMaxPacketSize & 0x7ff) * (1 + more_packets());
  }
  // Returns n for an interval of 2^n * 125 us.
  u32 interval() const {
    u32 value = ep_.bInterval;
    // Here bInterval counts units of 125 us, and is rounded down to a power of two: 10 gives 3,
    // for 8 units.
    if (speed_ == USB_SPEED_HIGH && !is_periodic()) return value ? std::min(u32(std::bit_width(value) - 1), 15u) : 0;
    // Here bInterval is the exponent plus one: 4 gives 3, for 1 ms. The clamp keeps 0 from
    // wrapping around.
    if (speed_ >= USB_SPEED_HIGH && is_periodic()) return std::clamp(value, 1u, 16u) - 1;
    // The same exponent, but for frames of 1 ms, which are 2^3 units: 1 gives 3.
    if (type_ == USB_ENDPOINT_XFER_ISOC) return std::clamp(value, 1u, 16u) - 1 + 3;
    // Here bInterval is in ms, so it is first multiplied by 8: 10 gives 80, rounded down to 2^6
    // units, which is 8 ms.
    if (type_ == USB_ENDPOINT_XFER_INT) return std::clamp(u32(std::bit_width(std::max(value, 1u) * 8) - 1), 3u, 10u);
    return 0;
  }

  usb_device_speed speed_;
  const usb_endpoint_descriptor &ep_;
  const usb_ss_ep_comp_descriptor &companion_;
  usb_endpoint_type type_;
};

int configure_endpoints(xhci_ctrl *ctrl, const usb_device *udev) {
  xhci_virt_device *device = device_of(ctrl, udev);
  const usb_interface &interface = udev->config.if_desc[0];
  u32 add = kSlotFlag;
  // This zeroes the input, so it must come before the loop that writes the endpoint contexts.
  begin_change(ctrl, device, add);
  int last = kControlEndpoint;
  for (size_t i = 0; i < usb_active_endpoints(interface).size(); i++) {
    const usb_endpoint_descriptor &ep = interface.ep_desc[i];
    if (!usb_endpoint_num(&ep)) return -EINVAL;  // endpoint 0 is already configured
    int id = xhci_context_id(usb_endpoint_num(&ep), usb_endpoint_dir_in(&ep));
    xhci_ring &ring = device->eps[id - 1];
    // Context 0 is the slot, so the ring of context id is at id - 1. A ring from an earlier
    // configuration is used again, from its current position.
    if (!ring.trbs && !xhci_ring_create(&ring, true)) return -ENOMEM;
    EndpointSettings{udev, ep, interface.ss_ep_comp_desc[i]}.write(ctrl->in(device, id));
    point_to_ring(ctrl->in(device, id), ring);
    add |= 1u << id;
    last = std::max(last, id);
  }
  // The complete flags are known only now, and replace those from begin_change(). If the loop
  // returns early, no command is sent, and the rings created so far stay with the device.
  ctrl->in_control(device).write(XhciInputControl::add, add);
  ctrl->in(device, 0).set(XhciSlot::last_context, u32(last));
  return xhci_configure_endpoints(ctrl, udev, false);
}

}  // namespace

// Sends no commands and leaves dcbaa as it is, so the controller must no longer run. The pointers
// are nulled, so a second call does nothing.
void xhci_free_devices(xhci_ctrl *ctrl) {
  for (xhci_virt_device *&device : ctrl->devs)
    if (device) release(ctrl, std::exchange(device, nullptr));
}

int xhci_alloc_device(udevice *bus, usb_device *udev) {
  auto *ctrl = priv<xhci_ctrl>(bus);
  // rootdev is set when the root hub gets its address, in RootHub::answer(). While it is zero, the
  // device can only be the root hub, which needs no slot.
  if (!ctrl->rootdev) {
    udev->speed = USB_SPEED_SUPER;  // this is the root hub
    return 0;
  }
  uint slot;
  int code = xhci_run_command(ctrl, {.type = TRB_ENABLE_SLOT}, &slot);
  if (code < 0) return code;
  if (code != COMP_SUCCESS) return -ENOSPC;
  int err = xhci_alloc_virt_device(ctrl, slot);
  if (err) printf("Could not allocate xHCI USB device data structures\n");
  else udev->slot_id = slot;
  return err;
}

// The controller rejects a second slot for the same port.
int xhci_free_device(udevice *bus, usb_device *udev) {
  auto *ctrl = priv<xhci_ctrl>(bus);
  uint slot = udev->slot_id & 0xff;
  if (!ctrl->devs[slot]) return 0;
  // If this fails, the controller may still use the contexts, so they are kept. Otherwise, the
  // table entry is cleared before the memory it points to is freed.
  if (xhci_run_command(ctrl, {.type = TRB_DISABLE_SLOT, .slot = slot}) != COMP_SUCCESS) return -EIO;
  ctrl->dcbaa[slot] = 0;
  clean_for_device(&ctrl->dcbaa[slot], sizeof(le64));
  release(ctrl, std::exchange(ctrl->devs[slot], nullptr));
  return 0;
}

int xhci_address_device(xhci_ctrl *ctrl, usb_device *udev) {
  if (!device_of(ctrl, udev)) return -EINVAL;
  describe_for_address(ctrl, udev);
  int code = run_with_input(ctrl, udev, TRB_ADDR_DEV);
  switch (code) {
    case COMP_SUCCESS:
      udev->status = 0;
      udev->act_len = 0;
      return 0;
    case COMP_CTX_STATE:
    case COMP_EBADSLT: printf("Setup ERROR: address device command for slot %d.\n", udev->slot_id); return -EINVAL;
    case COMP_TX_ERR: printf("Device not responding to set address.\n"); return -EPROTO;
    case COMP_DEV_ERR: printf("ERROR: Incompatible devicefor address device command.\n"); return -ENODEV;
  }
  // Negative values come from xhci_run_command() itself, for example after a timeout, and not from
  // the controller.
  if (code < 0) return code;
  printf("ERROR: unexpected command completion code 0x%x.\n", code);
  return -EINVAL;
}

int xhci_set_configuration(xhci_ctrl *ctrl, usb_device *udev) {
  if (!device_of(ctrl, udev)) return -EINVAL;
  int err = configure_endpoints(ctrl, udev);
  if (err) printf("Failed to configure xHCI endpoint\n");
  return err;
}

// Called before control transfers at full speed, for which control_packet() assumed 64 bytes. If
// the device turns out to use 8, the context is changed from 64 to 8. Once both agree, no command
// is sent.
int xhci_check_maxpacket(xhci_ctrl *ctrl, usb_device *udev) {
  const xhci_virt_device *device = device_of(ctrl, udev);
  if (!device) return -EINVAL;
  refresh_from_device(device->out_ctx, ctrl->context_bytes(false));
  u32 known = ctrl->out(device, kControlEndpoint).get(XhciEndpoint::packet), wanted = u32(udev->epmaxpacketin[0]);
  if (!known || known == wanted) return 0;
  begin_change(ctrl, device, 1 << kControlEndpoint);
  copy_current_context(ctrl, device, kControlEndpoint);
  ctrl->in(device, kControlEndpoint).set(XhciEndpoint::packet, wanted);
  return xhci_configure_endpoints(ctrl, udev, true);
}

// When a device clears the halt of an endpoint, it also resets the endpoint's data toggle. The controller must do the
// same. If it doesn't consider the endpoint halted, the endpoint must be configured again for that.
int xhci_restart_toggle(xhci_ctrl *ctrl, const usb_device *udev, int id) {
  const xhci_virt_device *device = device_of(ctrl, udev);
  if (!device || id <= int{kControlEndpoint} || !device->eps[id - 1].trbs) return 0;
  refresh_from_device(device->out_ctx, ctrl->context_bytes(false));
  u32 state = ctrl->out(device, id).get(XhciEndpoint::state);
  if (state == EP_STATE_HALTED) return 0;  // the next transfer resets the endpoint first, and with it the toggle
  if (state == EP_STATE_RUNNING) {
    int code = xhci_run_command(ctrl, {.type = TRB_STOP_RING, .slot = udev->slot_id, .endpoint = id});
    if (code < 0) return code;
  }
  // Dropping and adding the endpoint in one command sets it up afresh, with its toggle at the
  // start. For id 3, drop is 8 and add is 1 | 8 = 9.
  begin_change(ctrl, device, kSlotFlag | 1u << id, 1u << id);
  copy_current_context(ctrl, device, id);
  // The copied context still has the controller's state and dequeue pointer. The state is not for
  // software to choose, and the ring must continue at its own position.
  ctrl->in(device, id).set(XhciEndpoint::state, 0);
  point_to_ring(ctrl->in(device, id), device->eps[id - 1]);
  return xhci_configure_endpoints(ctrl, udev, false);
}

int xhci_update_hub_device(udevice *bus, usb_device *udev) {
  auto *ctrl = priv<xhci_ctrl>(bus);
  if (usb_hub_is_root_hub(udev->dev)) return 0;
  const xhci_virt_device *device = device_of(ctrl, udev);
  if (!device) return -EINVAL;
  const usb_tt &tt = uclass_priv<usb_hub_device>(udev->dev)->tt;
  begin_change(ctrl, device, kSlotFlag);
  Mmio slot = ctrl->in(device, 0);
  slot.set(XhciSlot::hub, true);
  // The copied slot context may have this flag from set_route(), where it describes a hub above. A
  // full speed hub has no translators itself, so the flag is cleared for it.
  if (tt.multi) slot.set(XhciSlot::multiple_translators, true);
  else if (udev->speed == USB_SPEED_FULL) slot.set(XhciSlot::multiple_translators, false);
  slot.set(XhciSlot::ports, u32(udev->maxchild));
  // The field counts steps of 666, less one: 666 gives 0, and 2664 gives 3. Zero is handled apart
  // because the subtraction would make it -1.
  if (udev->speed == USB_SPEED_HIGH) slot.set(XhciSlot::think_time, tt.think_time ? tt.think_time / 666 - 1 : 0);
  slot.write(XhciSlot::state, 0);
  return xhci_configure_endpoints(ctrl, udev, false);
}

}  // namespace tarn
