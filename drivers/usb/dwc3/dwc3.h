// The DWC3 dual-role USB controller: its state, and the functions that the files of its driver share.
#pragma once

#include "common/dma/dma.h"
#include "drivers/clk/clk.h"
#include "drivers/usb/dwc3/dwc3_registers.h"
#include "drivers/usb/gadget/gadget.h"
#include "drivers/usb/usb_properties.h"

namespace tarn {

struct dwc3;

enum dwc3_ep_flags : u32 {
  EP_ENABLED = 0x01,
  EP_STALL = 0x02,
  EP_WEDGE = 0x04,
  EP_BUSY = 0x10,             // a transfer is running
  EP_PENDING_REQUEST = 0x20,  // the host asked for a transfer while no request was queued
  EP_MISSED_ISOC = 0x40,
};

// A physical endpoint: number 2 n for OUT endpoint n, 2 n + 1 for IN endpoint n. Physical endpoints 0 and 1 form the
// control endpoint; the requests of both are queued at 0.
struct dwc3_ep {
  usb_ep endpoint;
  list_head request_list;  // not yet given to the controller
  list_head req_queued;    // given to the controller
  dwc3_trb *trb_pool;
  u32 free_slot, busy_slot;  // indices in `trb_pool`: next to fill, next to complete
  struct dwc3 *dwc;
  u32 flags;
  u8 number;
  usb_endpoint_type type;
  u8 resource_index;  // identifies the running transfer; 0 if there is none
  u32 interval;       // in microframes
  char name[20];
  bool direction;  // true for IN
};

struct dwc3_request {
  usb_request request;
  dwc3_ep *dep;
  dwc3_trb *trb;  // null until a transfer block is assigned
};

struct dwc3_event_buffer {
  u8 *buf;
  u32 lpos;
};
constexpr u32 DWC3_EVENT_BUFFERS_SIZE = 256;

enum dwc3_ep0_state { EP0_UNCONNECTED, EP0_SETUP_PHASE, EP0_DATA_PHASE, EP0_STATUS_PHASE };
enum dwc3_ep0_next { DWC3_EP0_UNKNOWN, DWC3_EP0_COMPLETE, DWC3_EP0_NRDY_DATA, DWC3_EP0_NRDY_STATUS };

// Connection speeds, as the controller encodes them.
enum dwc3_speed : u8 {
  DWC3_HIGH_SPEED = 0,
  DWC3_FULL_SPEED = 1,
  DWC3_LOW_SPEED = 2,
  DWC3_FULL_SPEED_48MHZ = 3,
  DWC3_SUPER_SPEED = 4,
};

enum dwc3_link_state : u8 {
  DWC3_LINK_U0 = 0,
  DWC3_LINK_U1 = 1,
  DWC3_LINK_U2 = 2,
  DWC3_LINK_U3 = 3,
  DWC3_LINK_RX_DET = 5,
  DWC3_LINK_RECOVERY = 8,
  DWC3_LINK_RESUME = 15,
};

constexpr uint DWC3_ENDPOINTS_NUM = 32;
constexpr uint DWC3_TRB_NUM = 32;  // blocks in an endpoint's pool
constexpr u32 DWC3_EP0_BOUNCE_SIZE = 512;

// What the device tree says about this controller and its PHYs.
struct dwc3_options {
  usb_phy_interface hsphy_mode;
  bool has_lpm_erratum;
  bool is_utmi_l1_suspend;
  bool disable_scramble_quirk;
  bool u2exit_lfps_quirk;
  bool u2ss_inp3_quirk;
  bool req_p1p2p3_quirk;
  bool del_p1p2p3_quirk;
  bool del_phy_power_chg_quirk;
  bool lfps_filter_quirk;
  bool rx_detect_poll_quirk;
  bool dis_u3_susphy_quirk;
  bool dis_u2_susphy_quirk;
  bool dis_del_phy_power_chg_quirk;
  bool dis_tx_ipgap_linecheck_quirk;
  bool dis_enblslpm_quirk;
  bool dis_u2_freeclk_exists_quirk;
  bool tx_de_emphasis_quirk;
  u8 tx_de_emphasis;
  u8 lpm_nyet_threshold;
  u8 hird_threshold;
  u32 fladj;
  bool incrx_mode;  // several burst lengths are allowed
  u32 incrx_size;   // the longest one; 0 keeps the controller's setting
};

struct dwc3 {
  udevice *dev;
  Mmio regs;
  usb_dr_mode dr_mode;
  usb_device_speed maximum_speed;
  clk *ref_clk;
  dwc3_options options;

  u32 revision;
  u8 num_out_eps, num_in_eps;
  uint num_event_buffers;
  dwc3_event_buffer *ev_buffs;

  // Device mode.
  usb_gadget gadget;
  usb_gadget_driver *gadget_driver;
  dwc3_ep *eps[DWC3_ENDPOINTS_NUM];  // by physical number; null if the controller lacks the endpoint
  u32 failed_starts;                 // bit n: a request of physical endpoint n could not be started
  dwc3_speed speed;
  dwc3_link_state link_state;
  u32 u1u2;  // enable bits of the link states U1 and U2, saved while these are disabled
  bool is_selfpowered;
  bool start_config_issued;
  bool setup_packet_pending;
  bool test_mode;
  u8 test_mode_nr;

