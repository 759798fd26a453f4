// The enumeration of a new device: the size of its packets, its address, its configuration and its names.
#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Asks for `length` bytes of the device descriptor, but accepts any answer of at least `expected` bytes.
int get_descriptor_len(usb_device *udev, int length, int expected) {
  u8 buffer[64] = {};
  int received = usb_get_descriptor(udev, USB_DT_DEVICE, 0, buffer, length);
  if (received < 0) {
    printf("unable to get device descriptor (error=%d)\n", received);
    return received;
  }
  if (received < expected) {
    printf("USB device descriptor short read (expected %i, got %i)\n", expected, received);
    return -EIO;
  }
  memcpy(static_cast<void *>(&udev->descriptor), buffer, sizeof udev->descriptor);
  return 0;
}

int usb_setup_descriptor(usb_device *udev, bool do_read) {
  bool low = udev->speed == USB_SPEED_LOW;
  udev->descriptor.bMaxPacketSize0 = low ? 8 : 64;
  udev->epmaxpacketin[0] = udev->epmaxpacketout[0] = udev->descriptor.bMaxPacketSize0;
  udev->maxpacketsize = low ? 0 : 3;
  // Only at full speed may the device choose the packet size. Until it is known, only the first packet (at least 8
  // bytes) is certain to arrive.
  if (do_read && udev->speed == USB_SPEED_FULL) {
    if (int err = get_descriptor_len(udev, 64, 8)) return err;
    mdelay(1);
  }
  constexpr u8 kSizes[] = {8, 16, 32, 64};
  const u8 *size = std::find(std::begin(kSizes), std::end(kSizes), udev->descriptor.bMaxPacketSize0);
  if (size == std::end(kSizes)) {
    printf("%s: invalid max packet size\n", __func__);
    return -EIO;
  }
  udev->epmaxpacketin[0] = udev->epmaxpacketout[0] = *size;
  udev->maxpacketsize = int(size - kSizes);
  return 0;
}

int set_address(usb_device *udev) {
  usb_pipe default_pipe{u32{PIPE_CONTROL} << 30 | u32(udev->speed) << 26};
  int result = usb_control_msg(udev, default_pipe, USB_REQ_SET_ADDRESS, 0, u16(udev->devnum), 0, nullptr, 0, 100);
  if (result >= 0) return 0;
  printf("\n      USB device not accepting new address (error=%lX)\n", udev->status);
  return result;
}

int read_configuration(usb_device *udev) {
  int length = usb_get_configuration_len(udev, 0);
  if (length < 0) return length;
  auto buffer = HeapPtr<u8>::zeroed(length);
  if (!buffer) return -ENOMEM;
  int received = usb_get_configuration_no(udev, 0, buffer.get(), length);
  if (received < 0) return received;
  usb_parse_config(udev, bytes_at(buffer.get(), size_t(received)));
  return 0;
}

void read_name(usb_device *udev, u8 index, char (&name)[32]) {
  name[0] = 0;
  if (index && usb_string(udev, index, name, sizeof name) < 0) name[0] = 0;
}

}  // namespace

int usb_select_config(usb_device *udev) {
  constexpr int kWhole = sizeof(usb_device_descriptor);
  if (int err = get_descriptor_len(udev, kWhole, kWhole)) return err;
  mdelay(1);  // some devices fail when the next request follows in the same frame
  if (int err = read_configuration(udev)) {
    printf("usb_new_device: Cannot read configuration, skipping device %04x:%04x\n", +udev->descriptor.idVendor,
           +udev->descriptor.idProduct);
    return err;
  }
  if (usb_control_msg(udev, usb_sndctrlpipe(udev), USB_REQ_SET_CONFIGURATION, 0, udev->config.desc.bConfigurationValue,
                      0, nullptr, 0, 100)) {
    printf("failed to set default configuration len %d, status %lX\n", udev->act_len, udev->status);
    return -EIO;
  }
  udev->toggle[0] = udev->toggle[1] = 0;
  mdelay(10);  // devices need this time before the next request
  read_name(udev, udev->descriptor.iManufacturer, udev->mf);
  read_name(udev, udev->descriptor.iProduct, udev->prod);
  read_name(udev, udev->descriptor.iSerialNumber, udev->serial);
  return 0;
}

int usb_setup_device(usb_device *udev, bool do_read, const usb_device *parent) {
  int address = std::exchange(udev->devnum, 0);
  if (int err = usb_alloc_device(udev)) {
    printf("Cannot allocate device context to get SLOT_ID\n");
    return err;
  }
  if (int err = usb_setup_descriptor(udev, do_read)) return err;
  if (!parent) (void)usb_reset_root_port(udev);  // none of our controllers needs it
  udev->devnum = address;
  if (int err = set_address(udev)) return err;
  mdelay(10);
  if (!do_read)
    if (int err = usb_setup_descriptor(udev, true)) return err;
  return usb_select_config(udev);
}

}  // namespace tarn
