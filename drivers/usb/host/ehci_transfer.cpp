// Control and bulk transfers of an EHCI controller: a queue head in the asynchronous list, with the descriptors of one
// transfer.
#include <algorithm>

#include "common/text/format.h"
#include "common/time/timing.h"
#include "ehci.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Regs = EhciRegisters;

// How many bytes one descriptor can cover, starting at `address`.
u32 covered_from(u32 address) { return qTD::kPages * qTD::kPage - address % qTD::kPage; }

// The descriptors of one transfer: setup packet, data and status, or data alone. The chain ends with a descriptor that
// is never active.
class Chain {
 public:
  Chain(int length, u32 packet, bool control) : control_{control} {
    constexpr u32 kSurelyCovered = (qTD::kPages - 1) * qTD::kPage;  // the data may start at the end of the first page
    tds_ = dma_zeroed<qTD>(length / (kSurelyCovered - packet) + 4);
  }
  ~Chain() {
    if (tds_) refresh_from_device(tds_.get(), (count_ + 1) * sizeof(qTD));
  }
  explicit operator bool() const { return bool(tds_); }
  qTD *first() const { return &tds_[0]; }

  void add_setup(u32 address) { add(address, sizeof(devrequest), kEhciSetup, 0); }

  void add_data(u32 address, u32 size, bool in, u32 packet) {
    data_begin_ = count_;
    bool toggle = control_;  // ignored except in control transfers
    do {
      u32 covered = covered_from(address);
      u32 bytes = size <= covered ? size : covered - covered % packet;
      add(address, bytes, in ? kEhciIn : kEhciOut, EhciToken::toggle(toggle));
      if (bytes / packet % 2) toggle = !toggle;
      address += bytes;
      size -= bytes;
    } while (size);
    data_end_ = count_;
  }

  void add_status(bool in) { add(0, 0, in ? kEhciIn : kEhciOut, EhciToken::toggle); }

  // Links the descriptors. After a short packet the controller skips the remaining data descriptors and continues with
  // the status, or at the end.
  void close() {
    qTD *end = &tds_[count_];
    end->next = end->alternate = kEhciTerminate;
    for (int i = 0; i < count_; i++) {
      tds_[i].next = address_for_device(&tds_[i + 1]);
      tds_[i].alternate = address_for_device(control_ ? &tds_[count_ - 1] : end);
    }
    if (control_) tds_[count_ - 1].alternate = address_for_device(end);
    tds_[count_ - 1].token = tds_[count_ - 1].token | EhciToken::interrupt;
    clean_for_device(tds_.get(), (count_ + 1) * sizeof(qTD));
  }

  // Whether the controller has finished the transfer, successfully or not. Continues at the descriptor where the last
  // call stopped.
  bool is_done() {
    while (current_ < count_) {
      refresh_from_device(&tds_[current_], sizeof(qTD));
      u32 token = tds_[current_].token;
      if (token & EhciToken::active) return false;
      result_ = token;
      if (token & EhciToken::halted) return true;
      if (!EhciToken::bytes.in(token)) current_++;
      else if (control_ && current_ < count_ - 1) current_ = count_ - 1;
      else return true;
    }
    return true;
  }

  u32 result() const { return result_; }
  u32 pending() const { return tds_[std::min(current_, count_ - 1)].token; }
  u32 bytes_left() const {
    u32 left = 0;
    for (int i = data_begin_; i < data_end_; i++) left += EhciToken::bytes.in(tds_[i].token);
    return left;
  }

  // Leaks the memory, because the controller may still follow the links.
  void abandon() { tds_.release(); }

 private:
  void add(u32 address, u32 bytes, EhciPid pid, u32 toggle) {
    qTD &td = tds_[count_++];
    if (bytes) ehci_set_buffer(&td, address);
    td.token = EhciToken::active | EhciToken::retries(3) | EhciToken::pid(pid) | EhciToken::bytes(bytes) | toggle;
  }

