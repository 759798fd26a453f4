// The descriptors of a composite gadget, for the speed at which it runs.
#include <algorithm>
#include <cstring>

#include "composite_requests.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u16 kUsb20 = 0x0200, kUsb31 = 0x0310;
constexpr u8 kSuperSpeedPacketExponent = 9;

// The binary device object store (BOS) lists further capabilities of a device.
struct usb_bos_descriptor {
  u8 bLength, bDescriptorType;
  le16 wTotalLength;
  u8 bNumDeviceCaps;
};
struct usb_ext_cap_descriptor {
  u8 bLength, bDescriptorType, bDevCapabilityType;
  le32 bmAttributes;
};
struct usb_ss_cap_descriptor {
  u8 bLength, bDescriptorType, bDevCapabilityType;
  u8 bmAttributes;
  le16 wSpeedSupported;
  u8 bFunctionalitySupport, bU1devExitLat;
  le16 bU2DevExitLat;
};
constexpr u8 USB_CAP_TYPE_EXT = 2, USB_SS_CAP_TYPE = 3;

ByteSpan answer_buffer(usb_composite_dev *cdev) { return bytes_at(cdev->req->buf, cdev->bufsiz); }

bool supports(const usb_configuration *config, usb_device_speed speed) {
  return speed >= USB_SPEED_SUPER  ? config->superspeed
         : speed == USB_SPEED_HIGH ? config->highspeed
                                   : config->fullspeed;
}

usb_device_speed other_speed(usb_device_speed speed) {
  return speed == USB_SPEED_HIGH ? USB_SPEED_FULL : USB_SPEED_HIGH;
}

// Visits the configurations that support the speed until `visit` returns false: first `os_desc_config`, the one that
// was added last, then the others.
template <class Visit>
void for_each_configuration(usb_composite_dev *cdev, usb_device_speed speed, Visit visit) {
  usb_configuration *first = cdev->os_desc_config;
  if (first && supports(first, speed) && !visit(first)) return;
  for (usb_configuration &config : configurations(cdev))
    if (&config != first && supports(&config, speed) && !visit(&config)) return;
}

u8 count_configurations(usb_composite_dev *cdev, usb_device_speed speed) {
  u8 count = 0;
  for_each_configuration(cdev, speed, [&](const usb_configuration *) {
    count++;
    return true;
  });
  return count;
}

int device_descriptor(usb_composite_dev *cdev) {
  usb_gadget *gadget = cdev->gadget;
  bool is_super = gadget->speed >= USB_SPEED_SUPER;
  cdev->desc.bNumConfigurations = count_configurations(cdev, gadget->speed);
  cdev->desc.bcdUSB = is_super ? kUsb31 : kUsb20;
  cdev->desc.bMaxPacketSize0 = is_super ? kSuperSpeedPacketExponent : u8(gadget->ep0->maxpacket);
  memcpy(cdev->req->buf, &cdev->desc, sizeof(cdev->desc));
  return sizeof(cdev->desc);
}

int device_qualifier(usb_composite_dev *cdev) {
  usb_gadget *gadget = cdev->gadget;
  if (gadget->speed >= USB_SPEED_SUPER) return -EOPNOTSUPP;
  usb_qualifier_descriptor qualifier = {
      .bLength = sizeof(qualifier),
      .bDescriptorType = USB_DT_DEVICE_QUALIFIER,
      .bcdUSB = cdev->desc.bcdUSB,
      .bDeviceClass = cdev->desc.bDeviceClass,
      .bDeviceSubClass = cdev->desc.bDeviceSubClass,
      .bDeviceProtocol = cdev->desc.bDeviceProtocol,
      .bMaxPacketSize0 = u8(gadget->ep0->maxpacket),
      .bNumConfigurations = count_configurations(cdev, other_speed(gadget->speed)),
      .bRESERVED = 0,
  };
  memcpy(cdev->req->buf, &qualifier, sizeof(qualifier));
  return sizeof(qualifier);
}

