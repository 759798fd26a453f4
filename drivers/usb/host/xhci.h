// The host controller for devices of every speed (xHCI): registers, and the rings and contexts that it shares with the
// driver.
#pragma once

#include "common/dma/dma.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/mmio.h"

namespace tarn {

struct XhciCapability {
  static constexpr size_t kPage = 4096;  // the smallest page: contexts and lists of addresses must not cross its end
  static constexpr Reg32 version{0x00}, structure1{0x04}, structure2{0x08}, parameters{0x10}, doorbells{0x14},
      runtime{0x18};
  static constexpr Field length{version, 7, 0}, interface_version{version, 31, 16};
  static constexpr Field slots{structure1, 7, 0}, ports{structure1, 31, 24};
  static constexpr Field scratchpads_high{structure2, 25, 21}, scratchpads_low{structure2, 31, 27};
  static constexpr Bit addresses_64_bits{parameters, 0}, large_contexts{parameters, 2}, port_power{parameters, 3},
      port_indicators{parameters, 4};
};

// A register of 64 bits, written as two of 32.
struct XhciAddress {
  u32 offset;
  void write(Mmio regs, u64 value) const {
    regs.write(Reg32{offset}, u32(value));
    regs.write(Reg32{offset + 4}, u32(value >> 32));
  }
};

// Offsets from the operational base.
struct XhciRegisters {
  static constexpr Reg32 command{0x00}, status{0x04}, page_size{0x08}, notifications{0x14}, config{0x38};
  static constexpr Bit run{command, 0}, reset{command, 1};
  static constexpr Bit halted{status, 0}, event_interrupt{status, 3}, not_ready{status, 11};
  static constexpr XhciAddress command_ring{0x18}, context_array{0x30};
};

struct XhciPort {
  static constexpr Reg32 reg{0x400};  // of the first port; the others follow every 16 bytes
  static constexpr Bit connected{reg, 0}, enabled{reg, 1}, overcurrent{reg, 3}, reset{reg, 4}, power{reg, 9},
      connect_change{reg, 17}, enable_change{reg, 18}, overcurrent_change{reg, 20}, reset_change{reg, 21},
      warm_reset_change{reg, 22};
  static constexpr Field link{reg, 8, 5}, speed{reg, 13, 10};
  static constexpr u32 kept = 0x4e00ffe9;  // bits that can be written back without side effects
  static constexpr u32 suspended = 3;      // of `link`
};

// The only interrupter in use. Offsets from the runtime registers.
struct XhciInterrupter {
  static constexpr Reg32 management{0x20}, moderation{0x24}, table_size{0x28};
  static constexpr XhciAddress table{0x30}, dequeue{0x38};
  static constexpr u32 busy = 1 << 3;  // in `dequeue`, cleared by writing 1
};

enum xhci_trb_type : u32 {
  TRB_NORMAL = 1,
  TRB_SETUP = 2,
  TRB_DATA = 3,
  TRB_STATUS = 4,
  TRB_LINK = 6,
  TRB_ENABLE_SLOT = 9,
  TRB_DISABLE_SLOT = 10,
  TRB_ADDR_DEV = 11,
  TRB_CONFIG_EP = 12,
  TRB_EVAL_CONTEXT = 13,
  TRB_RESET_EP = 14,
  TRB_STOP_RING = 15,
  TRB_SET_DEQ = 16,
  TRB_TRANSFER = 32,
  TRB_COMPLETION = 33,
  TRB_PORT_STATUS = 34,
};

enum xhci_completion : u32 {
  COMP_SUCCESS = 1,
  COMP_DB_ERR = 2,
  COMP_BABBLE = 3,
  COMP_TX_ERR = 4,
  COMP_TRB_ERR = 5,
  COMP_STALL = 6,
  COMP_EBADSLT = 11,
  COMP_SHORT_TX = 13,
  COMP_CTX_STATE = 19,
  COMP_DEV_ERR = 22,
};

// Transfer request block: one piece of work, or one event.
struct xhci_trb {
  static constexpr Reg32 status{8}, control{12};
  static constexpr Field length{status, 16, 0}, td_size{status, 21, 17}, left{status, 23, 0}, code{status, 31, 24};
  static constexpr Bit cycle{control, 0}, toggle_cycle{control, 1}, interrupt_on_short{control, 2}, chain{control, 4},
      interrupt_on_completion{control, 5}, immediate{control, 6}, direction_in{control, 16};
  static constexpr Field type{control, 15, 10}, setup_type{control, 17, 16}, endpoint{control, 20, 16},
      slot{control, 31, 24};

