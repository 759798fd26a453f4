// The host controller for high-speed devices (EHCI): registers, and the records that it reads from memory.
#pragma once

#include "common/dma/dma.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/mmio.h"

namespace tarn {

struct EhciCapability {
  static constexpr Reg32 version{0x00}, structure{0x04}, parameters{0x08};
  static constexpr Field length{version, 7, 0}, interface_version{version, 31, 16};
  static constexpr Field ports{structure, 3, 0};
  static constexpr Bit port_power{structure, 4}, port_indicators{structure, 16}, addresses_64_bits{parameters, 0};
};

// Offsets from the operational base.
struct EhciRegisters {
  static constexpr Reg32 command{0x00}, status{0x04}, upper_address{0x10}, periodic_list{0x14}, async_list{0x18},
      config_flag{0x40};
  static constexpr Bit run{command, 0}, reset{command, 1}, periodic_enable{command, 4}, async_enable{command, 5},
      doorbell{command, 6}, light_reset{command, 7};
  static constexpr u32 events = 0x3f;
  static constexpr Bit async_advance{status, 5}, halted{status, 12}, periodic_on{status, 14}, async_on{status, 15};
};

struct EhciPort {
  static constexpr Reg32 reg{0x44};  // of the first port
  static constexpr Bit connected{reg, 0}, connect_change{reg, 1}, enabled{reg, 2}, enable_change{reg, 3},
      overcurrent{reg, 4}, overcurrent_change{reg, 5}, force_resume{reg, 6}, suspended{reg, 7}, reset{reg, 8},
      power{reg, 12}, owner{reg, 13};
  static constexpr Field line{reg, 11, 10}, test{reg, 19, 16};
  static constexpr u32 changes = connect_change | enable_change | overcurrent_change;  // cleared by writing 1
  static constexpr u32 low_speed_line = 1;
};

// Flags in the links between records: the end of a list, or the type of the next record.
constexpr u32 kEhciTerminate = 1, kEhciQueueHead = 1 << 1;

// The token of a transfer descriptor.
struct EhciToken {
  static constexpr Reg32 reg{0x08};
  static constexpr Bit active{reg, 7}, halted{reg, 6}, buffer_error{reg, 5}, babble{reg, 4}, interrupt{reg, 15},
      toggle{reg, 31};
  static constexpr Field errors{reg, 7, 2}, pid{reg, 9, 8}, retries{reg, 11, 10}, bytes{reg, 30, 16};
};
enum EhciPid : u32 { kEhciOut, kEhciIn, kEhciSetup };

struct qTD {
  static constexpr int kPages = 5;
  static constexpr u32 kPage = 4096;
  le32 next, alternate, token;
  le32 buffer[kPages], buffer_high[kPages];
  le32 unused[3];
};
static_assert(sizeof(qTD) == 64);

// An endpoint, with a copy of the transfer descriptor that is being worked on.
struct QH {
  static constexpr Reg32 characteristics_word{0x04}, capabilities_word{0x08};
  static constexpr Field address{characteristics_word, 6, 0}, endpoint{characteristics_word, 11, 8},
      speed{characteristics_word, 13, 12}, packet{characteristics_word, 26, 16},
      nak_reload{characteristics_word, 31, 28};
  static constexpr Bit toggle_from_qtd{characteristics_word, 14}, list_head{characteristics_word, 15},
      slow_control{characteristics_word, 27};
  static constexpr Field interrupt_mask{capabilities_word, 7, 0}, completion_mask{capabilities_word, 15, 8},
      hub{capabilities_word, 22, 16}, port{capabilities_word, 29, 23}, multiplier{capabilities_word, 31, 30};
  le32 link, characteristics, capabilities, current;
  qTD overlay;
  le32 fill[12];
};
static_assert(sizeof(QH) == 128);

struct ehci_ctrl {
  QH qh_list;       // head of the asynchronous list; it carries no data
  QH transfer;      // the endpoint of the transfer under way
  QH interrupt;     // every frame begins with it, followed by the endpoints of interrupt transfers
  Mmio hccr, hcor;  // capability and operational registers
  int rootdev;      // address of the root hub; 0 until it has one
  u16 portreset;    // ports that have finished a reset, as bits
  le32 *periodic_list;
  struct ehci_int_queue *queues;  // of interrupt transfers
  bool async_locked;

  u32 ports() const { return hccr.get(EhciCapability::ports); }
  Mmio port(u32 index) const { return Mmio{hcor.base() + 4 * index}; }
};

[[nodiscard]] int ehci_register(udevice *dev, ulong capability_base);
void ehci_deregister(udevice *dev);
bool ehci_shutdown(ehci_ctrl *ctrl);
// Waits until the register's bits in `mask` equal `expected`. Returns false after `count` reads, or if the controller
// is gone.
[[nodiscard]] bool ehci_handshake(Mmio regs, const Reg32 &reg, u32 mask, u32 expected, int count);

[[nodiscard]] int ehci_submit_async(ehci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                                    const devrequest *setup);
int ehci_lock_async(udevice *bus, bool lock);
[[nodiscard]] int ehci_submit_root(ehci_ctrl *ctrl, usb_device *udev, void *buffer, int length,
                                   const devrequest &setup);

int_queue *ehci_create_int_queue(udevice *bus, usb_device *udev, usb_pipe pipe, int count, int element_size,
                                 void *buffer, int interval);
void *ehci_poll_int_queue(udevice *bus, usb_device *udev, int_queue *queue);
int ehci_destroy_int_queue(udevice *bus, usb_device *udev, int_queue *queue);
[[nodiscard]] int ehci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                                      int interval, bool nonblock);

// Shared by all types of transfers.
inline u32 ehci_packet_size(const usb_device *udev, usb_pipe pipe) { return usb_maxpacket(udev, pipe) & 0x7ff; }
void ehci_set_buffer(qTD *td, u32 address);
void ehci_fill(QH *qh, const usb_device *udev, usb_pipe pipe, const qTD *first);
ulong ehci_status_of(u32 token);

}  // namespace tarn
