// Control requests: the standard ones are answered here, the others go to the function that they concern.
#include <algorithm>

#include "composite_requests.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

usb_function *addressed_interface(const usb_composite_dev *cdev, const devrequest *ctrl) {
  uint interface = ctrl->index & 0xff;
  return cdev->config && interface < MAX_CONFIG_INTERFACES ? cdev->config->interface[interface] : nullptr;
}

u8 *answer_buffer(usb_composite_dev *cdev) { return static_cast<u8 *>(cdev->req->buf); }

int set_configuration(usb_composite_dev *cdev, const devrequest *ctrl) { return set_config(cdev, ctrl->value); }

int get_configuration(usb_composite_dev *cdev, const devrequest *) {
  *answer_buffer(cdev) = cdev->config ? cdev->config->bConfigurationValue : 0;
  return 1;
}

int get_interface(usb_composite_dev *cdev, const devrequest *ctrl) {
  usb_function *f = addressed_interface(cdev, ctrl);
  if (!f) return -EOPNOTSUPP;
  int setting = f->get_alt ? f->get_alt(f, ctrl->index & 0xff) : 0;
  if (setting < 0) return setting;
  *answer_buffer(cdev) = u8(setting);
  return 1;
}

int set_interface(usb_composite_dev *cdev, const devrequest *ctrl) {
  usb_function *f = addressed_interface(cdev, ctrl);
  return f ? std::min(f->set_alt(f, ctrl->index & 0xff, ctrl->value), 0) : -EOPNOTSUPP;
}

struct StandardRequest {
  u8 request, type;
  int (*answer)(usb_composite_dev *cdev, const devrequest *ctrl);
};
constexpr u8 kToHost = USB_DIR_IN;
constexpr StandardRequest kStandardRequests[] = {
    {USB_REQ_GET_DESCRIPTOR, kToHost | USB_RECIP_DEVICE, get_descriptor},
    {USB_REQ_SET_CONFIGURATION, USB_RECIP_DEVICE, set_configuration},
    {USB_REQ_GET_CONFIGURATION, kToHost | USB_RECIP_DEVICE, get_configuration},
    {USB_REQ_GET_INTERFACE, kToHost | USB_RECIP_INTERFACE, get_interface},
    {USB_REQ_SET_INTERFACE, USB_RECIP_INTERFACE, set_interface},
};

usb_function *owner_of_endpoint(const usb_composite_dev *cdev, u8 address) {
  for (usb_function &f : functions(cdev->config))
    if (f.endpoints & endpoint_bit(address)) return &f;
  return nullptr;
}

usb_function *addressed_function(const usb_composite_dev *cdev, const devrequest *ctrl) {
  switch (ctrl->requesttype & USB_RECIP_MASK) {
    case USB_RECIP_INTERFACE: return addressed_interface(cdev, ctrl);
    case USB_RECIP_ENDPOINT: return owner_of_endpoint(cdev, ctrl->index & 0xff);
    // Some hosts send requests for the interface to the device. With a single interface it is clear which one is meant.
    case USB_RECIP_DEVICE: return cdev->config->next_interface_id == 1 ? addressed_interface(cdev, ctrl) : nullptr;
    default: return nullptr;
  }
}

int delegate(usb_composite_dev *cdev, const devrequest *ctrl) {
  if (!cdev->config) return -EOPNOTSUPP;
  usb_function *f = addressed_function(cdev, ctrl);
  if (f && f->setup) return f->setup(f, ctrl);
  return cdev->config->setup ? cdev->config->setup(cdev->config, ctrl) : -EOPNOTSUPP;
}

}  // namespace

void composite_setup_complete(usb_ep *, usb_request *) {}

int composite_answer(usb_composite_dev *cdev, const devrequest *ctrl, int length) {
  usb_ep *ep0 = cdev->gadget->ep0;
  cdev->req->length = std::min<u32>(length, ctrl->length);
  cdev->req->zero = cdev->req->length < ctrl->length;
  int error = ep0->ops->queue(ep0, cdev->req);
  if (error) cdev->req->status = 0;
  return error;
}

int composite_setup(usb_gadget *gadget, const devrequest *ctrl) {
  auto *cdev = static_cast<usb_composite_dev *>(gadget->dev.driver_data);
  cdev->req->zero = false;
  cdev->req->complete = composite_setup_complete;
  cdev->req->length = cdev->bufsiz;
  gadget->ep0->driver_data = cdev;

  for (const StandardRequest &standard : kStandardRequests) {
    if (ctrl->request != standard.request || ctrl->requesttype != standard.type) continue;
    int length = standard.answer(cdev, ctrl);
    if (length == -EOPNOTSUPP) break;
    return length < 0 ? length : composite_answer(cdev, ctrl, length);
  }
  return delegate(cdev, ctrl);
}

}  // namespace tarn
