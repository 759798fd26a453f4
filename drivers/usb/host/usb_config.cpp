// Parses a configuration that a device has sent. Invalid descriptors are skipped. If the rest can't be parsed, the part
// before it is used.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "drivers/usb/host/usb_host.h"

namespace tarn {
namespace {

enum class Walk { kGoOn, kStop };

class ConfigParser {
 public:
  explicit ConfigParser(usb_config &config) : config_{config} {}

  void parse(ByteView data) {
    config_.no_of_if = 0;
    if (!take_header(data)) return;
    data = data.subspan(config_.desc.bLength);
    while (data.size() >= sizeof(usb_descriptor_header)) {
      usb_descriptor_header header;
      memcpy(&header, data.data(), sizeof header);
      if (!header.bLength || take(header, data) == Walk::kStop) return;
      data = data.subspan(std::min<size_t>(header.bLength, data.size()));
    }
  }

 private:
  bool take_header(ByteView data) {
    if (data.size() < sizeof config_.desc) return false;
    usb_config_descriptor header;
    memcpy(static_cast<void *>(&header), data.data(), sizeof header);
    if (header.bDescriptorType != USB_DT_CONFIG) {
      printf(" ERROR: NOT USB_CONFIG_DESC %x\n", header.bDescriptorType);
      return false;
    }
    if (header.bLength != sizeof header) {
      printf("ERROR: Invalid USB CFG length (%d)\n", header.bLength);
      return false;
    }
    config_.desc = header;
    config_.desc.wTotalLength = u16(data.size());
    return true;
  }

  Walk take(usb_descriptor_header header, ByteView data) {
    switch (header.bDescriptorType) {
      case USB_DT_INTERFACE: return take_interface(header.bLength, data);
      case USB_DT_ENDPOINT: return take_endpoint(header.bLength, data);
      case USB_DT_SS_ENDPOINT_COMP: return take_companion(header.bLength, data);
    }
    return Walk::kGoOn;
  }

  // `name` is the kind of descriptor, for the messages.
  static bool fits(u8 length, bool length_good, ByteView data, const char *name) {
    if (!length_good) printf("ERROR: Invalid USB %s length (%d)\n", name, length);
    else if (length > data.size()) printf("USB %s descriptor overflowed buffer!\n", name);
    else return true;
    return false;
  }

  Walk take_interface(u8 length, ByteView data) {
    usb_interface_descriptor desc;
    if (!fits(length, length == sizeof desc, data, "IF")) return Walk::kGoOn;
    memcpy(&desc, data.data(), sizeof desc);
    if (interface_ && interface_->desc.bInterfaceNumber == desc.bInterfaceNumber) {
      interface_->num_altsetting++;
      return Walk::kGoOn;
    }
    if (config_.no_of_if >= USB_MAXINTERFACES) {
      printf("Too many USB interfaces!\n");
      return Walk::kStop;
    }
    interface_ = &config_.if_desc[config_.no_of_if++];
    *interface_ = {.desc = desc, .num_altsetting = 1};
    return Walk::kGoOn;
  }

  Walk take_endpoint(u8 length, ByteView data) {
    constexpr u8 kAudioLength = 9;
    if (!fits(length, length == sizeof(usb_endpoint_descriptor) || length == kAudioLength, data, "EP"))
      return Walk::kGoOn;
    if (!interface_) {
      printf("Endpoint descriptor out of order!\n");
      return Walk::kGoOn;
    }
    if (interface_->no_of_ep >= USB_MAXENDPOINTS) {
      printf("Interface %d has too many endpoints!\n", interface_->desc.bInterfaceNumber);
      return Walk::kStop;
    }
    memcpy(static_cast<void *>(&interface_->ep_desc[interface_->no_of_ep++]), data.data(),
           sizeof(usb_endpoint_descriptor));
    return Walk::kGoOn;
  }

  Walk take_companion(u8 length, ByteView data) {
    if (!fits(length, length == sizeof(usb_ss_ep_comp_descriptor), data, "EPC")) return Walk::kGoOn;
    if (!interface_ || !interface_->no_of_ep) {
      printf("EPC descriptor out of order!\n");
      return Walk::kGoOn;
    }
    memcpy(static_cast<void *>(&interface_->ss_ep_comp_desc[interface_->no_of_ep - 1]), data.data(),
           sizeof(usb_ss_ep_comp_descriptor));
    return Walk::kGoOn;
  }

  usb_config &config_;
  usb_interface *interface_ = nullptr;
};

void usb_set_maxpacket_ep(usb_device *udev, const usb_endpoint_descriptor &ep) {
  u8 number = usb_endpoint_num(&ep);
  if (!number) return;  // the size for endpoint 0 is in the device descriptor
  int size = ep.wMaxPacketSize;
  int &in = udev->epmaxpacketin[number], &out = udev->epmaxpacketout[number];
  if (usb_endpoint_xfer_type(&ep) == USB_ENDPOINT_XFER_CONTROL) in = out = size;
  else if (usb_endpoint_dir_in(&ep)) in = std::max(in, size);
  else out = std::max(out, size);
}

}  // namespace

void usb_parse_config(usb_device *udev, ByteView configuration) {
  udev->configno = 0;
  ConfigParser{udev->config}.parse(configuration);
  for (int i = 0; i < udev->config.no_of_if; i++) {
    const usb_interface &interface = udev->config.if_desc[i];
    for (int j = 0; j < interface.no_of_ep; j++) usb_set_maxpacket_ep(udev, interface.ep_desc[j]);
  }
}

}  // namespace tarn