  HeapPtr<qTD> tds_;
  bool control_;
  int count_ = 0, current_ = 0, data_begin_ = 0, data_end_ = 0;
  u32 result_ = 0;
};

// Sets the addressed device and endpoint and, for slower devices, the hub and port that translate the transfer.
void address_endpoint(QH *qh, const usb_device *udev, usb_pipe pipe) {
  bool high = udev->speed == USB_SPEED_HIGH;
  u32 speed = high ? 2 : udev->speed == USB_SPEED_LOW ? 1 : 0;
  bool slow_control = !high && pipe.type() == PIPE_CONTROL;
  qh->characteristics = QH::slow_control(slow_control) | QH::packet(ehci_packet_size(udev, pipe)) | QH::speed(speed) |
                        QH::endpoint(pipe.endpoint()) | QH::address(pipe.device());
  u8 hub = 0, port = 0;
  if (!high) usb_find_usb2_hub_address_port(udev, &hub, &port);
  qh->capabilities = QH::multiplier(1) | QH::hub(hub) | QH::port(port);
}

bool ehci_enable_async(Mmio regs) {
  if (regs.get(Regs::async_enable)) return true;
  regs.set(Regs::async_enable, true);
  if (ehci_handshake(regs, Regs::status, Regs::async_on, Regs::async_on, 100000)) return true;
  printf("EHCI fail timeout STS_ASS set\n");
  return false;
}

bool stop_async(Mmio regs) {
  if (!regs.get(Regs::async_enable)) return true;
  regs.set(Regs::async_enable, false);
  if (ehci_handshake(regs, Regs::status, Regs::async_on, 0, 100000)) return true;
  printf("EHCI fail timeout STS_ASS reset\n");
  return false;
}

bool ehci_disable_async(const ehci_ctrl *ctrl) { return ctrl->async_locked || stop_async(ctrl->hcor); }

void link(ehci_ctrl *ctrl, const usb_device *udev, usb_pipe pipe, const qTD *first) {
  QH &qh = ctrl->transfer;
  ehci_fill(&qh, udev, pipe, first);
  qh.link = address_for_device(&ctrl->qh_list) | kEhciQueueHead;
  qh.characteristics = qh.characteristics | QH::nak_reload(8);
  clean_for_device(&qh, sizeof qh);
  ctrl->qh_list.link = address_for_device(&qh) | kEhciQueueHead;
  clean_for_device(&ctrl->qh_list, sizeof ctrl->qh_list);
}

// Returns whether the controller is certain not to access the transfer any more. `answered` tells whether it has
// confirmed that itself.
bool unlink(ehci_ctrl *ctrl, bool *answered) {
  Mmio regs = ctrl->hcor;
  refresh_from_device(&ctrl->qh_list, sizeof ctrl->qh_list);
  ctrl->qh_list.link = address_for_device(&ctrl->qh_list) | kEhciQueueHead;
  clean_for_device(&ctrl->qh_list, sizeof ctrl->qh_list);
  regs.set(Regs::doorbell, true);
  *answered = ehci_handshake(regs, Regs::status, Regs::async_advance, Regs::async_advance, 10000);
  if (*answered) {
    regs.write(Regs::status, Regs::async_advance);
    return true;
  }
  printf("EHCI fail timeout STS_IAA set\n");
  if (stop_async(regs)) return true;
  regs.set(Regs::run, false);
  return ehci_handshake(regs, Regs::status, Regs::halted, Regs::halted, 8000);
}

bool wait_for(Chain *chain, usb_pipe pipe) {
  ulong start = get_timer(0), limit = pipe.type() == PIPE_BULK ? 5000 : 1000;
  while (!chain->is_done()) {
    if (get_timer(start) > limit) return chain->is_done();
    udelay(10);
  }
  return true;
}

