// The engine of the mass-storage function: it receives a command wrapper, transfers the data and sends a status
// wrapper. The caller runs it step by step. Wherever the engine waits, it handles the controller's events.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "download/g_dnl.h"
#include "fsg.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct CommandBlockWrapper {
  static constexpr u32 kSignature = 0x43425355;  // "USBC"
  static constexpr u8 kToHost = 0x80;
  le32 signature, tag, data_transfer_length;
  u8 flags, lun, length;
  u8 command[MAX_COMMAND_SIZE];
};
static_assert(sizeof(CommandBlockWrapper) == 31);

struct CommandStatusWrapper {
  static constexpr u32 kSignature = 0x53425355;  // "USBS"
  le32 signature, tag, residue;
  u8 status;
};
static_assert(sizeof(CommandStatusWrapper) == 13);
enum : u8 { kPassed, kFailed, kPhaseError };

constinit struct {
  std::span<ums> units;
  int controller = 0;
} settings;
fsg_common *the_fsg_common;

// --- Waiting ---

constexpr ulong kTurnMilliseconds = 20;

// Turns the progress indicator. Returns 0, -EPIPE after Ctrl-C, or -EIO if the USB cable is unplugged.
int turn_spinner(fsg_common *common) {
  common->last_turn = get_timer(0);
  printf("\r%c", "|/-\\"[common->turns++ % 4]);
  schedule();
  if (ctrlc()) return -EPIPE;
  return g_dnl_board_usb_cable_connected() ? 0 : -EIO;
}

bool is_interrupted(const fsg_common *common) { return common->state > FSG_STATE_IDLE; }

// --- Command and status ---

int received_cbw(fsg_common *common, const fsg_buffhd *bh) {
  const usb_request *req = bh->outreq;
  if (req->status || common->ignore_bulk_out) return -EINVAL;
  CommandBlockWrapper cbw;
  memcpy(&cbw, bh->buf, sizeof(cbw));
  if (req->actual != sizeof(cbw) || cbw.signature != CommandBlockWrapper::kSignature) {
    common->ignore_bulk_out = true;
    return -EINVAL;
  }
  if (cbw.lun >= FSG_MAX_LUNS || cbw.flags & ~CommandBlockWrapper::kToHost || !cbw.length ||
      cbw.length > MAX_COMMAND_SIZE)
    return -EINVAL;

  common->cmnd_size = cbw.length;
  memcpy(common->cmnd, cbw.command, sizeof(cbw.command));
  common->data_size = cbw.data_transfer_length;
  common->data_dir = !common->data_size                         ? DATA_DIR_NONE
                     : cbw.flags & CommandBlockWrapper::kToHost ? DATA_DIR_TO_HOST
                                                                : DATA_DIR_FROM_HOST;
  common->lun = cbw.lun;
  common->tag = cbw.tag;
  return 0;
}

int get_next_command(fsg_common *common) {
  fsg_buffhd *bh = common->next_buffhd_to_fill;
  if (int error = wait_for_buffer(common, bh, BUF_STATE_EMPTY)) return error;
  start_out_transfer(common, bh, sizeof(CommandBlockWrapper));
  if (int error = wait_for_buffer(common, bh, BUF_STATE_FULL)) return error;
  int error = received_cbw(common, bh);
  bh->state = BUF_STATE_EMPTY;
  return error;
}

int send_status(fsg_common *common) {
  fsg_buffhd *bh = common->next_buffhd_to_fill;
  if (int error = wait_for_buffer(common, bh, BUF_STATE_EMPTY)) return error;
  const fsg_lun *unit = common->curlun();
  bool failed = common->refused || (unit && unit->sense_data);
  CommandStatusWrapper csw = {.signature = CommandStatusWrapper::kSignature,
                              .tag = common->tag,
                              .residue = common->residue,
                              .status = common->phase_error ? kPhaseError
                                        : failed            ? kFailed
                                                            : kPassed};
  memcpy(bh->buf, &csw, sizeof(csw));
  start_in_transfer(common, bh, sizeof(csw));
  advance(common->next_buffhd_to_fill);
  return 0;
}

// --- The end of the data phase: the host transfers all that it announced, even if the command needs less ---

int send_padded(fsg_common *common, u32 reply) {
  for (u32 left = reply + common->residue; left; reply = 0) {
    fsg_buffhd *bh = common->next_buffhd_to_fill;
    if (int error = wait_for_buffer(common, bh, BUF_STATE_EMPTY)) return error;
    u32 length = std::min(left, FSG_BUFLEN);
    memset(bh->buf + reply, 0, length - reply);
    start_in_transfer(common, bh, length);
    advance(common->next_buffhd_to_fill);
    left -= length;
  }
  return 0;
}

