// Control and bulk transfers of an OHCI controller. Their lists are only enabled during a transfer, and have a single
// endpoint: once a list has stopped, the controller doesn't access any of its records.
#include <algorithm>

#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"
#include "ohci.h"

namespace tarn {
namespace {

using Regs = OhciRegisters;

constexpr u32 kPage = 4096;

// How the controller reports the result of a transfer descriptor.
enum ConditionCode : u32 { kNoError = 0, kDataUnderrun = 9, kNotAccessed = 14 };
constexpr struct {
  const char *text;
  ulong status;
} kConditions[] = {
    {"No Error", 0},
    {"CRC: Last data packet from endpoint contained a CRC error.", USB_ST_CRC_ERR},
    {"BITSTUFFING: Last data packet from endpoint contained a bit stuffing violation", USB_ST_BIT_ERR},
    {"DATATOGGLEMISMATCH: Last packet from endpoint had data toggle PID\n"
     "that did not match the expected value.",
     USB_ST_CRC_ERR},
    {"STALL: TD was moved to the Done Queue because the endpoint returned a STALL PID", USB_ST_STALLED},
    {"DEVICENOTRESPONDING: Device did not respond to token (IN) or did\n"
     "not provide a handshake (OUT)",
     USB_ST_CRC_ERR},
    {"PIDCHECKFAILURE: Check bits on PID from endpoint failed on data PID\n"
     "(IN) or handshake (OUT)",
     USB_ST_BIT_ERR},
    {"UNEXPECTEDPID: Receive PID was not valid when encountered or PID\n"
     "value is not defined.",
     USB_ST_BIT_ERR},
    {"DATAOVERRUN: The amount of data returned by the endpoint exceeded\n"
     "either the size of the maximum data packet allowed\n"
     "from the endpoint (found in MaximumPacketSize field\n"
     "of ED) or the remaining buffer size.",
     USB_ST_BUF_ERR},
    {"DATAUNDERRUN: The endpoint returned less than MaximumPacketSize\n"
     "and that amount was not sufficient to fill the\n"
     "specified buffer",
     USB_ST_BUF_ERR},
    {"reserved1", USB_ST_CRC_ERR},
    {"reserved2", USB_ST_CRC_ERR},
    {"BUFFEROVERRUN: During an IN, HC received data from endpoint faster\n"
     "than it could be written to system memory",
     USB_ST_BUF_ERR},
    {"BUFFERUNDERRUN: During an OUT, HC could not retrieve data from\n"
     "system memory fast enough to keep up with data USB data rate.",
     USB_ST_BUF_ERR},
    {"NOT ACCESSED: This code is set by software before the TD is placed"
     "on a list to be processed by the HC.(1)",
     USB_ST_CRC_ERR},
    {"NOT ACCESSED: This code is set by software before the TD is placed"
     "on a list to be processed by the HC.(2)",
     USB_ST_CRC_ERR},
};

// The descriptors of one transfer, followed by an empty one at which the endpoint stops.
class Chain {
 public:
  Chain(u32 size, u32 packet, bool control)
      : control_{control}, tds_{dma_zeroed<ohci_td>(size / (kPage - packet) + 5, 16)} {}
  ~Chain() {
    if (tds_) refresh();
  }
  explicit operator bool() const { return bool(tds_); }

  void add_setup(u32 address) { add(address, sizeof(devrequest), kOhciSetup, ohci_td::data0); }

  // Only the last data descriptor accepts a short packet. A short packet in an earlier one stops the endpoint, because
  // what the device sends next doesn't belong to the data.
  void add_data(u32 address, u32 size, bool in, u32 packet) {
    data_begin_ = count_;
    data_ = address;
    u32 toggle = control_ ? ohci_td::data1 : 0;  // 0: continue with the endpoint's toggle
    do {
      u32 bytes = size <= kPage ? size : kPage - kPage % packet;
      add(address, bytes, in ? kOhciIn : kOhciOut, toggle);
      if (in && bytes == size) tds_[count_ - 1].info = tds_[count_ - 1].info | ohci_td::rounding;
      toggle = 0;
      address += bytes;
      size -= bytes;
    } while (size);
    data_end_ = count_;
  }

