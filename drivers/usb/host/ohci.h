// The host controller for devices of full and low speed (OHCI): registers, and the records that it reads from memory.
#pragma once

#include "common/dma/dma.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/mmio.h"

namespace tarn {

struct OhciRegisters {
  static constexpr Reg32 revision{0x00}, control{0x04}, command{0x08}, interrupt_status{0x0c}, interrupt_disable{0x14},
      hcca{0x18}, control_head{0x20}, control_current{0x24}, bulk_head{0x28}, bulk_current{0x2c}, frame_interval{0x34},
      frame_number{0x3c}, periodic_start{0x40}, low_speed_threshold{0x44};
  static constexpr Field ratio{control, 1, 0}, state{control, 7, 6};
  static constexpr Bit periodic_enable{control, 2}, control_enable{control, 4}, bulk_enable{control, 5},
      owned_by_firmware{control, 8};
  static constexpr Bit reset{command, 0}, control_filled{command, 1}, bulk_filled{command, 2}, take_over{command, 3};
  static constexpr Bit unrecoverable_error{interrupt_status, 4};
  static constexpr u32 operational = 2;  // of `state`
};

// The root hub. Its port registers have the format in which hubs report the status of their ports.
struct OhciHub {
  static constexpr Reg32 descriptor_a{0x48}, descriptor_b{0x4c}, status{0x50}, first_port{0x54};
  static constexpr Field ports{descriptor_a, 7, 0}, power_on_time{descriptor_a, 31, 24}, removable{descriptor_b, 15, 0};
  static constexpr Bit port_power{descriptor_a, 8}, port_overcurrent{descriptor_a, 11},
      no_overcurrent{descriptor_a, 12};
  static Reg32 port(u32 number) { return {first_port.offset + 4 * (number - 1)}; }
};

// An endpoint. Its transfer descriptors are linked from `head` up to `tail`, which is not processed.
struct alignas(kCacheLine) ohci_ed {
  static constexpr Reg32 info_word{0x0}, head_word{0x8};
  static constexpr Field address{info_word, 6, 0}, endpoint{info_word, 10, 7}, direction{info_word, 12, 11},
      packet{info_word, 26, 16};
  static constexpr Bit low_speed{info_word, 13}, skip{info_word, 14};
  static constexpr Bit halted{head_word, 0}, toggle{head_word, 1};
  static constexpr u32 link = ~0xfu;
  le32 info, tail, head, next;
};

struct ohci_td {
  static constexpr Reg32 info_word{0x0};
  static constexpr Bit rounding{info_word, 18};  // a short packet is no error
  static constexpr Field pid{info_word, 20, 19}, no_interrupt{info_word, 23, 21}, toggle{info_word, 25, 24},
      code{info_word, 31, 28};
  static constexpr u32 data0 = 2, data1 = 3;
  le32 info, current, next, end;  // `current` advances, and is 0 at the end; `end` is the address of the last byte
};
static_assert(sizeof(ohci_td) == 16);
enum OhciPid : u32 { kOhciSetup, kOhciOut, kOhciIn };

struct ohci_hcca {
  le32 int_table[32];  // the first endpoint of each frame
  le16 frame_no, pad1;
  le32 done_head;
  u8 reserved[120];
};
static_assert(sizeof(ohci_hcca) == 256);

struct ohci {
  ohci_ed ed;         // the endpoint of the transfer under way
  ohci_ed interrupt;  // every frame begins with it, followed by the endpoints of interrupt transfers
  Mmio regs;
  ohci_hcca *hcca;
  struct ohci_int_queue *queues;  // of interrupt transfers
  int rootdev;                    // address of the root hub; 0 until it has one
  bool disabled;                  // set after a failure, until the controller is started again
};

[[nodiscard]] int ohci_register(udevice *dev, ulong base);
void ohci_deregister(udevice *dev);
[[nodiscard]] int ohci_submit_transfer(ohci *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                                       const devrequest *setup);
[[nodiscard]] int ohci_submit_root(ohci *ctrl, usb_device *udev, void *buffer, int length, const devrequest &setup);
int_queue *ohci_create_int_queue(udevice *bus, usb_device *udev, usb_pipe pipe, int count, int element_size,
                                 void *buffer, int interval);
void *ohci_poll_int_queue(udevice *bus, usb_device *udev, int_queue *queue);
int ohci_destroy_int_queue(udevice *bus, usb_device *udev, int_queue *queue);
[[nodiscard]] int ohci_submit_int_msg(udevice *bus, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                                      int interval, bool nonblock);

// Shared by all types of transfers.
inline u32 ohci_packet_size(const usb_device *udev, usb_pipe pipe) { return usb_maxpacket(udev, pipe) & 0x7ff; }
void ohci_fill(ohci_ed *ed, const usb_device *udev, usb_pipe pipe, u32 first, u32 end);
void ohci_fill(ohci_td *td, OhciPid pid, u32 toggle, u32 address, u32 bytes);
ulong ohci_status_of(u32 code);  // prints what went wrong
// Stops a list or, if that fails, the whole controller.
void ohci_stop_list(ohci *ctrl, const Bit<u32> &enable);

}  // namespace tarn