int throw_away_data(fsg_common *common) {
  while (common->next_buffhd_to_drain->state != BUF_STATE_EMPTY || common->usb_amount_left) {
    fsg_buffhd *bh = common->next_buffhd_to_fill;
    if (bh->state == BUF_STATE_EMPTY && common->usb_amount_left) {
      u32 length = std::min(common->usb_amount_left, FSG_BUFLEN);
      common->usb_amount_left -= length;
      start_out_transfer(common, bh, length);
      advance(common->next_buffhd_to_fill);
      continue;
    }
    bh = common->next_buffhd_to_drain;
    if (int error = wait_for_buffer(common, bh, BUF_STATE_FULL)) return error;
    bh->state = BUF_STATE_EMPTY;
    advance(common->next_buffhd_to_drain);
    if (bh->outreq->status || bh->outreq->actual < bh->bulk_out_intended_length) {
      raise_exception(common, FSG_STATE_ABORT_BULK_OUT);
      return -EINTR;
    }
  }
  return 0;
}

int finish_reply(fsg_common *common, u32 reply) {
  if (common->data_dir == DATA_DIR_TO_HOST) return send_padded(common, reply);
  if (common->data_dir != DATA_DIR_FROM_HOST || !common->residue) return 0;
  if (!common->short_packet_received) return throw_away_data(common);
  raise_exception(common, FSG_STATE_ABORT_BULK_OUT);
  return -EINTR;
}

// --- Exceptions ---

bool is_busy(const fsg_common *common) {
  return std::any_of(std::begin(common->buffhds), std::end(common->buffhds),
                     [](const fsg_buffhd &bh) { return bh.inreq_busy || bh.outreq_busy; });
}

int handle_exception(fsg_common *common) {
  dequeue_all(common);
  while (is_busy(common))
    if (int error = sleep_thread(common)) return error;
  for (fsg_buffhd &bh : common->buffhds) bh.state = BUF_STATE_EMPTY;
  common->next_buffhd_to_fill = common->next_buffhd_to_drain = common->buffhds;

  fsg_state exception = common->state;
  common->state = FSG_STATE_IDLE;
  if (exception == FSG_STATE_ABORT_BULK_OUT) return send_status(common);
  for (fsg_lun &lun : common->luns) {
    lun.info_valid = false;
    lun.sense_data = SS_NO_SENSE;
  }
  // An error is ignored: the interface then doesn't respond, and the host resets it.
  if (exception == FSG_STATE_CONFIG_CHANGE) (void)do_set_interface(common, common->new_fsg);
  if (exception == FSG_STATE_RESET && common->ignore_bulk_out) {
    common->ignore_bulk_out = false;
    common->bulk_in->ops->set_halt(common->bulk_in, 0);
  }
  return 0;
}

int run_command(fsg_common *common) {
  if (int error = get_next_command(common)) return error;
  int reply = do_scsi_command(common);
  if (reply < 0) return reply;
  if (int error = finish_reply(common, reply)) return error;
  return send_status(common);
}

}  // namespace

void fsg_init(ums *ums_devs, uint count, int controller_idx) {
  settings = {.units = {ums_devs, count}, .controller = controller_idx};
}

fsg_common *fsg_create() {
  size_t count = settings.units.size();
  if (!count || count > FSG_MAX_LUNS) {
    printf("invalid number of LUNs: %u\n", uint(count));
    return nullptr;
  }
  auto common = HeapPtr<fsg_common>::zeroed();
  if (!common) return nullptr;
  common->controller = settings.controller;
  common->nluns = uint(count);
  for (size_t i = 0; i < count; i++) common->luns[i].unit = &settings.units[i];
  return the_fsg_common = common.release();
}

void fsg_forget() { the_fsg_common = nullptr; }

void raise_exception(fsg_common *common, fsg_state new_state) {
  if (common->state > new_state) return;
  common->state = new_state;
  common->thread_wakeup_needed = true;
}

int sleep_thread(fsg_common *common) {
  while (!common->thread_wakeup_needed) {
    usb_gadget_handle_interrupts(common->controller);
    if (get_timer(common->last_turn) < kTurnMilliseconds) continue;
    if (int error = turn_spinner(common)) return error;
  }
  common->thread_wakeup_needed = false;
  return 0;
}

int wait_for_buffer(fsg_common *common, const fsg_buffhd *bh, fsg_buffer_state state) {
  while (!is_interrupted(common)) {
    if (bh->state == state) return 0;
    if (int error = sleep_thread(common)) return error;
  }
  return -EINTR;
}

int fsg_main_thread() {
  fsg_common *common = the_fsg_common;
  int result = is_interrupted(common) ? handle_exception(common)
               : common->running      ? run_command(common)
                                      : sleep_thread(common);
  return result == -EINTR ? 0 : result;
}

}  // namespace tarn
