// The USB host stack: the devices on the bus, the messages that class drivers send them, and the host controllers that
// transfer these messages. Everything is polled: a transfer has ended when its call returns.
#pragma once

#include "drivers/core/device.h"
#include "drivers/usb/usb.h"

namespace tarn {

enum usb_pipe_type : u32 { PIPE_ISOCHRONOUS, PIPE_INTERRUPT, PIPE_CONTROL, PIPE_BULK };

// Names one endpoint of one device: type in bits 31-30, endpoint number 18-15, device address 14-8, direction 7 and the
// code of endpoint 0's packet size in 1-0.
struct usb_pipe {
  u32 word;
  usb_pipe_type type() const { return usb_pipe_type(word >> 30); }
  uint endpoint() const { return word >> 15 & 0xf; }
  uint device() const { return word >> 8 & 0x7f; }
  bool in() const { return word & USB_DIR_IN; }
};

// How the last transfer of a device ended; 0 is success.
enum usb_transfer_status : ulong {
  USB_ST_STALLED = 0x2,
  USB_ST_BUF_ERR = 0x4,
  USB_ST_BABBLE_DET = 0x8,
  USB_ST_NAK_REC = 0x10,
  USB_ST_CRC_ERR = 0x20,
  USB_ST_BIT_ERR = 0x40,
  USB_ST_OTHER_ERR = 0x80,
  USB_ST_NOT_PROC = 0x80000000,
};

constexpr int USB_MAXINTERFACES = 8, USB_MAXENDPOINTS = 16;
constexpr int USB_MAX_DEVICE = 127;

// An interface: the descriptor of its first alternate setting, and the endpoints of all its settings.
struct usb_interface {
  usb_interface_descriptor desc;
  u8 no_of_ep, num_altsetting, act_altsetting;
  usb_endpoint_descriptor ep_desc[USB_MAXENDPOINTS];
  usb_ss_ep_comp_descriptor ss_ep_comp_desc[USB_MAXENDPOINTS];
};

// The endpoints of the first setting, which is the one in use.
inline std::span<const usb_endpoint_descriptor> usb_active_endpoints(const usb_interface &interface) {
  u8 count = interface.desc.bNumEndpoints;
  return {interface.ep_desc, count < interface.no_of_ep ? count : interface.no_of_ep};
}

struct usb_config {
  usb_config_descriptor desc;
  u8 no_of_if;
  usb_interface if_desc[USB_MAXINTERFACES];
};

// A device on the bus. During enumeration it is on the stack. Probing its udevice copies it to the udevice's data, so
// pointers to it from before the probe become invalid.
struct usb_device {
  int devnum;  // address on the bus; 0 until it has one
  usb_device_speed speed;
  char mf[32], prod[32], serial[32];
  int maxpacketsize;                          // of endpoint 0, encoded as in a usb_pipe
  uint toggle[2], halted[2];                  // a bit for each endpoint number; [0] for IN, [1] for OUT
  int epmaxpacketin[16], epmaxpacketout[16];  // by endpoint number
  int configno;
  usb_device_descriptor descriptor;
  usb_config config;
  bool have_langid;
  int string_langid;
  void *privptr;  // of the class driver
  ulong status;
  int act_len;
  int maxchild;  // ports of a hub
  int portnr;    // on the hub above, from 1; 0 for a root hub
  uint slot_id;
  udevice *dev;  // its udevice; during enumeration, that of the hub or bus above
  udevice *controller_dev;
};

inline usb_pipe usb_make_pipe(usb_pipe_type type, const usb_device *udev, uint endpoint, bool in) {
  return {u32(type) << 30 | (endpoint & 0xf) << 15 | u32(udev->devnum) << 8 | (in ? USB_DIR_IN : 0) |
          u32(udev->maxpacketsize)};
}
inline usb_pipe usb_sndctrlpipe(const usb_device *udev) { return usb_make_pipe(PIPE_CONTROL, udev, 0, false); }
inline usb_pipe usb_rcvctrlpipe(const usb_device *udev) { return usb_make_pipe(PIPE_CONTROL, udev, 0, true); }
inline usb_pipe usb_sndbulkpipe(const usb_device *udev, uint ep) { return usb_make_pipe(PIPE_BULK, udev, ep, false); }
inline usb_pipe usb_rcvbulkpipe(const usb_device *udev, uint ep) { return usb_make_pipe(PIPE_BULK, udev, ep, true); }
inline usb_pipe usb_rcvintpipe(const usb_device *udev, uint ep) {
  return usb_make_pipe(PIPE_INTERRUPT, udev, ep, true);
}

inline uint usb_gettoggle(const usb_device *udev, usb_pipe pipe) {
  return udev->toggle[!pipe.in()] >> pipe.endpoint() & 1;
}
inline void usb_settoggle(usb_device *udev, usb_pipe pipe, uint toggle) {
  uint &bits = udev->toggle[!pipe.in()];
  bits = (bits & ~(1u << pipe.endpoint())) | toggle << pipe.endpoint();
}

// Messages to a device. With buffers of whole cache lines, the controller drivers needn't copy the data.
[[nodiscard]] int usb_control_msg(usb_device *udev, usb_pipe pipe, u8 request, u8 requesttype, u16 value, u16 index,
                                  void *data, u16 size, int timeout);  // the number of bytes, or a negative error
[[nodiscard]] int usb_bulk_msg(usb_device *udev, usb_pipe pipe, void *data, int len, int *actual_length, int timeout);
[[nodiscard]] int usb_int_msg(usb_device *udev, usb_pipe pipe, void *buffer, int transfer_len, int interval,
                              bool nonblock);
int usb_maxpacket(const usb_device *udev, usb_pipe pipe);
[[nodiscard]] int usb_get_descriptor(usb_device *udev, u8 type, u8 index, void *buf, int size);
[[nodiscard]] int usb_get_configuration_len(usb_device *udev, int cfgno);
[[nodiscard]] int usb_get_configuration_no(usb_device *udev, int cfgno, u8 *buffer, int length);
[[nodiscard]] int usb_get_string(usb_device *udev, u16 langid, u8 index, void *buf, int size);
[[nodiscard]] int usb_string(usb_device *udev, int index, char *buf,
                             size_t size);  // in Latin-1; returns its length or an error
[[nodiscard]] int usb_set_interface(usb_device *udev, int interface, int alternate);
int usb_clear_halt(usb_device *udev, usb_pipe pipe);

struct int_queue;

// The operations of a host controller; only the first three are required.
struct dm_usb_ops {
  // Also answers the requests to the controller's root hub, which looks like any other hub.
  int (*control)(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, devrequest *setup);
  int (*bulk)(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length);
  int (*interrupt)(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length, int interval,
                   bool nonblock);
  // A queue of `count` interrupt transfers, each with its part of the buffer. They are polled in order.
  int_queue *(*create_int_queue)(udevice *bus, usb_device *udev, usb_pipe pipe, int count, int element_size,
                                 void *buffer, int interval);
  void *(*poll_int_queue)(udevice *bus, usb_device *udev, int_queue *queue);  // null: no further transfer has ended
  int (*destroy_int_queue)(udevice *bus, usb_device *udev, int_queue *queue);
  int (*alloc_device)(udevice *bus, usb_device *udev);  // before it gets its address
  int (*free_device)(udevice *bus, usb_device *udev);   // if it can't be used
  int (*reset_root_port)(udevice *bus, usb_device *udev);
  int (*update_hub_device)(udevice *bus, usb_device *udev);  // tells the controller that the device is a hub
  int (*get_max_xfer_size)(udevice *bus, size_t *size);      // of one bulk transfer
  int (*lock_async)(udevice *bus, bool lock);                // true: many bulk transfers will follow each other
};

// These call the operations of the device's host controller.
[[nodiscard]] int submit_control_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length, devrequest *setup);
[[nodiscard]] int submit_bulk_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length);
[[nodiscard]] int submit_int_msg(usb_device *udev, usb_pipe pipe, void *buffer, int length, int interval,
                                 bool nonblock);
