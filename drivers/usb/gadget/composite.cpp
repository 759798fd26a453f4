// The life of a composite gadget: binding, the configuration that the host chooses, and unbinding.
#include "drivers/usb/gadget/composite.h"

#include <cstring>

#include "common/dma/dma.h"
#include "composite_requests.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kControlBufferSize = 4096;
constexpr uint kUnconfiguredMilliamperes = 100;

usb_composite_driver *composite;

usb_composite_dev *composite_device(usb_gadget *gadget) {
  return static_cast<usb_composite_dev *>(gadget->dev.driver_data);
}

void forget_functions(usb_configuration *config) {
  for (usb_function &f : functions(config)) {
    list_del(&f.list);
    if (f.unbind) f.unbind(config, &f);
  }
}

int allocate_control_request(usb_composite_dev *cdev) {
  usb_ep *ep0 = cdev->gadget->ep0;
  HeapPtr<u8> buffer = dma_buffer(kControlBufferSize);
  usb_request *req = buffer ? ep0->ops->alloc_request(ep0) : nullptr;
  if (!req) return -ENOMEM;
  req->buf = buffer.release();
  req->complete = composite_setup_complete;
  cdev->req = req;
  cdev->bufsiz = kControlBufferSize;
  ep0->driver_data = cdev;
  return 0;
}

// The request may still be queued if the host has disconnected. Its callback is replaced first, so that the function
// that queued the request isn't called any more.
void free_control_request(usb_composite_dev *cdev) {
  usb_request *req = cdev->req;
  if (!req) return;
  usb_ep *ep0 = cdev->gadget->ep0;
  req->complete = composite_setup_complete;
  if (req->status == -EINPROGRESS) ep0->ops->dequeue(ep0, req);
  free(req->buf);
  ep0->ops->free_request(ep0, req);
}

void composite_unbind(usb_gadget *gadget) {
  usb_composite_dev *cdev = composite_device(gadget);
  free_control_request(cdev);
  for (usb_configuration &config : configurations(cdev)) {
    forget_functions(&config);
    list_del(&config.list);
    if (config.unbind) config.unbind(&config);
    free(&config);
  }
  if (cdev->driver->unbind) cdev->driver->unbind(cdev);
  free(cdev);
  gadget->dev.driver_data = nullptr;
  composite = nullptr;
}

// Prepares the OS string descriptor, a signature and the code of a vendor request, which some hosts ask for.
void prepare_os_string(usb_composite_dev *cdev) {
  if (!cdev->use_os_string) return;
  constexpr char kSignature[] = "MSFT100";
  cdev->b_vendor_code = 0x40;
  for (size_t i = 0; i < std::size(cdev->qw_sign); i++) cdev->qw_sign[i] = u16(kSignature[i]);
}

int composite_bind(usb_gadget *gadget) {
  auto *cdev = static_cast<usb_composite_dev *>(calloc(1, sizeof(usb_composite_dev)));
  if (!cdev) return -ENOMEM;
  cdev->gadget = gadget;
  cdev->driver = composite;
  INIT_LIST_HEAD(&cdev->configs);
  gadget->dev.driver_data = cdev;

  int error = allocate_control_request(cdev);
  if (!error) {
    if (gadget->ops->set_selfpowered) gadget->ops->set_selfpowered(gadget, 1);
    usb_ep_autoconfig_reset(gadget);
    error = composite->bind(cdev);
  }
  if (error) {
    composite_unbind(gadget);
    return error;
  }
  cdev->desc = *composite->dev;
  cdev->desc.bMaxPacketSize0 = u8(gadget->ep0->maxpacket);
  prepare_os_string(cdev);
  return 0;
}

void reset_config(usb_composite_dev *cdev) {
  for (usb_function &f : functions(cdev->config)) {
    f.disable(&f);
    f.endpoints = 0;
  }
  cdev->config = nullptr;
}

void composite_disconnect(usb_gadget *gadget) {
  usb_composite_dev *cdev = composite_device(gadget);
  if (cdev->config) reset_config(cdev);
  if (cdev->driver->disconnect) cdev->driver->disconnect(cdev);
}

void composite_suspend(usb_gadget *gadget) {
  usb_composite_dev *cdev = composite_device(gadget);
  if (cdev->config)
    for (usb_function &f : functions(cdev->config))
      if (f.suspend) f.suspend(&f);
  if (cdev->driver->suspend) cdev->driver->suspend(cdev);
  cdev->suspended = true;
}

void composite_resume(usb_gadget *gadget) {
  usb_composite_dev *cdev = composite_device(gadget);
  if (cdev->driver->resume) cdev->driver->resume(cdev);
  if (cdev->config)
    for (usb_function &f : functions(cdev->config))
      if (f.resume) f.resume(&f);
  cdev->suspended = false;
}

