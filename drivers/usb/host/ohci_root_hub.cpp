// The root hub of an OHCI controller, whose registers already have the format that hubs report.
#include "lib/error_codes.h"
#include "ohci.h"
#include "root_hub.h"

namespace tarn {
namespace {

constexpr u8 kDevice[] = {18, USB_DT_DEVICE, 0x10, 0x01, USB_CLASS_HUB, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1};
constexpr auto kConfiguration = hub_configuration(25, 2);
constexpr u8 kLanguages[] = {4, USB_DT_STRING, 0x09, 0x04};
constexpr auto kProduct = string_descriptor("Q-Tarn Root Hub");
constexpr RootHubDescriptors kDescriptors = {kDevice, kConfiguration, {kLanguages, kProduct, {}}};

// The value to write to a port's register for each feature. Some are only written if a device is connected.
struct PortWrite {
  u16 feature;
  u32 value;
  bool connected;
};
constexpr PortWrite kSet[] = {
    {USB_PORT_FEAT_ENABLE, 0x2, true},
    {USB_PORT_FEAT_SUSPEND, 0x4, false},
    {USB_PORT_FEAT_RESET, 0x10, true},
    {USB_PORT_FEAT_POWER, 0x100, false},
};
constexpr PortWrite kClear[] = {
    {USB_PORT_FEAT_ENABLE, 0x1, false},
    {USB_PORT_FEAT_SUSPEND, 0x8, false},
    {USB_PORT_FEAT_POWER, 0x200, false},
    {USB_PORT_FEAT_C_CONNECTION, 0x10000, false},
    {USB_PORT_FEAT_C_ENABLE, 0x20000, false},
    {USB_PORT_FEAT_C_SUSPEND, 0x40000, false},
    {USB_PORT_FEAT_C_OVER_CURRENT, 0x80000, false},
    {USB_PORT_FEAT_C_RESET, 0x100000, false},
};

void change_port(Mmio regs, u32 port, std::span<const PortWrite> writes, u16 feature) {
  for (const PortWrite &write : writes) {
    if (write.feature != feature) continue;
    if (!write.connected || regs.read(OhciHub::port(port)) & USB_PORT_STAT_CONNECTION)
      regs.write(OhciHub::port(port), write.value);
  }
}

void describe_hub(Mmio regs, RootHubAnswer *answer) {
  u32 ports = regs.get(OhciHub::ports), removable = regs.get(OhciHub::removable);
  u16 characteristics = regs.get(OhciHub::port_power) ? 0x01 : 0;
  if (regs.get(OhciHub::no_overcurrent)) characteristics |= 0x10;
  else if (regs.get(OhciHub::port_overcurrent)) characteristics |= 0x08;
  bool many = ports >= 7;
  answer->set_record(usb_hub_descriptor{u8(many ? 11 : 9), USB_DT_HUB, u8(ports), characteristics,
                                        u8(regs.get(OhciHub::power_on_time)), 0});
  answer->data[answer->size++] = u8(removable);
  if (many) answer->data[answer->size++] = u8(removable >> 8);
  for (int i = 0; i < 1 + many; i++) answer->data[answer->size++] = 0xff;
}

}  // namespace

int ohci_submit_root(ohci *ctrl, usb_device *udev, void *buffer, int length, const devrequest &setup) {
  Mmio regs = ctrl->regs;
  u32 port = setup.index & 0xff;
  RootHubAnswer answer;
  bool for_port = (setup.requesttype & USB_RT_PORT) == USB_RT_PORT;
  if (for_port && (!port || port > regs.get(OhciHub::ports))) {
    answer.stalled = true;
    return answer.deliver(udev, setup, buffer, length);
  }
  switch (hub_request(setup)) {
    case hub_request(USB_DIR_IN | USB_RECIP_DEVICE, USB_REQ_GET_STATUS): answer.set_record(le16{1}); break;
    case hub_request(USB_DIR_IN | USB_RECIP_INTERFACE, USB_REQ_GET_STATUS):
    case hub_request(USB_DIR_IN | USB_RECIP_ENDPOINT, USB_REQ_GET_STATUS): answer.set_record(le16{0}); break;
    case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_STATUS):
      answer.set_record(le32{regs.read(OhciHub::status) & 0x7fff7fff});
      break;
    case hub_request(USB_DIR_IN | USB_RT_PORT, USB_REQ_GET_STATUS):
      answer.set_record(le32{regs.read(OhciHub::port(port))});
      break;
    case hub_request(USB_RECIP_ENDPOINT, USB_REQ_CLEAR_FEATURE): break;
    case hub_request(USB_RT_HUB, USB_REQ_CLEAR_FEATURE):
      if (setup.value == 1) regs.write(OhciHub::status, 0x20000);
      break;
    case hub_request(USB_RT_PORT, USB_REQ_CLEAR_FEATURE): change_port(regs, port, kClear, setup.value); break;
    case hub_request(USB_RT_PORT, USB_REQ_SET_FEATURE): change_port(regs, port, kSet, setup.value); break;
    case hub_request(USB_DIR_OUT, USB_REQ_SET_ADDRESS): ctrl->rootdev = setup.value; break;
    case hub_request(USB_DIR_IN, USB_REQ_GET_CONFIGURATION): answer.set_record(u8{1}); break;
    case hub_request(USB_DIR_OUT, USB_REQ_SET_CONFIGURATION): regs.write(OhciHub::status, 0x10000); break;
    case hub_request(USB_DIR_IN, USB_REQ_GET_DESCRIPTOR): answer.set(kDescriptors.find(setup.value)); break;
    case hub_request(USB_DIR_IN | USB_RT_HUB, USB_REQ_GET_DESCRIPTOR): describe_hub(regs, &answer); break;
    default: answer.stalled = true;
  }
  return answer.deliver(udev, setup, buffer, length);
}

}  // namespace tarn
