// Chooses the controller's endpoints for functions. The names tell what an endpoint can do: "ep1in", "ep2out", "ep-a"
// (any number), "ep3-bulk", "ep4in-iso".
#include <algorithm>
#include <cstring>
#include <string_view>

#include "drivers/usb/gadget/composite.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr u16 kPacketSize = 0x7ff, kHighBandwidth = 0x1800;
constexpr u16 kFullSpeedBulkPacket = 64, kFullSpeedInterruptPacket = 64, kFullSpeedIsochronousPacket = 1023;
constexpr int kLastEndpoint = 15;

int epnum;  // the last number given to an endpoint whose name has none

// Whether the suffix of an endpoint's name, such as "bulk" in "ep3-bulk", allows the transfer type.
bool type_suits(std::string_view suffix, usb_endpoint_type type) {
  switch (type) {
    case USB_ENDPOINT_XFER_BULK: return suffix[0] == 'b';
    case USB_ENDPOINT_XFER_ISOC: return suffix.size() > 1 && suffix[1] == 's';
    default: return suffix.size() < 2 || suffix[1] != 's';
  }
}

bool name_suits(std::string_view name, const usb_endpoint_descriptor *desc) {
  if (name.size() < 3 || name[0] != 'e') return false;
  if (name[2] == '-') return true;
  if (size_t dash = name.rfind('-'); dash != name.npos) {
    if (dash + 1 == name.size() || !type_suits(name.substr(dash + 1), usb_endpoint_xfer_type(desc))) return false;
    name = name.substr(0, dash);
  }
  return is_digit(name.back()) || name.back() == (usb_endpoint_dir_in(desc) ? 'n' : 't');
}

bool packet_suits(const usb_gadget *gadget, const usb_ep *ep, const usb_endpoint_descriptor *desc) {
  usb_endpoint_type type = usb_endpoint_xfer_type(desc);
  if (type == USB_ENDPOINT_XFER_BULK) return true;
  u16 packet = desc->wMaxPacketSize & kPacketSize;
  if (ep->maxpacket < packet) return false;
  if (gadget->is_dualspeed) return true;
  u16 limit = type == USB_ENDPOINT_XFER_INT ? kFullSpeedInterruptPacket : kFullSpeedIsochronousPacket;
  return packet <= limit && !(desc->wMaxPacketSize & kHighBandwidth);
}

bool ep_matches(usb_gadget *gadget, usb_ep *ep, usb_endpoint_descriptor *desc) {
  usb_endpoint_type type = usb_endpoint_xfer_type(desc);
  if (ep->driver_data || type == USB_ENDPOINT_XFER_CONTROL) return false;
  if (!name_suits(ep->name, desc) || !packet_suits(gadget, ep, desc)) return false;

  int number = 0;
  for (const char *digit = ep->name + 2; is_digit(*digit); digit++) number = number * 10 + *digit - '0';
  if (!is_digit(ep->name[2])) {
    if (epnum == kLastEndpoint) return false;
    number = ++epnum;
  }
  desc->bEndpointAddress = u8((desc->bEndpointAddress & USB_DIR_IN) | number);
  if (type == USB_ENDPOINT_XFER_BULK) desc->wMaxPacketSize = std::min(ep->maxpacket, kFullSpeedBulkPacket);
  return !gadget->ops->ep_conf || gadget->ops->ep_conf(gadget, ep, desc) == 0;
}

// Returns the name of the endpoint to try before all others, or an empty string if there is none.
const char *preferred_endpoint(const usb_gadget *gadget, const usb_endpoint_descriptor *desc) {
  if (strcmp(gadget->name, "dwc3-gadget")) return "";
  switch (usb_endpoint_xfer_type(desc)) {
    case USB_ENDPOINT_XFER_BULK: return usb_endpoint_dir_in(desc) ? "ep1in" : "ep2out";
    case USB_ENDPOINT_XFER_INT: return usb_endpoint_dir_in(desc) ? "ep3in" : "";
    default: return "";
  }
}

}  // namespace

usb_ep *usb_ep_autoconfig(usb_gadget *gadget, usb_endpoint_descriptor *desc) {
  const char *preferred = preferred_endpoint(gadget, desc);
  for (usb_ep &ep : endpoints(gadget))
    if (!strcmp(ep.name, preferred) && ep_matches(gadget, &ep, desc)) return &ep;
  for (usb_ep &ep : endpoints(gadget))
    if (ep_matches(gadget, &ep, desc)) return &ep;
  return nullptr;
}

usb_ep *usb_claim_endpoint(usb_gadget *gadget, std::span<usb_endpoint_descriptor> descriptors, void *owner) {
  descriptors[0].bEndpointAddress &= USB_DIR_IN;  // without the number from an earlier binding
  usb_ep *ep = usb_ep_autoconfig(gadget, &descriptors[0]);
  if (!ep) return nullptr;
  ep->driver_data = owner;
  for (usb_endpoint_descriptor &descriptor : descriptors) descriptor.bEndpointAddress = descriptors[0].bEndpointAddress;
  return ep;
}

void usb_ep_autoconfig_reset(usb_gadget *gadget) {
  for (usb_ep &ep : endpoints(gadget)) ep.driver_data = nullptr;
  epnum = 0;
}

}  // namespace tarn
