// The rings shared with an xHCI controller: commands, events, and the transfers of each endpoint.
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"
#include "xhci.h"

namespace tarn {
namespace {

// The last entry links back to the first, so blocks go into entries 0 to kLink - 1. The event ring
// has no link and uses all entries.
constexpr u32 kLink = xhci_ring::kBlocks - 1;
constexpr ulong kLimit = 5000;  // in ms

void set_cycle(xhci_trb &trb, u32 cycle) {
  trb.control_word = (trb.control_word & ~xhci_trb::cycle) | cycle;
  clean_for_device(&trb, sizeof trb);
}

// Hands the link to the controller, and continues at the beginning of the ring with the other cycle bit.
void wrap(xhci_ring *ring) {
  xhci_trb &link = ring->trbs[kLink];
  // The link takes over the chain bit of the block before it, so that a transfer continuing at the
  // beginning of the ring stays in one piece.
  u32 chain = ring->trbs[kLink - 1].control_word & xhci_trb::chain;
  link.control_word = (link.control_word & ~xhci_trb::chain) | chain;
  set_cycle(link, ring->cycle);
  ring->cycle ^= 1;
  ring->position = 0;
}

int wait_for_completion(xhci_ctrl *ctrl, u64 command, uint *slot) {
  for (ulong start = get_timer(0); get_timer(start) < kLimit; schedule()) {
    xhci_trb event;
    // Events for anything else are taken from the ring and dropped. Comparing the pointer also
    // skips the completion of another command.
    if (!xhci_next_event(ctrl, &event) || xhci_trb::type.in(event.control_word) != TRB_COMPLETION ||
        event.pointer != command)
      continue;
    if (slot) *slot = xhci_trb::slot.in(event.control_word);
    return int(xhci_trb::code.in(event.status_word));
  }
  printf("XHCI timeout on event type %d... cannot recover.\n", TRB_COMPLETION);
  ctrl->broken = true;
  ctrl->hcor.set(XhciRegisters::run, false);  // so that it no longer accesses our memory
  mdelay(16);
  return -ETIMEDOUT;
}

}  // namespace

// Entries start with cycle bit 0 and the ring with 1, so the controller takes none of them as
// ready. Aligning the ring to its size keeps it from crossing a multiple of that size.
bool xhci_ring_create(xhci_ring *ring, bool with_link) {
  HeapPtr<xhci_trb> trbs = dma_zeroed<xhci_trb>(xhci_ring::kBlocks, xhci_ring::kBlocks * sizeof(xhci_trb));
  if (!trbs) return false;
  *ring = {trbs.release(), 0, 1};
  if (!with_link) return true;
  xhci_trb &link = ring->trbs[kLink];
  link.pointer = ring->address_of(0);
  link.control_word = xhci_trb::type(TRB_LINK) | xhci_trb::toggle_cycle;
  clean_for_device(&link, sizeof link);
  return true;
}

// Doesn't check for free entries, so callers must limit what they add. A block that is held back
// gets the wrong cycle bit, and the controller stops there until xhci_ring_release() flips it.
u32 xhci_ring_add(xhci_ring *ring, u64 pointer, u32 status, u32 control, bool held_back) {
  u32 index = ring->position++;
  xhci_trb &trb = ring->trbs[index];
  trb.pointer = pointer;
  trb.status_word = status;
  trb.control_word = control;
  set_cycle(trb, held_back ? ring->cycle ^ 1 : ring->cycle);
  if (ring->position == kLink) wrap(ring);
  return index;
}

void xhci_ring_release(xhci_ring *ring, u32 index) {
  set_cycle(ring->trbs[index], ~ring->trbs[index].control_word & xhci_trb::cycle);
}

bool xhci_next_event(xhci_ctrl *ctrl, xhci_trb *event) {
  xhci_ring &ring = ctrl->event_ring;
  refresh_from_device(&ring.trbs[ring.position], sizeof(xhci_trb));
  *event = ring.trbs[ring.position];
  // An entry with the other cycle bit has not been written by the controller in this round.
  // Nothing advances then, and the caller can ask again.
  if ((event->control_word & xhci_trb::cycle) != ring.cycle) return false;
  if (++ring.position == xhci_ring::kBlocks) {
    ring.position = 0;
    ring.cycle ^= 1;
  }
  XhciInterrupter::dequeue.write(ctrl->run_regs, ring.address_of(ring.position) | XhciInterrupter::busy);
  return true;
}

int xhci_run_command(xhci_ctrl *ctrl, const xhci_command &command, uint *slot) {
  if (ctrl->broken) return -EIO;
  u32 control = xhci_trb::type(command.type) | xhci_trb::slot(command.slot) | xhci_trb::endpoint(u32(command.endpoint));
  u32 index = xhci_ring_add(&ctrl->cmd_ring, command.pointer, 0, control);
  // Doorbell 0 is that of the command ring. It is rung only after the block is in memory.
  ctrl->dba.write(Reg32{0}, 0);
  return wait_for_completion(ctrl, ctrl->cmd_ring.address_of(index), slot);
}

}  // namespace tarn