[[nodiscard]] int usb_alloc_device(usb_device *udev);
int usb_free_device(usb_device *udev);
[[nodiscard]] int usb_reset_root_port(usb_device *udev);
[[nodiscard]] int usb_update_hub_device(usb_device *udev);
[[nodiscard]] int usb_get_max_xfer_size(usb_device *udev, size_t *size);
int usb_lock_async(usb_device *udev, bool lock);
bool usb_disable_asynch(bool disable);  // returns whether asynchronous transfers were allowed

// The class's data for each controller.
struct usb_bus_priv {
  int next_addr;          // addresses given out so far
  bool desc_before_addr;  // set by the controller's driver: read a device's descriptor before giving it an address
  bool companion;         // takes the slower devices that another controller hands over
};

// Which fields of a usb_device_id must match. A table of ids ends with an entry without flags.
enum usb_match_flags : u16 {
  USB_DEVICE_ID_MATCH_VENDOR = 0x001,
  USB_DEVICE_ID_MATCH_PRODUCT = 0x002,
  USB_DEVICE_ID_MATCH_DEV_LO = 0x004,
  USB_DEVICE_ID_MATCH_DEV_HI = 0x008,
  USB_DEVICE_ID_MATCH_DEV_CLASS = 0x010,
  USB_DEVICE_ID_MATCH_DEV_SUBCLASS = 0x020,
  USB_DEVICE_ID_MATCH_DEV_PROTOCOL = 0x040,
  USB_DEVICE_ID_MATCH_INT_CLASS = 0x080,
  USB_DEVICE_ID_MATCH_INT_SUBCLASS = 0x100,
  USB_DEVICE_ID_MATCH_INT_PROTOCOL = 0x200,
  USB_DEVICE_ID_MATCH_INT_NUMBER = 0x400,
};
struct usb_device_id {
  u16 match_flags;
  u16 idVendor, idProduct, bcdDevice_lo, bcdDevice_hi;
  u8 bDeviceClass, bDeviceSubClass, bDeviceProtocol;
  u8 bInterfaceClass, bInterfaceSubClass, bInterfaceProtocol, bInterfaceNumber;
  ulong driver_info;
};
struct usb_driver_entry {
  const tarn::driver *driver;
  const usb_device_id *match;
};
LINKER_LIST(usb_driver_entry, usb_driver_entry)
#define USB_DEVICE_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::usb_driver_entry, usb_driver_entry, entry)

