// The class of device controllers, which callers identify by index.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/usb/gadget/gadget.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kMaxControllers = 4;
udevice *dev_array[kMaxControllers];

bool is_index(int index) { return index >= 0 && index < kMaxControllers; }

}  // namespace

UCLASS_DRIVER(usb_gadget_generic) = {
    .name = "usb",
    .id = UCLASS_USB_GADGET_GENERIC,
    .flags = UCF_SEQ_ALIAS,
};

int usb_gadget_initialize(int index) {
  if (!is_index(index)) return -EINVAL;
  if (dev_array[index]) return 0;
  udevice *dev = nullptr;
  if (uclass_get_device_by_seq(UCLASS_USB_GADGET_GENERIC, index, &dev) &&
      uclass_get_device(UCLASS_USB_GADGET_GENERIC, index, &dev)) {
    log_err(UCLASS_USB_GADGET_GENERIC, "No USB device found\n");
    return -ENODEV;
  }
  dev_array[index] = dev;
  return 0;
}

int usb_gadget_release(int index) {
  if (!is_index(index) || !dev_array[index]) return -EINVAL;
  int error = device_remove(dev_array[index], DM_REMOVE_NORMAL);
  if (!error) dev_array[index] = nullptr;
  return error;
}

int usb_gadget_handle_interrupts(int index) {
  if (!is_index(index) || !dev_array[index]) return -EINVAL;
  return dm_usb_gadget_handle_interrupts(dev_array[index]);
}

}  // namespace tarn
