// The device controllers, and the gadget driver that is bound to each of them.
#include <algorithm>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "drivers/core/device.h"
#include "drivers/usb/gadget/gadget.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct usb_udc {
  usb_gadget_driver *driver;  // null while the controller is free
  usb_gadget *gadget;
  list_head list;
};

constinit list_head udc_list = {&udc_list, &udc_list};

template <class Condition>
usb_udc *find_udc(Condition condition) {
  for (usb_udc &udc : list_range<&usb_udc::list>(&udc_list))
    if (condition(udc)) return &udc;
  return nullptr;
}

void set_pullup(usb_gadget *gadget, bool on) {
  if (gadget->ops->pullup) gadget->ops->pullup(gadget, on);
}

void usb_gadget_remove_driver(usb_udc *udc) {
  usb_gadget *gadget = udc->gadget;
  set_pullup(gadget, false);
  if (udc->driver->disconnect) udc->driver->disconnect(gadget);
  if (udc->driver->unbind) udc->driver->unbind(gadget);
  if (gadget->ops->udc_stop) gadget->ops->udc_stop(gadget);
  udc->driver = nullptr;
}

int start_driver(usb_gadget *gadget, usb_gadget_driver *driver) {
  if (gadget->ops->udc_set_speed) gadget->ops->udc_set_speed(gadget, std::min(gadget->max_speed, driver->speed));
  if (int error = driver->bind(gadget)) return error;
  if (int error = gadget->ops->udc_start ? gadget->ops->udc_start(gadget, driver) : 0) {
    if (driver->unbind) driver->unbind(gadget);
    return error;
  }
  set_pullup(gadget, true);
  return 0;
}

}  // namespace

int usb_add_gadget_udc(udevice *parent, usb_gadget *gadget) {
  auto udc = HeapPtr<usb_udc>::zeroed();
  if (!udc) return -ENOMEM;
  gadget->dev.parent = parent;
  usb_gadget_set_state(gadget, USB_STATE_NOTATTACHED);
  udc->gadget = gadget;
  list_add_tail(&udc.release()->list, &udc_list);
  return 0;
}

void usb_del_gadget_udc(usb_gadget *gadget) {
  HeapPtr<usb_udc> udc{find_udc([&](const usb_udc &candidate) { return candidate.gadget == gadget; })};
  if (!udc) {
    log_err(UCLASS_USB_GADGET_GENERIC, "gadget not registered.\n");
    return;
  }
  list_del(&udc->list);
  if (udc->driver) usb_gadget_remove_driver(udc.get());
}

int usb_gadget_probe_driver(usb_gadget_driver *driver) {
  if (!driver || !driver->bind || !driver->setup) return -EINVAL;
  usb_udc *udc = find_udc([](const usb_udc &candidate) { return !candidate.driver; });
  if (!udc) {
    puts("couldn't find an available UDC\n");
    return -ENODEV;
  }
  udc->driver = driver;
  int error = start_driver(udc->gadget, driver);
  if (!error) return 0;
  if (error != -EISNAM) log_err(UCLASS_USB_GADGET_GENERIC, "failed to start %s: %d\n", driver->function, error);
  udc->driver = nullptr;
  return error;
}

int usb_gadget_unregister_driver(usb_gadget_driver *driver) {
  if (!driver || !driver->unbind) return -EINVAL;
  usb_udc *udc = find_udc([&](const usb_udc &candidate) { return candidate.driver == driver; });
  if (!udc) return -ENODEV;
  usb_gadget_remove_driver(udc);
  usb_gadget_set_state(udc->gadget, USB_STATE_NOTATTACHED);
  return 0;
}

void usb_gadget_udc_reset(usb_gadget *gadget, usb_gadget_driver *driver) {
  driver->reset(gadget);
  usb_gadget_set_state(gadget, USB_STATE_DEFAULT);
}

int usb_gadget_map_request(usb_gadget *, usb_request *req, int) {
  req->dma = ulong(req->buf);
  clean_for_device(req->buf, req->length);
  return 0;
}

void usb_gadget_unmap_request(usb_gadget *, usb_request *req, int is_in) {
  if (!is_in) refresh_from_device(req->buf, req->length);
}

}  // namespace tarn