  // Control transfers.
  devrequest *ctrl_req;
  dwc3_trb *ep0_trb;
  u8 *ep0_bounce;  // bounce buffer for OUT data that doesn't fill whole packets
  u8 *setup_buf;   // data of the requests that the driver answers itself
  dwc3_request ep0_usb_req;
  dwc3_ep0_state ep0state;
  dwc3_ep0_next ep0_next_event;
  u32 ep0_direct_length;  // if `ep0_bounced`: the bytes received directly into the request's buffer
  bool ep0_bounced;
  bool ep0_expect_in;
  bool three_stage_setup;
  bool delayed_status;
  u16 isoch_delay;
  u8 u1sel, u1pel;
  u16 u2sel, u2pel;
};

inline dwc3 *gadget_to_dwc(usb_gadget *gadget) { return container_of<&dwc3::gadget>(gadget); }
inline dwc3_ep *to_dwc3_ep(usb_ep *ep) { return container_of<&dwc3_ep::endpoint>(ep); }
inline dwc3_request *to_dwc3_request(usb_request *req) { return container_of<&dwc3_request::request>(req); }
// Returns the first request of an endpoint's list, or null if the list is empty.
inline dwc3_request *first_request(const list_head *list) {
  return list_empty(list) ? nullptr : to_dwc3_request(container_of<&usb_request::list>(list->next));
}
inline bool is_isochronous(const dwc3_ep *dep) { return dep->type == USB_ENDPOINT_XFER_ISOC; }

// --- The core ---

void dwc3_of_parse(dwc3 *dwc);
// Identifies and resets the controller and starts it in its role.
[[nodiscard]] int dwc3_init(dwc3 *dwc);
void dwc3_remove(dwc3 *dwc);

// --- The device side ---

[[nodiscard]] int dwc3_gadget_init(dwc3 *dwc);
void dwc3_gadget_exit(dwc3 *dwc);
// Handles the events that have arrived since the last call.
void dwc3_gadget_qtarn_handle_interrupt(dwc3 *dwc);
[[nodiscard]] int dwc3_gadget_set_test_mode(dwc3 *dwc, int mode);
[[nodiscard]] int dwc3_gadget_wakeup(usb_gadget *gadget);
void dwc3_link_changed(dwc3 *dwc, dwc3_link_state next);
// Calls a callback of the bound gadget driver, if there is a driver and it has that callback.
void dwc3_tell_driver(dwc3 *dwc, void (*usb_gadget_driver::*callback)(usb_gadget *));

struct dwc3_ep_params {
  u32 param0, param1, param2;
};
[[nodiscard]] int dwc3_send_gadget_ep_cmd(dwc3 *dwc, uint ep, u32 cmd, const dwc3_ep_params &params);
[[nodiscard]] int dwc3_send_gadget_generic_command(dwc3 *dwc, u32 cmd, u32 param);

extern const usb_ep_ops dwc3_gadget_ep_ops;
void dwc3_name_endpoint(dwc3_ep *dep);  // sets the name of a disabled endpoint, such as "ep1in"
[[nodiscard]] int __dwc3_gadget_ep_enable(dwc3_ep *dep, const usb_endpoint_descriptor *desc, bool ignore);
int __dwc3_gadget_ep_disable(dwc3_ep *dep);
usb_request *dwc3_gadget_ep_alloc_request(usb_ep *ep);
void dwc3_gadget_ep_free_request(usb_ep *ep, usb_request *req);
int __dwc3_gadget_ep_set_halt(dwc3_ep *dep, int value, int protocol);
[[nodiscard]] int dwc3_gadget_ep_set_wedge(usb_ep *ep);

// --- Transfers ---

[[nodiscard]] int __dwc3_gadget_ep_queue(dwc3_ep *dep, dwc3_request *req);
[[nodiscard]] int dwc3_gadget_ep_dequeue(usb_ep *ep, usb_request *request);
void dwc3_gadget_giveback(dwc3_ep *dep, dwc3_request *req, int status);
// Starts the transfer whose first block is given, and stores the controller's number for it in `resource_index`.
[[nodiscard]] int dwc3_start_transfer(dwc3_ep *dep, const dwc3_trb *trb, u32 argument);
void dwc3_stop_active_transfer(dwc3 *dwc, uint number);
void dwc3_remove_requests(dwc3_ep *dep);
void dwc3_endpoint_interrupt(dwc3_ep *dep, u32 event);
// Gives back the requests whose transfers could not be started.
void dwc3_return_failed_requests(dwc3 *dwc);

// --- The control endpoint ---

extern const usb_ep_ops dwc3_gadget_ep0_ops;
void dwc3_ep0_interrupt(dwc3 *dwc, u32 event);
void dwc3_ep0_out_start(dwc3 *dwc);
// After a bus reset: cancels the control transfer in progress and waits for a new setup packet.
void dwc3_ep0_reset(dwc3 *dwc);
int __dwc3_gadget_ep0_set_halt(usb_ep *ep, int value);
// Answers the standard requests that concern the controller itself, and passes the others to the gadget driver. Returns
// the same values as usb_gadget_driver::setup.
[[nodiscard]] int dwc3_ep0_std_request(dwc3 *dwc, const devrequest *ctrl);

}  // namespace tarn
