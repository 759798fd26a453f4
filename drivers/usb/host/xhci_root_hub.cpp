// The root hub of an xHCI controller.
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "root_hub.h"
#include "xhci.h"

namespace tarn {
namespace {

constexpr u8 kDevice[] = {18, USB_DT_DEVICE, 0x00, 0x03, USB_CLASS_HUB, 0, 3, 9, 0, 0, 0, 0, 0x00, 0x01, 1, 2, 0, 1};
// The total length includes the endpoint's companion descriptor, which is not sent.
constexpr auto kConfiguration = hub_configuration(31, 8);
constexpr u8 kLanguages[] = {4, USB_DT_STRING, 0x09, 0x04};
constexpr auto kVendor = string_descriptor("Q-Tarn");
constexpr auto kProduct = string_descriptor("XHCI Host Controller");
constexpr RootHubDescriptors kDescriptors = {kDevice, kConfiguration, {kLanguages, kVendor, kProduct}};

// Answers a single request in software, using the port registers and fixed descriptors. An object
// lives only for one call of xhci_submit_root(), whose setup packet and answer it refers to.
class RootHub {
 public:
  RootHub(xhci_ctrl *ctrl, const devrequest &setup, RootHubAnswer *answer)
      : ctrl_{ctrl}, setup_{setup}, answer_{answer} {}

  void answer() {
    switch (hub_request(setup_)) {
      case hub_request(USB_DIR_IN, USB_REQ_GET_DESCRIPTOR): return describe();
      case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_DESCRIPTOR): return describe_hub();
      case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_STATUS): return answer_->set_record(le16{1});
      case hub_request(USB_DIR_IN | USB_RT_PORT, USB_REQ_GET_STATUS): return answer_->set_record(port_status());
      case hub_request(USB_RT_PORT, USB_REQ_SET_FEATURE): return set_feature();
      case hub_request(USB_RT_PORT, USB_REQ_CLEAR_FEATURE): return clear_feature();
      // There is no real device to address. The stored value makes xhci_alloc_device() treat the
      // devices after this as real ones, which need a slot.
      case hub_request(USB_DIR_OUT, USB_REQ_SET_ADDRESS): ctrl_->rootdev = setup_.value; return;
      case hub_request(USB_DIR_OUT, USB_REQ_SET_CONFIGURATION): return;
    }
    stall("Unknown request\n");
  }

 private:
  template <class... Values>
  void stall(Format<Values...> message, Values... values) {
    printf(runtime_format(message.text), values...);
    answer_->stalled = true;
  }

  void describe() {
    // An unknown descriptor leaves the answer stalled. The rest only chooses the message for it.
    answer_->set(kDescriptors.find(setup_.value));
    if (!answer_->stalled) return;
    if (setup_.value >> 8 == USB_DT_STRING) printf("unknown value DT_STRING %x\n", +setup_.value);
    else printf("unknown value %x\n", +setup_.value);
  }

  void describe_hub() {
    if (setup_.value >> 8 != USB_DT_HUB && setup_.value >> 8 != USB_DT_SS_HUB)
      return stall("unknown value %x\n", +setup_.value);
    // The controller's capabilities add to this value: with switchable port power and indicators
    // it becomes 0x08 | 0x01 | 0x80 = 0x89.
    constexpr u16 kIndividualOvercurrent = 0x08;
    u16 characteristics = kIndividualOvercurrent;
    if (ctrl_->hccr.get(XhciCapability::port_power)) characteristics |= 0x01;
    if (ctrl_->hccr.get(XhciCapability::port_indicators)) characteristics |= 0x80;
    answer_->set_record(usb_hub_descriptor{12, USB_DT_SS_HUB, u8(ctrl_->ports()), characteristics, 10, 0});
    answer_->data[answer_->size++] = 0;
  }

  // Ports count from 1, and their registers are 16 bytes apart: port 3 is at offset 32. Port 0
  // would give an address far outside, so xhci_submit_root() rejects it before.
  Mmio port() const { return Mmio{ctrl_->hcor.base() + 16 * ((setup_.index & 0xff) - 1u)}; }

