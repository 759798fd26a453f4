// Control, bulk and interrupt transfers of an xHCI controller. Whatever a device does, it causes no more than a failed
// transfer.
#include <algorithm>
#include <bit>

#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"
#include "xhci.h"

namespace tarn {
namespace {

constexpr ulong kLimit = 5000;                       // in ms
constexpr u32 kBlockBoundary = 0x10000;              // no block's data may cross a multiple of it
constexpr u32 kMostBlocks = xhci_ring::kBlocks - 1;  // one of them is the link

bool succeeded(u32 code) { return code == COMP_SUCCESS || code == COMP_SHORT_TX; }

ulong status_of(u32 code) {
  switch (code) {
    case COMP_SUCCESS:
    case COMP_SHORT_TX: return 0;
    case COMP_STALL: return USB_ST_STALLED;
    case COMP_DB_ERR:
    case COMP_TRB_ERR: return USB_ST_BUF_ERR;
    case COMP_BABBLE: return USB_ST_BABBLE_DET;
  }
  return USB_ST_OTHER_ERR;
}

// Makes a stopped endpoint skip all blocks that are in its ring.
bool skip_to_end(xhci_ctrl *ctrl, uint slot, int id) {
  const xhci_ring &ring = ctrl->devs[slot]->eps[id - 1];
  return xhci_run_command(ctrl, {.type = TRB_SET_DEQ,
                                 .slot = slot,
                                 .endpoint = id,
                                 .pointer = ring.address_of(ring.position) | ring.cycle}) == COMP_SUCCESS;
}

class Transfer {
 public:
  Transfer(xhci_ctrl *ctrl, usb_device *udev, usb_pipe pipe)
      : ctrl_{ctrl}, udev_{udev}, id_{xhci_context_id(pipe)}, device_{ctrl->devs[udev->slot_id & 0xff]} {}

  int prepare() {
    if (ctrl_->broken) return -EIO;
    if (!device_ || !udev_->slot_id || !ring()->trbs) {
      printf("WARN urb submitted to disabled ep\n");
      return -ENOENT;
    }
    u32 state = endpoint_state();
    if (state == EP_STATE_HALTED) return xhci_reset_ep(ctrl_, udev_->slot_id, id_) ? 0 : -EIO;
    if (state == EP_STATE_RUNNING || state == EP_STATE_STOPPED) return 0;
    if (state == EP_STATE_DISABLED) printf("WARN urb submitted to disabled ep\n");
    else if (state == EP_STATE_ERROR) printf("WARN waiting for error on ep to be cleared\n");
    else printf("ERROR unknown endpoint state for ep\n");
    return state == EP_STATE_DISABLED ? -ENOENT : -EINVAL;
  }

  // The first block is held back, so that the controller doesn't begin before the last one is there.
  void add(u64 pointer, u32 status, u32 control) {
    u32 index = xhci_ring_add(ring(), pointer, status, control, !count_);
    if (!count_++) first_ = index;
  }

  void start() {
    xhci_ring_release(ring(), first_);
    ctrl_->dba.write(Reg32{4 * udev_->slot_id}, u32(id_));
  }

  // Waits for the next event of this transfer. `block` is the index within the transfer of the block that the event
  // names. Returns false after a timeout.
  bool wait(xhci_trb *event, u32 *block) {
    for (ulong start = get_timer(0); get_timer(start) < kLimit; schedule()) {
      if (!xhci_next_event(ctrl_, event)) continue;
      // Skip events of aborted transfers, and those of ports, which the hub driver polls.
      if (xhci_trb::type.in(event->control_word) != TRB_TRANSFER ||
          xhci_trb::slot.in(event->control_word) != udev_->slot_id ||
          int(xhci_trb::endpoint.in(event->control_word)) != id_)
        continue;
      if (find_block(event->pointer, block)) return true;
    }
    return false;
  }

  // Cancels a transfer that has not ended in time, and returns -ETIMEDOUT.
  int abort() {
    udev_->act_len = 0;
    udev_->status = USB_ST_NAK_REC;
    int code = xhci_run_command(ctrl_, {.type = TRB_STOP_RING, .slot = udev_->slot_id, .endpoint = id_});
    if (code < 0) return -ETIMEDOUT;
    if (code != COMP_SUCCESS && endpoint_state() == EP_STATE_HALTED) xhci_reset_ep(ctrl_, udev_->slot_id, id_);
    else skip_to_end(ctrl_, udev_->slot_id, id_);
    return -ETIMEDOUT;
  }

  // The total size of the blocks up to and including `block`, less the `left` bytes that were not transferred.
  u32 bytes_until(u32 block, u32 left) const {
    u32 bytes = 0;
    for (u32 i = 0; i <= block; i++) bytes += xhci_trb::length.in(ring()->trbs[(first_ + i) % kMostBlocks].status_word);
    return bytes - std::min(left, bytes);
  }
  u32 last() const { return count_ - 1; }

 private:
  xhci_ring *ring() const { return &device_->eps[id_ - 1]; }

  u32 endpoint_state() const {
    refresh_from_device(device_->out_ctx, ctrl_->context_bytes(false));
    return ctrl_->out(device_, id_).get(XhciEndpoint::state);
  }

  bool find_block(u64 pointer, u32 *block) const {
    u64 offset = pointer - ring()->address_of(0);
    if (offset >= kMostBlocks * sizeof(xhci_trb)) return false;
    *block = (u32(offset / sizeof(xhci_trb)) + kMostBlocks - first_) % kMostBlocks;
    return *block < count_;
  }