// Runs the transfer in `chain`. Returns whether the controller worked properly, whatever the result of the transfer.
// `done` tells whether the transfer has ended.
bool run(ehci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, Chain *chain, bool *done) {
  Mmio regs = ctrl->hcor;
  link(ctrl, udev, pipe, chain->first());
  regs.write(Regs::status, Regs::events);
  bool running = ehci_enable_async(regs), answered;
  *done = running && wait_for(chain, pipe);
  if (!unlink(ctrl, &answered)) chain->abandon();
  refresh_from_device(&ctrl->transfer, sizeof ctrl->transfer);
  return running && answered;
}

int report(usb_device *udev, usb_pipe pipe, const QH &qh, const Chain &chain, u32 size, DmaTransfer *data) {
  if (pipe.type() != PIPE_CONTROL) usb_settoggle(udev, pipe, EhciToken::toggle.in(qh.overlay.token));
  udev->status = ehci_status_of(chain.result());
  udev->act_len = int(size - std::min(size, chain.bytes_left()));
  data->finish(udev->act_len);
  return 0;
}

}  // namespace

void ehci_set_buffer(qTD *td, u32 address) {
  td->buffer[0] = address;
  u32 page = align_down(address, qTD::kPage);
  for (int i = 1; i < qTD::kPages; i++) td->buffer[i] = page + i * qTD::kPage;
}

ulong ehci_status_of(u32 token) {
  constexpr u32 kHalted = EhciToken::halted, kBabble = EhciToken::babble;
  u32 errors = token & EhciToken::errors.mask() & ~EhciToken::active;
  switch (errors) {
    case 0: return 0;
    case kHalted: return USB_ST_STALLED;
    case EhciToken::buffer_error: return USB_ST_BUF_ERR;
    case kBabble:
    case kBabble | kHalted: return USB_ST_BABBLE_DET;
  }
  return USB_ST_CRC_ERR | (errors & kHalted ? ulong{USB_ST_STALLED} : 0);
}

void ehci_fill(QH *qhp, const usb_device *udev, usb_pipe pipe, const qTD *first) {
  QH &qh = *qhp;
  qh = {};
  address_endpoint(&qh, udev, pipe);
  qh.overlay.next = address_for_device(first);
  qh.overlay.alternate = kEhciTerminate;
  // Endpoints keep their data toggle between transfers. Only control transfers set it in their descriptors.
  if (pipe.type() == PIPE_CONTROL) qh.characteristics = qh.characteristics | QH::toggle_from_qtd;
  else qh.overlay.token = EhciToken::toggle(usb_gettoggle(udev, pipe));
}

int ehci_submit_async(ehci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length,
                      const devrequest *setup) {
  u32 packet = ehci_packet_size(udev, pipe), size = u32(length);
  if (!packet || length < 0) return -EINVAL;
  DmaTransfer setup_packet = DmaTransfer::to_device(setup, setup ? sizeof *setup : 0, kFirst4GiB);
  DmaTransfer data = DmaTransfer::either_way(pipe.in(), buffer, size, kFirst4GiB);
  Chain chain{length, packet, setup != nullptr};
  if (!setup_packet || !data || !chain) {
    printf("unable to allocate TDs\n");
    return -1;
  }
  if (setup) chain.add_setup(u32(setup_packet.address()));
  if (size || !setup) chain.add_data(u32(data.address()), size, pipe.in(), packet);
  if (setup) chain.add_status(!size || !pipe.in());
  chain.close();

  bool done;
  bool worked = run(ctrl, udev, pipe, &chain, &done);
  if (!done && worked) printf("EHCI timed out on TD - token=%#x\n", chain.pending());
  if (!ehci_disable_async(ctrl) || !worked || !done) {
    udev->act_len = 0;
    return -1;
  }
  return report(udev, pipe, ctrl->transfer, chain, size, &data);
}

int ehci_lock_async(udevice *bus, bool lock) {
  auto *ctrl = priv<ehci_ctrl>(bus);
  ctrl->async_locked = lock;
  return lock || stop_async(ctrl->hcor) ? 0 : -1;
}

}  // namespace tarn