  usb_port_status port_status() const {
    constexpr PortStatusBit kBits[] = {
        {XhciPort::connected, USB_PORT_STAT_CONNECTION, 0},
        {XhciPort::enabled, USB_PORT_STAT_ENABLE, 0},
        {XhciPort::overcurrent, USB_PORT_STAT_OVERCURRENT, 0},
        {XhciPort::reset, USB_PORT_STAT_RESET, 0},
        {XhciPort::power, USB_PORT_STAT_POWER, 0},
        {XhciPort::connect_change, 0, USB_PORT_STAT_C_CONNECTION},
        {XhciPort::enable_change, 0, USB_PORT_STAT_C_ENABLE},
        {XhciPort::overcurrent_change, 0, USB_PORT_STAT_C_OVERCURRENT},
        {XhciPort::reset_change, 0, USB_PORT_STAT_C_RESET},
    };
    // The index is the speed code of the port register, with the same numbers as in speed_code().
    // Full speed, code 1, is 0 because the hub status has no bit for it: it is what remains
    // without the others.
    constexpr u16 kSpeeds[] = {0, 0, USB_PORT_STAT_LOW_SPEED, USB_PORT_STAT_HIGH_SPEED, USB_PORT_STAT_SUPER_SPEED};
    // Both the status and the changes come from this one read, so they belong to the same moment.
    u32 value = port().read(XhciPort::reg), speed = XhciPort::speed.in(value);
    usb_port_status translated = translate_port_status(value, kBits);
    u16 status = translated.wPortStatus;
    // Without a connection the speed means nothing. A code above 4 adds no bit.
    if (status & USB_PORT_STAT_CONNECTION && speed < std::size(kSpeeds)) status |= kSpeeds[speed];
    if (XhciPort::link.in(value) == XhciPort::suspended) status |= USB_PORT_STAT_SUSPEND;
    return {status, translated.wPortChange};
  }

  // Some bits of this register act when a 1 is written: change bits are cleared, and the enabled
  // bit disables the port. Writing back the value just read would trigger them all, so only the
  // bits in `kept` are carried over, and `set` adds the one that is meant.
  void write_port(u32 clear, u32 set) const {
    port().write(XhciPort::reg, (port().read(XhciPort::reg) & XhciPort::kept & ~clear) | set);
  }

  // A reset is only started here. Its end shows up in port_status() as reset_change, which the hub
  // driver clears with clear_feature().
  void set_feature() {
    switch (setup_.value) {
      case USB_PORT_FEAT_RESET: return write_port(0, XhciPort::reset);
      case USB_PORT_FEAT_POWER: return write_port(0, XhciPort::power);
    }
    stall("unknown feature %x\n", +setup_.value);
  }

  void clear_feature() {
    switch (setup_.value) {
      case USB_PORT_FEAT_ENABLE: return write_port(0, XhciPort::enabled);  // writing it disables the port
      case USB_PORT_FEAT_POWER: return write_port(XhciPort::power, 0);
      // Change bits are cleared by writing a 1, so they are passed as bits to set. Only the port
      // power is really cleared, through the first argument.
      case USB_PORT_FEAT_C_CONNECTION: return write_port(0, XhciPort::connect_change);
      case USB_PORT_FEAT_C_ENABLE: return write_port(0, XhciPort::enable_change);
      case USB_PORT_FEAT_C_OVER_CURRENT: return write_port(0, XhciPort::overcurrent_change);
      case USB_PORT_FEAT_C_RESET: return write_port(0, XhciPort::reset_change);
    }
    stall("unknown feature %x\n", +setup_.value);
  }

  xhci_ctrl *ctrl_;
  const devrequest &setup_;
  RootHubAnswer *answer_;
};

}  // namespace

int xhci_submit_root(xhci_ctrl *ctrl, usb_device *udev, void *buffer, int length, const devrequest &setup) {
  u32 port = setup.index & 0xff;
  // Only requests to a port have its number in the index, so others are not checked. port() relies
  // on this range of 1 to ports().
  if ((setup.requesttype & USB_RT_PORT) == USB_RT_PORT && (!port || port > ctrl->ports())) {
    printf("The request port(%d) exceeds maximum port number\n", int(port) - 1);
    return -EINVAL;
  }
  RootHubAnswer answer;
  RootHub{ctrl, setup, &answer}.answer();
  // A request that can't be delivered gives -ENODEV. The answer's data may be longer than the
  // caller's buffer, so deliver() gets the length as well.
  return answer.deliver(udev, setup, buffer, length) ? -ENODEV : 0;
}

}  // namespace tarn