constinit usb_gadget_driver composite_driver = {
    .bind = composite_bind,
    .unbind = composite_unbind,
    .setup = composite_setup,
    .disconnect = composite_disconnect,
    .suspend = composite_suspend,
    .resume = composite_resume,
    .reset = composite_disconnect,
};

u32 endpoint_bits(const usb_function *f, usb_device_speed speed) {
  u32 bits = 0;
  for (usb_descriptor_list list = function_descriptors(f, speed); list && *list; list++)
    if (header_of(*list)->bDescriptorType == USB_DT_ENDPOINT)
      bits |= endpoint_bit(static_cast<const usb_endpoint_descriptor *>(*list)->bEndpointAddress);
  return bits;
}

int start_interfaces(usb_configuration *config, usb_device_speed speed) {
  for (uint i = 0; i < MAX_CONFIG_INTERFACES && config->interface[i]; i++) {
    usb_function *f = config->interface[i];
    f->endpoints = endpoint_bits(f, speed);
    if (int result = f->set_alt(f, i, 0); result < 0) return result;
  }
  return 0;
}

bool lacks_superspeed(usb_configuration *config) {
  for (usb_function &f : functions(config))
    if (!f.ss_descriptors) return true;
  return false;
}

}  // namespace

int set_config(usb_composite_dev *cdev, uint number) {
  usb_gadget *gadget = cdev->gadget;
  if (cdev->config) reset_config(cdev);
  usb_configuration *chosen = nullptr;
  for (usb_configuration &config : configurations(cdev))
    if (config.bConfigurationValue == number) chosen = &config;

  int result = 0;
  uint milliamperes = kUnconfiguredMilliamperes;
  if (chosen && number) {
    cdev->config = chosen;
    result = start_interfaces(chosen, gadget->speed);
    if (result) reset_config(cdev);
    else milliamperes = 2 * power_units(chosen);
  } else if (number) {
    result = -EINVAL;
  }
  if (gadget->ops->vbus_draw) gadget->ops->vbus_draw(gadget, milliamperes);
  return result;
}

int usb_composite_register(usb_composite_driver *driver) {
  if (!driver || !driver->dev || !driver->bind || composite) return -EINVAL;
  if (!driver->name) driver->name = "composite";
  composite_driver.function = driver->name;
  composite_driver.speed = driver->max_speed;
  composite = driver;
  int error = usb_gadget_probe_driver(&composite_driver);
  if (error) composite = nullptr;
  return error;
}

void usb_composite_unregister(usb_composite_driver *driver) {
  if (composite != driver) return;
  usb_gadget_unregister_driver(&composite_driver);
  composite = nullptr;
}

int usb_add_config(usb_composite_dev *cdev, usb_configuration *config) {
  if (!config->bConfigurationValue || !config->bind) return -EINVAL;
  for (const usb_configuration &other : configurations(cdev))
    if (other.bConfigurationValue == config->bConfigurationValue) return -EBUSY;

  config->cdev = cdev;
  config->next_interface_id = 0;
  INIT_LIST_HEAD(&config->functions);
  list_add_tail(&config->list, &cdev->configs);
  int result = config->bind(config);
  if (result < 0) {
    forget_functions(config);
    list_del(&config->list);
    config->cdev = nullptr;
  }
  if (gadget_is_superspeed(cdev->gadget) && lacks_superspeed(config)) cdev->gadget->max_speed = USB_SPEED_HIGH;
  usb_ep_autoconfig_reset(cdev->gadget);
  if (result >= 0) cdev->os_desc_config = config;
  return result;
}

int usb_add_function(usb_configuration *config, usb_function *f) {
  if (!f->set_alt || !f->disable) return -EINVAL;
  list_add_tail(&f->list, &config->functions);
  f->config = config;
  int result = f->bind ? f->bind(config, f) : 0;
  if (result < 0) {
    list_del(&f->list);
    f->config = nullptr;
    return result;
  }
  config->fullspeed |= f->descriptors != nullptr;
  config->highspeed |= f->hs_descriptors != nullptr;
  config->superspeed |= f->ss_descriptors != nullptr;
  return result;
}

int usb_interface_id(usb_configuration *config, usb_function *f) {
  if (config->next_interface_id >= MAX_CONFIG_INTERFACES) return -ENODEV;
  config->interface[config->next_interface_id] = f;
  return config->next_interface_id++;
}

int usb_string_id(usb_composite_dev *cdev) {
  constexpr u8 kLast = 254;
  return cdev->next_string_id < kLast ? ++cdev->next_string_id : -ENODEV;
}

}  // namespace tarn
