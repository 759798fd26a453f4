// The root hub of an EHCI controller. It only has high-speed ports: slower devices go to the companion controller.
#include "common/text/format.h"
#include "common/time/timing.h"
#include "ehci.h"
#include "lib/error_codes.h"
#include "root_hub.h"

namespace tarn {
namespace {

// Answers the control requests to the root hub in software, from constant descriptors and the
// controller's port registers. ehci_submit_root() builds a RootHub for a single request; answer()
// passes requests for a port to answer_for_port() and handles the others itself, collecting the
// result in a RootHubAnswer that is then delivered to the caller. What has to last between
// requests is kept in ehci_ctrl: the hub's address in rootdev, and in portreset one bit for each
// port whose finished reset has not been acknowledged yet.
constexpr u8 kDevice[] = {18, USB_DT_DEVICE, 0x00, 0x02, USB_CLASS_HUB, 0, 1, 64, 0, 0, 0, 0, 0x00, 0x01, 1, 2, 0, 1};
constexpr auto kConfiguration = hub_configuration(25, 8);
constexpr u8 kLanguages[] = {4, USB_DT_STRING, 1, 0};
constexpr auto kVendor = string_descriptor("q-tarn");
constexpr auto kProduct = string_descriptor("EHCI Host Controller");
constexpr RootHubDescriptors kDescriptors = {kDevice, kConfiguration, {kLanguages, kVendor, kProduct}};

class RootHub {
 public:
  RootHub(ehci_ctrl *ctrl, const devrequest &setup) : ctrl_{ctrl}, setup_{setup} {}

  // Returns 0 if the request was answered or stalled, else a negative error.
  int answer(RootHubAnswer *answer) {
    if ((setup_.requesttype & USB_TYPE_CLASS) && (setup_.requesttype & USB_RECIP_MASK) == USB_RECIP_OTHER)
      return answer_for_port(answer);
    switch (hub_request(setup_)) {
      case hub_request(USB_DIR_IN, USB_REQ_GET_DESCRIPTOR): answer->set(kDescriptors.find(setup_.value)); return 0;
      case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_DESCRIPTOR): describe_hub(answer); return 0;
      case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_STATUS): answer->set_record(le16{1}); return 0;
      case hub_request(USB_DIR_OUT, USB_REQ_SET_ADDRESS): ctrl_->rootdev = setup_.value; return 0;
      case hub_request(USB_DIR_OUT, USB_REQ_SET_CONFIGURATION): return 0;
    }
    answer->stalled = true;
    return 0;
  }

 private:
  void describe_hub(RootHubAnswer *answer) {
    // The high byte of the value is the descriptor type, so 0x2900 asks for type 0x29, the hub
    // descriptor.
    if (setup_.value >> 8 != USB_DT_HUB) {
      answer->stalled = true;
      return;
    }
    // Bit 0 tells that power is switched for each port separately, bit 7 that the ports have
    // indicators; a controller with both reports 0x81.
    u16 characteristics = 0;
    if (ctrl_->hccr.get(EhciCapability::port_power)) characteristics |= 0x01;
    if (ctrl_->hccr.get(EhciCapability::port_indicators)) characteristics |= 0x80;
    usb_hub_descriptor hub = {8, USB_DT_HUB, u8(ctrl_->ports()), characteristics, 10, 0};
    answer->set_record(hub);
    answer->data[answer->size++] = 0;  // all devices can be removed
  }

  int answer_for_port(RootHubAnswer *answer) {
    // Ports are numbered from 1 in the low byte. Number 0 wraps around to 0xffffffff in unsigned
    // arithmetic, so the comparison below rejects it together with numbers that are too high.
    index_ = (setup_.index & 0xff) - 1u;
    if (index_ >= ctrl_->ports()) return -1;
    port_ = ctrl_->port(index_);
    int result = 0;
    switch (hub_request(setup_)) {
      case hub_request(USB_DIR_IN | USB_RT_PORT, USB_REQ_GET_STATUS): answer->set_record(status()); return 0;
      case hub_request(USB_RT_PORT, USB_REQ_SET_FEATURE): result = set_feature(answer); break;
      case hub_request(USB_RT_PORT, USB_REQ_CLEAR_FEATURE): clear_feature(answer); break;
      default: answer->stalled = true;
    }
    ctrl_->hcor.read(EhciRegisters::command);  // make sure that the write has arrived
    return result;
  }