  void add_status(bool in) { add(0, 0, in ? kOhciIn : kOhciOut, ohci_td::data1); }

  void close() {
    for (int i = 0; i < count_; i++) tds_[i].next = address_for_device(&tds_[i + 1]);
    clean_for_device(tds_.get(), (count_ + 1) * sizeof(ohci_td));
  }

  u32 first() const { return address_for_device(&tds_[0]); }
  u32 last() const { return address_for_device(&tds_[count_ - 1]); }
  u32 end() const { return address_for_device(&tds_[count_]); }

  void refresh() const { refresh_from_device(tds_.get(), count_ * sizeof(ohci_td)); }

  // The condition code of the first descriptor that has not succeeded.
  u32 result() const {
    for (int i = 0; i < count_; i++)
      if (u32 code = ohci_td::code.in(tds_[i].info)) return code;
    return kNoError;
  }

  u32 status_result() const { return ohci_td::code.in(tds_[count_ - 1].info); }

  // The data is contiguous, so its size follows from the last address that the controller has reached.
  u32 received() const {
    u32 reached = data_;
    for (int i = data_begin_; i < data_end_; i++)
      if (tds_[i].end && ohci_td::code.in(tds_[i].info) < kNotAccessed)
        reached = tds_[i].current ? u32{tds_[i].current} : tds_[i].end + 1;
    return reached - data_;
  }

 private:
  void add(u32 address, u32 bytes, OhciPid pid, u32 toggle) { ohci_fill(&tds_[count_++], pid, toggle, address, bytes); }