  le64 pointer;
  le32 status_word, control_word;
};
static_assert(sizeof(xhci_trb) == 16);

// One segment, whose last block links back to the first one, except in the event ring. A block's cycle bit tells
// whether it is new.
struct xhci_ring {
  static constexpr u32 kBlocks = 64;
  xhci_trb *trbs;
  u32 position, cycle;
  u64 address_of(u32 index) const { return address_for_device(&trbs[index]); }
};
[[nodiscard]] bool xhci_ring_create(xhci_ring *ring, bool with_link);
// Adds a block and returns its index. The controller sees the block at once or, if `held_back`, after
// xhci_ring_release().
u32 xhci_ring_add(xhci_ring *ring, u64 pointer, u32 status, u32 control, bool held_back = false);
void xhci_ring_release(xhci_ring *ring, u32 index);

// Contexts describe a device to the controller. They are read and written like registers.
struct XhciInputControl {
  static constexpr Reg32 drop{0}, add{4};
};
struct XhciSlot {
  static constexpr Reg32 info{0}, info2{4}, translator{8}, state{12};
  static constexpr Field route{info, 19, 0}, speed{info, 23, 20}, last_context{info, 31, 27}, root_port{info2, 23, 16},
      ports{info2, 31, 24}, hub_slot{translator, 7, 0}, hub_port{translator, 15, 8}, think_time{translator, 17, 16};
  static constexpr Bit multiple_translators{info, 25}, hub{info, 26};
};
struct XhciEndpoint {
  static constexpr Reg32 info{0}, info2{4}, transfer{16};
  static constexpr Field state{info, 2, 0}, multiplier{info, 9, 8}, interval{info, 23, 16}, payload_high{info, 31, 24},
      retries{info2, 2, 1}, type{info2, 5, 3}, burst{info2, 15, 8}, packet{info2, 31, 16},
      average_length{transfer, 15, 0}, payload_low{transfer, 31, 16};
  static constexpr XhciAddress dequeue{8};
};
enum xhci_ep_state : u32 { EP_STATE_DISABLED, EP_STATE_RUNNING, EP_STATE_HALTED, EP_STATE_STOPPED, EP_STATE_ERROR };

constexpr int kXhciEndpoints = 31;

// A device's slot. The controller writes to `out_ctx`, the driver to `in_ctx`, which has an additional context at the
// beginning.
struct xhci_virt_device {
  u8 *out_ctx, *in_ctx;
  xhci_ring eps[kXhciEndpoints];
};

struct xhci_ctrl {
  udevice *dev;
  Mmio hccr, hcor, dba, run_regs;  // capability, operational, doorbell and runtime registers
  u32 context_size;
  DmaReach reach;
  le64 *dcbaa;  // addresses of each slot's contexts; entry 0 is for the scratchpad
  xhci_ring cmd_ring, event_ring;
  u8 *erst;
  le64 *scratchpad;
  u32 scratchpads;
  size_t page;  // the size of each scratchpad buffer
  xhci_virt_device *devs[256];
  int rootdev;  // address of the root hub; 0 until it has one
  u16 hci_version;
  bool broken;  // it has stopped answering commands

  u32 ports() const { return hccr.get(XhciCapability::ports); }
  size_t context_bytes(bool input) const { return (1 + kXhciEndpoints + input) * context_size; }
  Mmio out(const xhci_virt_device *device, int id) const { return at(device->out_ctx, id); }
  Mmio in(const xhci_virt_device *device, int id) const { return at(device->in_ctx, id + 1); }
  Mmio in_control(const xhci_virt_device *device) const { return at(device->in_ctx, 0); }

 private:
  Mmio at(u8 *contexts, int index) const { return Mmio{reinterpret_cast<ulong>(contexts) + index * context_size}; }
};

// The index of an endpoint's context; the slot's own context has index 0.
inline int xhci_context_id(uint endpoint, bool in) { return int(endpoint ? endpoint * 2 + in : 1); }
inline int xhci_context_id(usb_pipe pipe) { return xhci_context_id(pipe.endpoint(), pipe.in()); }

struct xhci_command {
  xhci_trb_type type;
  uint slot = 0;
  int endpoint = 0;  // as a context id
  u64 pointer = 0;
};
// Runs a command. Returns its completion code, or a negative error if the controller doesn't answer.
[[nodiscard]] int xhci_run_command(xhci_ctrl *ctrl, const xhci_command &command, uint *slot = nullptr);
// Takes the next event off the ring, if there is one.
bool xhci_next_event(xhci_ctrl *ctrl, xhci_trb *event);

[[nodiscard]] int xhci_bulk_tx(xhci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length);
[[nodiscard]] int xhci_ctrl_tx(xhci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                               const devrequest &setup);
// Makes a halted endpoint usable again.
bool xhci_reset_ep(xhci_ctrl *ctrl, uint slot, int id);

void xhci_free_devices(xhci_ctrl *ctrl);  // only after the controller has been halted
[[nodiscard]] int xhci_alloc_device(udevice *bus, usb_device *udev);
[[nodiscard]] int xhci_free_device(udevice *bus, usb_device *udev);
[[nodiscard]] int xhci_update_hub_device(udevice *bus, usb_device *udev);
[[nodiscard]] int xhci_address_device(xhci_ctrl *ctrl, usb_device *udev);
[[nodiscard]] int xhci_set_configuration(xhci_ctrl *ctrl, usb_device *udev);
[[nodiscard]] int xhci_check_maxpacket(xhci_ctrl *ctrl, usb_device *udev);
[[nodiscard]] int xhci_restart_toggle(xhci_ctrl *ctrl, const usb_device *udev, int id);

[[nodiscard]] int xhci_submit_root(xhci_ctrl *ctrl, usb_device *udev, void *buffer, int length,
                                   const devrequest &setup);

// For the drivers of xHCI controllers. Their private data must begin with an xhci_ctrl.
extern const dm_usb_ops xhci_usb_ops;
[[nodiscard]] int xhci_register(udevice *dev, ulong capability_base);
[[nodiscard]] int xhci_deregister(udevice *dev);

}  // namespace tarn