  // Splits the port register into the two words of a hub's port status: the present state and the
  // changes since they were last acknowledged.
  usb_port_status status() const {
    constexpr PortStatusBit kBits[] = {
        {EhciPort::connected, USB_PORT_STAT_CONNECTION, 0},
        {EhciPort::enabled, USB_PORT_STAT_ENABLE, 0},
        {EhciPort::suspended, USB_PORT_STAT_SUSPEND, 0},
        {EhciPort::overcurrent, USB_PORT_STAT_OVERCURRENT, 0},
        {EhciPort::reset, USB_PORT_STAT_RESET, 0},
        {EhciPort::power, USB_PORT_STAT_POWER, 0},
        {EhciPort::connect_change, 0, USB_PORT_STAT_C_CONNECTION},
        {EhciPort::enable_change, 0, USB_PORT_STAT_C_ENABLE},
        {EhciPort::overcurrent_change, 0, USB_PORT_STAT_C_OVERCURRENT},
    };
    auto [status, change] = translate_port_status(port_.read(EhciPort::reg), kBits);
    // The end of a reset has no row in the table, because reset() records it in portreset. With
    // portreset 0b10, only the port with index 1 reports it.
    u16 reset_change = ctrl_->portreset >> index_ & 1 ? USB_PORT_STAT_C_RESET : 0;
    return {u16(status | USB_PORT_STAT_HIGH_SPEED), u16(change | reset_change)};
  }

  // The register without the bits that report changes: writing them back would clear them.
  u32 value() const { return port_.read(EhciPort::reg) & ~EhciPort::changes; }
  void write(u32 value) const { port_.write(EhciPort::reg, value); }

  int set_feature(RootHubAnswer *answer) {
    switch (setup_.value) {
      case USB_PORT_FEAT_ENABLE: write(value() | EhciPort::enabled); return 0;
      case USB_PORT_FEAT_POWER:
        // Without power switching the request succeeds and changes nothing.
        if (ctrl_->hccr.get(EhciCapability::port_power)) write(value() | EhciPort::power);
        return 0;
      case USB_PORT_FEAT_RESET: return reset();
      case USB_PORT_FEAT_TEST:
        // Test mode requires a stopped controller, so the shutdown comes before the write. The
        // high byte of the index selects the test: 0x0401 is test 4 on port 1.
        ehci_shutdown(ctrl_);
        write((value() & ~EhciPort::test.mask()) | EhciPort::test(setup_.index >> 8 & 0xf));
        return 0;
    }
    answer->stalled = true;
    return 0;
  }

  // Gives the port to the companion controller. The error travels up to ehci_submit_root(), which
  // marks the request as stalled, and no reset change is recorded.
  int hand_over() const {
    write(value() | EhciPort::owner);
    return -ENXIO;
  }

  // Resets the port and sorts out slower devices on the way. Low speed shows in the line state
  // before the reset, full speed only afterwards, when a connected port has not become enabled.
  int reset() {
    u32 before = value();
    if ((before & EhciPort::connected) && !(before & EhciPort::enabled) &&
        EhciPort::line.in(before) == EhciPort::low_speed_line)
      return hand_over();
    // EHCI wants the enable bit cleared in the same write that starts a reset.
    write((before & ~EhciPort::enabled) | EhciPort::reset);
    mdelay(50);
    // This only asks for the end of the reset. The bit still reads as 1 until the controller has
    // finished, hence the handshake.
    write(value() & ~EhciPort::reset);
    if (!ehci_handshake(port_, EhciPort::reg, EhciPort::reset, 0, 2000)) {
      printf("port(%d) reset error\n", index_);
      return 0;
    }
    u32 after = value();
    // The port is only enabled for high-speed devices.
    if ((after & EhciPort::connected) && !(after & EhciPort::enabled)) return hand_over();
    // An empty port stays disabled and gets no reset change. The bit remains until
    // USB_PORT_FEAT_C_RESET is cleared.
    if (after & EhciPort::enabled) ctrl_->portreset |= u16(1u << index_);
    return 0;
  }

  void clear_feature(RootHubAnswer *answer) {
    switch (setup_.value) {
      case USB_PORT_FEAT_ENABLE: write(value() & ~EhciPort::enabled); return;
      case USB_PORT_FEAT_POWER:
        if (ctrl_->hccr.get(EhciCapability::port_power)) write(value() & ~EhciPort::power);
        return;
      // Writing 1 clears a change bit. As value() has masked out all of them, only the one added
      // here is acknowledged, and the other changes stay pending.
      case USB_PORT_FEAT_C_CONNECTION: write(value() | EhciPort::connect_change); return;
      case USB_PORT_FEAT_C_ENABLE: write(value() | EhciPort::enable_change); return;
      case USB_PORT_FEAT_C_OVER_CURRENT: write(value() | EhciPort::overcurrent_change); return;
      case USB_PORT_FEAT_C_RESET: ctrl_->portreset &= u16(~(1u << index_)); return;
    }
    answer->stalled = true;
  }

  ehci_ctrl *ctrl_;
  // A reference, so the object must not outlive the request that it answers.
  const devrequest &setup_;
  // Counted from 0. answer_for_port() sets it together with port_ before a method uses either.
  u32 index_ = 0;
  Mmio port_;
};

}  // namespace

int ehci_submit_root(ehci_ctrl *ctrl, usb_device *udev, void *buffer, int length, const devrequest &setup) {
  RootHubAnswer answer;
  int err = RootHub{ctrl, setup}.answer(&answer);
  if (err) {
    udev->status = USB_ST_STALLED;
    udev->act_len = 0;
    return err;
  }
  if (!answer.stalled) mdelay(1);
  return answer.deliver(udev, setup, buffer, length);
}

}  // namespace tarn