// The platform data that buses and hubs keep for each device below them.
struct usb_dev_plat {
  usb_device_id id;
  int devnum;
  usb_device *udev;  // the device as enumerated; null once it is probed
  int configno;
};

// The stack as a whole.
extern bool usb_started;
[[nodiscard]] int usb_init();
int usb_stop();  // also called before an operating system starts

udevice *usb_get_bus(udevice *dev);
// The usb_device of a udevice that is probed.
inline usb_device *usb_device_of(const udevice *dev) { return parent_priv<usb_device>(dev); }
// The hub that a device is connected to, also during enumeration; null for a root hub.
udevice *usb_parent_hub(const usb_device *udev);
// Finds the high-speed hub that translates transfers to a slower device, and the port of that hub. The address is 0 if
// there is no such hub.
void usb_find_usb2_hub_address_port(const usb_device *udev, u8 *hub_address, u8 *hub_port);

// Enumerating the device on a port, and finding its driver.
[[nodiscard]] int usb_scan_device(udevice *parent, int port, usb_device_speed speed, udevice **devp);
[[nodiscard]] int usb_setup_device(usb_device *udev, bool do_read, const usb_device *parent);
[[nodiscard]] int usb_select_config(usb_device *udev);
void usb_parse_config(usb_device *udev, ByteView configuration);
bool usb_match_one_id(const usb_device_descriptor *desc, const usb_interface_descriptor *int_desc,
                      const usb_device_id *id);
[[nodiscard]] int usb_child_post_bind(udevice *dev);
[[nodiscard]] int usb_child_pre_probe(udevice *dev);

}  // namespace tarn