  bool control_;
  HeapPtr<ohci_td> tds_;
  int count_ = 0, data_begin_ = 0, data_end_ = 0;
  u32 data_ = 0;
};

// --- The endpoint ---

// The registers of the list for a type of endpoint, and the command bit that tells the controller that the list is
// filled.
struct List {
  Bit<u32> enable;
  Reg32 head, current;
  u32 filled;
};

List list_of(usb_pipe pipe) {
  if (pipe.type() == PIPE_CONTROL)
    return {Regs::control_enable, Regs::control_head, Regs::control_current, Regs::control_filled};
  return {Regs::bulk_enable, Regs::bulk_head, Regs::bulk_current, Regs::bulk_filled};
}

bool has_stopped(const ohci_ed *ed) {
  refresh_from_device(ed, sizeof *ed);
  return ed->head & ohci_ed::halted || (ed->head & ohci_ed::link) == ed->tail;
}

// Changes to the lists take effect with the next frame. Returns false if none begins.
bool wait_for_frame(Mmio regs) {
  u32 before = regs.read(Regs::frame_number);
  return wait_until([&] { return regs.read(Regs::frame_number) != before; }, 3000);
}

bool has_failed(ohci *ctrl) {
  u32 status = ctrl->regs.read(Regs::interrupt_status);
  if (status == ~0u) printf("ERROR: %s device removed!\n", "ohci");
  else if (status & Regs::unrecoverable_error)
    printf("ERROR: OHCI Unrecoverable Error, controller usb-%s disabled\n", "ohci");
  else return false;
  return ctrl->disabled = true;
}

// Runs the endpoint until it has nothing more to do. Returns false on a timeout, or if the controller fails.
bool run(ohci *ctrl, usb_pipe pipe) {
  Mmio regs = ctrl->regs;
  List list = list_of(pipe);
  ulong start = get_timer(0), limit = pipe.type() == PIPE_BULK ? 5000 : 1000;
  regs.write(list.head, address_for_device(&ctrl->ed));
  regs.write(list.current, 0);
  regs.set(list.enable, true);
  regs.write(Regs::command, list.filled);
  bool stopped;
  while (!(stopped = has_stopped(&ctrl->ed)) && !has_failed(ctrl) && get_timer(start) <= limit) {
    schedule();
    udelay(20);
  }
  ohci_stop_list(ctrl, list.enable);
  return stopped;
}

}  // namespace

void ohci_fill(ohci_ed *ed, const usb_device *udev, usb_pipe pipe, u32 first, u32 end) {
  constexpr OhciPid kFromDescriptor = kOhciSetup;
  u32 direction = pipe.type() == PIPE_CONTROL ? kFromDescriptor : pipe.in() ? kOhciIn : kOhciOut;
  ed->info = ohci_ed::address(pipe.device()) | ohci_ed::endpoint(pipe.endpoint()) | ohci_ed::direction(direction) |
             ohci_ed::low_speed(udev->speed == USB_SPEED_LOW) | ohci_ed::packet(ohci_packet_size(udev, pipe));
  ed->head = first | ohci_ed::toggle(pipe.type() != PIPE_CONTROL && usb_gettoggle(udev, pipe));
  ed->tail = end;
  ed->next = 0;
  clean_for_device(ed, sizeof *ed);
}

void ohci_fill(ohci_td *td, OhciPid pid, u32 toggle, u32 address, u32 bytes) {
  constexpr u32 kNoInterrupt = 7;
  td->info = ohci_td::code(0xf) | ohci_td::toggle(toggle) | ohci_td::no_interrupt(kNoInterrupt) | ohci_td::pid(pid);
  td->current = bytes ? address : 0;
  td->end = bytes ? address + bytes - 1 : 0;
}

ulong ohci_status_of(u32 code) {
  if (code) printf("ERROR: USB-error: %s (%x)\n", kConditions[code].text, code);
  return kConditions[code].status;
}

void ohci_stop_list(ohci *ctrl, const Bit<u32> &enable) {
  ctrl->regs.set(enable, false);
  // Without a new frame, the controller has stopped or failed. It is disabled, so that it can't access the list's
  // records again.
  if (wait_for_frame(ctrl->regs) && !ctrl->disabled) return;
  ctrl->regs.write(Regs::control, 0);
  ctrl->disabled = true;
}

int ohci_submit_transfer(ohci *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                         const devrequest *setup) {
  u32 packet = ohci_packet_size(udev, pipe), size = u32(length);
  if (!packet || length < 0) {
    printf("ERROR: submit_common_message: pipesize for pipe %lx is zero\n", ulong{pipe.word});
    return -1;
  }
  if (ctrl->disabled) {
    printf("ERROR: sohci_submit_job: EPIPE\n");
    return -1;
  }
  DmaTransfer setup_packet = DmaTransfer::to_device(setup, setup ? sizeof *setup : 0, kFirst4GiB);
  DmaTransfer data = DmaTransfer::either_way(pipe.in(), buffer, size, kFirst4GiB);
  Chain chain{size, packet, setup != nullptr};
  if (!setup_packet || !data || !chain) return -ENOMEM;
  if (setup) chain.add_setup(u32(setup_packet.address()));
  if (size || !setup) chain.add_data(u32(data.address()), size, pipe.in(), packet);
  if (setup) chain.add_status(!size || !pipe.in());
  chain.close();

  ohci_fill(&ctrl->ed, udev, pipe, chain.first(), chain.end());
  bool done = run(ctrl, pipe);
  chain.refresh();
  u32 code = chain.result();
  if (done && setup && code == kDataUnderrun) {
    // The device has sent less data than requested, which has stopped the endpoint. Continue with the status.
    ctrl->ed.head = chain.last();
    clean_for_device(&ctrl->ed, sizeof ctrl->ed);
    done = run(ctrl, pipe);
    chain.refresh();
    code = chain.status_result();
  }
  if (!done) {
    printf("ERROR: CTL:TIMEOUT \n");
    udev->status = USB_ST_CRC_ERR;
    udev->act_len = 0;
    return 0;
  }
  if (pipe.type() != PIPE_CONTROL) usb_settoggle(udev, pipe, ohci_ed::toggle.in(ctrl->ed.head));
  if (code == kDataUnderrun) code = kNoError;
  udev->status = ohci_status_of(code);
  udev->act_len = int(std::min(chain.received(), size));
  data.finish(udev->act_len);
  return 0;
}

}  // namespace tarn