int build_configuration(usb_configuration *config, u8 type, usb_device_speed speed, ByteSpan buffer) {
  size_t length = sizeof(usb_config_descriptor);
  auto append = [&](usb_descriptor_list list) {
    if (!list) return 0;
    int added = usb_descriptor_fillbuf(buffer.subspan(length), list);
    if (added > 0) length += added;
    return std::min(added, 0);
  };
  if (int error = append(config->descriptors)) return error;
  for (usb_function &f : functions(config))
    if (int error = append(function_descriptors(&f, speed))) return error;

  usb_config_descriptor header = {
      .bLength = sizeof(header),
      .bDescriptorType = type,
      .wTotalLength = u16(length),
      .bNumInterfaces = config->next_interface_id,
      .bConfigurationValue = config->bConfigurationValue,
      .iConfiguration = config->iConfiguration,
      .bmAttributes = u8(USB_CONFIG_ATT_ONE | config->bmAttributes),
      .bMaxPower = power_units(config),
  };
  memcpy(buffer.data(), &header, sizeof(header));
  return int(length);
}

int configuration_descriptor(usb_composite_dev *cdev, u8 type, u8 index) {
  usb_device_speed speed = cdev->gadget->speed;
  if (type == USB_DT_OTHER_SPEED_CONFIG) {
    if (speed >= USB_SPEED_SUPER) return -EOPNOTSUPP;
    speed = other_speed(speed);
  }
  int result = -EINVAL;
  for_each_configuration(cdev, speed, [&](usb_configuration *config) {
    if (index--) return true;
    result = build_configuration(config, type, speed, answer_buffer(cdev));
    return false;
  });
  return result;
}

int bos_descriptor(usb_composite_dev *cdev) {
  usb_gadget *gadget = cdev->gadget;
  if (gadget->speed < USB_SPEED_SUPER) return -EOPNOTSUPP;
  struct Capabilities {
    usb_bos_descriptor bos;
    usb_ext_cap_descriptor extension;
    usb_ss_cap_descriptor superspeed;
  };
  constexpr u32 kLinkPowerManagement = 0x2, kBestEffortLatency = 0x4;
  constexpr u16 kAllSpeeds = 0x000f;
  constexpr u8 kFullSpeedAndAbove = 1;

  usb_dcd_config_params latency = {.bU1devExitLat = 1, .bU2DevExitLat = 500};
  if (gadget->ops->get_config_params) gadget->ops->get_config_params(gadget, &latency);
  Capabilities answer = {
      .bos = {.bLength = sizeof(usb_bos_descriptor),
              .bDescriptorType = USB_DT_BOS,
              .wTotalLength = sizeof(answer),
              .bNumDeviceCaps = 2},
      .extension = {.bLength = sizeof(usb_ext_cap_descriptor),
                    .bDescriptorType = USB_DT_DEVICE_CAPABILITY,
                    .bDevCapabilityType = USB_CAP_TYPE_EXT,
                    .bmAttributes = kLinkPowerManagement | kBestEffortLatency},
      .superspeed = {.bLength = sizeof(usb_ss_cap_descriptor),
                     .bDescriptorType = USB_DT_DEVICE_CAPABILITY,
                     .bDevCapabilityType = USB_SS_CAP_TYPE,
                     .bmAttributes = 0,
                     .wSpeedSupported = kAllSpeeds,
                     .bFunctionalitySupport = kFullSpeedAndAbove,
                     .bU1devExitLat = latency.bU1devExitLat,
                     .bU2DevExitLat = latency.bU2DevExitLat},
  };
  memcpy(cdev->req->buf, &answer, sizeof(answer));
  return sizeof(answer);
}

}  // namespace

int get_descriptor(usb_composite_dev *cdev, const devrequest *ctrl) {
  u8 type = ctrl->value >> 8, index = ctrl->value & 0xff;
  switch (type) {
    case USB_DT_DEVICE: return device_descriptor(cdev);
    case USB_DT_DEVICE_QUALIFIER: return device_qualifier(cdev);
    case USB_DT_OTHER_SPEED_CONFIG:
    case USB_DT_CONFIG: return configuration_descriptor(cdev, type, index);
    case USB_DT_STRING: return get_string(cdev, ctrl->index, index);
    case USB_DT_BOS: return bos_descriptor(cdev);
    default: return -EOPNOTSUPP;
  }
}

int usb_descriptor_fillbuf(ByteSpan buf, usb_descriptor_list src) {
  if (!src) return -EINVAL;
  size_t length = 0;
  for (; *src; src++) {
    size_t size = header_of(*src)->bLength;
    if (size > buf.size() - length) return -EINVAL;
    memcpy(buf.data() + length, *src, size);
    length += size;
  }
  return int(length);
}

}  // namespace tarn
