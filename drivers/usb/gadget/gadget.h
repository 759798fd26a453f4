// The board as a USB device: what a device controller offers (endpoints, and requests that move data through them) and
// what it tells the gadget driver that is bound to it. There are no interrupts: events are handled inside
// usb_gadget_handle_interrupts(), which the code that runs a gadget must call in a loop.
#pragma once

#include "drivers/usb/usb.h"
#include "lib/containers/list.h"

namespace tarn {

struct udevice;
struct usb_ep;
struct usb_gadget;
struct usb_gadget_driver;

enum usb_device_state : int {
  USB_STATE_NOTATTACHED,
  USB_STATE_ATTACHED,
  USB_STATE_POWERED,
  USB_STATE_RECONNECTING,
  USB_STATE_UNAUTHENTICATED,
  USB_STATE_DEFAULT,
  USB_STATE_ADDRESS,
  USB_STATE_CONFIGURED,
  USB_STATE_SUSPENDED,
};

// A transfer. The buffer must start on a cache line and share its last line with no other data. Except on endpoint 0,
// the `length` of an OUT transfer must be a multiple of the packet size.
struct usb_request {
  void *buf;
  u32 length;
  ulong dma;  // the buffer's address for the controller, set by usb_gadget_map_request()
  bool no_interrupt : 1;
  bool zero : 1;  // end an IN transfer of whole packets with a zero-length packet
  void (*complete)(usb_ep *ep, usb_request *req);
  void *context;
  list_head list;  // for the controller driver
  int status;      // 0 or a negative error; -EINPROGRESS while queued
  u32 actual;      // bytes moved
};

struct usb_ep_ops {
  int (*enable)(usb_ep *ep, const usb_endpoint_descriptor *desc);
  int (*disable)(usb_ep *ep);
  usb_request *(*alloc_request)(usb_ep *ep);
  void (*free_request)(usb_ep *ep, usb_request *req);
  int (*queue)(usb_ep *ep, usb_request *req);
  int (*dequeue)(usb_ep *ep, usb_request *req);
  int (*set_halt)(usb_ep *ep, int value);
  int (*set_wedge)(usb_ep *ep);
};

struct usb_ep {
  void *driver_data;  // not null: claimed by a function
  const char *name;   // such as "ep1in"; the controller may append the type of an enabled endpoint
  const usb_ep_ops *ops;
  list_head ep_list;
  u16 maxpacket;
  u8 maxburst;
  const usb_endpoint_descriptor *desc;  // null while the endpoint is disabled
};

// How long the controller needs to leave the power-saving link states, in microseconds.
struct usb_dcd_config_params {
  u8 bU1devExitLat;
  u16 bU2DevExitLat;
};

// The operations of a device controller. Any of them may be null.
struct usb_gadget_ops {
  int (*get_frame)(usb_gadget *gadget);
  int (*wakeup)(usb_gadget *gadget);
  int (*set_selfpowered)(usb_gadget *gadget, int is_selfpowered);
  int (*vbus_draw)(usb_gadget *gadget, uint milliamperes);
  int (*pullup)(usb_gadget *gadget, int is_on);
  void (*get_config_params)(usb_gadget *gadget, usb_dcd_config_params *params);
  int (*udc_start)(usb_gadget *gadget, usb_gadget_driver *driver);
  int (*udc_stop)(usb_gadget *gadget);
  int (*ep_conf)(usb_gadget *gadget, usb_ep *ep, usb_endpoint_descriptor *desc);
  void (*udc_set_speed)(usb_gadget *gadget, usb_device_speed speed);
};

// A device controller.
struct usb_gadget {
  const usb_gadget_ops *ops;
  usb_ep *ep0;
  list_head ep_list;  // the other endpoints
  usb_device_speed speed;
  usb_device_speed max_speed;
  usb_device_state state;
  bool is_dualspeed;
  const char *name;
  struct device {
    udevice *parent;    // the controller
    void *driver_data;  // for the gadget driver
  } dev;
};

inline auto endpoints(const usb_gadget *gadget) { return list_range<&usb_ep::ep_list>(&gadget->ep_list); }
inline bool gadget_is_superspeed(const usb_gadget *gadget) { return gadget->max_speed > USB_SPEED_WIRELESS; }

// A gadget driver, which answers the host. `setup` handles a control request: it returns 0 or more if it has answered,
// a negative error to stall the request, or USB_GADGET_DELAYED_STATUS.
struct usb_gadget_driver {
  const char *function;
  usb_device_speed speed;  // the highest that it supports
  int (*bind)(usb_gadget *gadget);
  void (*unbind)(usb_gadget *gadget);
  int (*setup)(usb_gadget *gadget, const devrequest *ctrl);
  void (*disconnect)(usb_gadget *gadget);
  void (*suspend)(usb_gadget *gadget);
  void (*resume)(usb_gadget *gadget);
  void (*reset)(usb_gadget *gadget);
};

// The status stage waits until the function queues a request on endpoint 0.
constexpr int USB_GADGET_DELAYED_STATUS = 0x7fff;

// --- For code that runs a gadget; controllers are identified by their index, 0 to 3 ---

[[nodiscard]] int usb_gadget_initialize(int index);
int usb_gadget_release(int index);
// Handles the events since the last call.
int usb_gadget_handle_interrupts(int index);
// Implemented by the controller driver, for usb_gadget_handle_interrupts().
int dm_usb_gadget_handle_interrupts(udevice *dev);

// --- For gadget drivers ---

// Binds to the first free controller and connects it to the host.
[[nodiscard]] int usb_gadget_probe_driver(usb_gadget_driver *driver);
int usb_gadget_unregister_driver(usb_gadget_driver *driver);

// --- For controller drivers ---

[[nodiscard]] int usb_add_gadget_udc(udevice *parent, usb_gadget *gadget);
void usb_del_gadget_udc(usb_gadget *gadget);
// Hand a request's memory to the controller, and take it back.
int usb_gadget_map_request(usb_gadget *gadget, usb_request *req, int is_in);
void usb_gadget_unmap_request(usb_gadget *gadget, usb_request *req, int is_in);
inline void usb_gadget_giveback_request(usb_ep *ep, usb_request *req) { req->complete(ep, req); }
inline void usb_gadget_set_state(usb_gadget *gadget, usb_device_state state) { gadget->state = state; }
void usb_gadget_udc_reset(usb_gadget *gadget, usb_gadget_driver *driver);

}  // namespace tarn