  xhci_ctrl *ctrl_;
  usb_device *udev_;
  int id_;
  xhci_virt_device *device_;
  u32 first_ = 0, count_ = 0;
};

// How many packets remain after this block. Old controllers expect the remaining KiB instead, including this block.
u32 xhci_td_remainder(const xhci_ctrl *ctrl, u32 transferred, u32 length, u32 total, u32 packet) {
  constexpr u32 kMost = 31;
  if (ctrl->hci_version < 0x100) return std::min((total - transferred) >> 10, kMost);
  if (transferred + length == total) return 0;
  return std::min((total + packet - 1) / packet - (transferred + length) / packet, kMost);
}

void add_data(const xhci_ctrl *ctrl, Transfer *transfer, u64 address, u32 total, bool in, u32 packet) {
  u32 done = 0;
  do {
    u32 length = std::min<u32>(kBlockBoundary - address % kBlockBoundary, total - done);
    bool last = done + length == total;
    u32 control = xhci_trb::type(TRB_NORMAL) | (in ? u32(xhci_trb::interrupt_on_short) : 0) |
                  (last ? u32(xhci_trb::interrupt_on_completion) : u32(xhci_trb::chain));
    u32 remainder = xhci_td_remainder(ctrl, done, length, total, packet);
    transfer->add(address, xhci_trb::length(length) | xhci_trb::td_size(remainder), control);
    done += length;
    address += length;
  } while (done < total);
}

}  // namespace

bool xhci_reset_ep(xhci_ctrl *ctrl, uint slot, int id) {
  printf("Resetting EP %d...\n", id - 1);
  if (xhci_run_command(ctrl, {.type = TRB_RESET_EP, .slot = slot, .endpoint = id}) != COMP_SUCCESS) return false;
  return skip_to_end(ctrl, slot, id);
}

int xhci_bulk_tx(xhci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length) {
  u32 packet = usb_maxpacket(udev, pipe) & 0x7ff, size = u32(length);
  if (!packet || length < 0 || size > (kMostBlocks - 1) * kBlockBoundary) return -EINVAL;
  Transfer transfer{ctrl, udev, pipe};
  if (int err = transfer.prepare()) return err;
  DmaTransfer data = DmaTransfer::either_way(pipe.in(), buffer, size, ctrl->reach);
  if (!data) return -ENOMEM;
  add_data(ctrl, &transfer, data.address(), size, pipe.in(), packet);
  transfer.start();

  // The first event other than a success ends the transfer, whichever block it names.
  xhci_trb event;
  u32 block, code;
  do {
    if (!transfer.wait(&event, &block)) return transfer.abort();
    code = xhci_trb::code.in(event.status_word);
  } while (code == COMP_SUCCESS && block != transfer.last());
  udev->status = status_of(code);
  udev->act_len = int(transfer.bytes_until(block, xhci_trb::left.in(event.status_word)));
  data.finish(udev->act_len);
  return 0;
}

int xhci_ctrl_tx(xhci_ctrl *ctrl, usb_device *udev, usb_pipe pipe, void *buffer, int length, const devrequest &setup) {
  if (udev->speed == USB_SPEED_FULL)
    if (int err = xhci_check_maxpacket(ctrl, udev)) return err;
  u32 size = std::min<u32>(u32(std::max(length, 0)), setup.length);
  bool in = setup.requesttype & USB_DIR_IN;
  Transfer transfer{ctrl, udev, pipe};
  if (int err = transfer.prepare()) return err;
  // The data is a single block, which must not cross a multiple of kBlockBoundary. Aligned to its size, it can't.
  const DmaReach reach{ctrl->reach.end, std::bit_ceil(size)};
  DmaTransfer data = DmaTransfer::either_way(in, buffer, size, reach);
  if (!data) return -ENOMEM;

  u64 packet;
  memcpy(&packet, &setup, sizeof packet);
  u32 setup_type = ctrl->hci_version >= 0x100 && size ? (in ? 3 : 2) : 0;
  transfer.add(packet, sizeof setup,
               xhci_trb::type(TRB_SETUP) | xhci_trb::immediate | xhci_trb::setup_type(setup_type));
  if (size)
    transfer.add(data.address(), xhci_trb::length(size),
                 xhci_trb::type(TRB_DATA) | (in ? u32(xhci_trb::direction_in) | u32(xhci_trb::interrupt_on_short) : 0));
  transfer.add(0, 0,
               xhci_trb::type(TRB_STATUS) | xhci_trb::interrupt_on_completion | xhci_trb::direction_in(!size || !in));
  transfer.start();

  // A short answer is reported before the status.
  u32 received = size, block, code;
  do {
    xhci_trb event;
    if (!transfer.wait(&event, &block)) return transfer.abort();
    code = xhci_trb::code.in(event.status_word);
    if (block == 1 && size) received = size - std::min(size, xhci_trb::left.in(event.status_word));
  } while (succeeded(code) && block != transfer.last());
  udev->status = status_of(code);
  udev->act_len = succeeded(code) ? int(received) : 0;
  if (succeeded(code)) {
    data.finish(received);
    return 0;
  }
  if (code != COMP_STALL) return 0;  // the next transfer resets the halted endpoint
  xhci_reset_ep(ctrl, udev->slot_id, xhci_context_id(pipe));
  return -EPIPE;
}

}  // namespace tarn
