// The older transports: the command is a control request, the data a bulk transfer, and the status comes on an
// interrupt endpoint or must be asked for.
#include <algorithm>

#include "common/text/format.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"
#include "storage_transport.h"

namespace tarn {
namespace {

// These commands succeed whatever the state of the medium.
bool needs_no_sense(const scsi_cmd &command) {
  return command.cmd[0] == SCSI_REQ_SENSE || command.cmd[0] == SCSI_INQUIRY;
}

// Keeps the status of the previous transfer, because clearing a stall is a transfer, too.
void clear_stall(usb_device *udev, usb_pipe pipe) {
  ulong status = udev->status;
  usb_clear_halt(udev, pipe);
  udev->status = status;
}

// Moves data in pieces, and resumes a piece after an error. Also returns 0 if the device ends the data early with a
// short packet; `moved` tells how much was transferred.
int us_one_transfer(us_data *us, usb_pipe pipe, u8 *data, u32 length, u32 *moved) {
  constexpr int kMostRetries = 10;
  usb_device *udev = us->pusb_dev;
  u32 largest = 16 * u32(usb_maxpacket(udev, pipe));
  if (!largest) return -EINVAL;
  while (length) {
    u32 piece = std::min(length, largest);
    length -= piece;
    for (int attempt = 0;; attempt++) {
      int done = 0;
      int result = usb_bulk_msg(udev, pipe, data, int(piece), &done, kStorageTimeout);
      data += done;
      piece -= std::min(u32(done), piece);
      *moved += u32(done);
      if (udev->status & USB_ST_STALLED) {
        clear_stall(udev, pipe);
        return piece ? -EPIPE : 0;
      }
      if (!piece) break;
      if (!result) return 0;  // a short packet ends the data
      if (udev->status & USB_ST_NAK_REC || !done || attempt == kMostRetries) return result;
    }
  }
  return 0;
}

int send_and_move(const scsi_cmd &command, us_data *us, u32 *moved) {
  usb_device *udev = us->pusb_dev;
  u8 bytes[scsi_cmd::kLength];
  std::copy_n(command.cmd, sizeof bytes, bytes);
  if (int result = class_request(us, US_ADSC, bytes, sizeof bytes); result < 0) {
    if (udev->status & USB_ST_STALLED) clear_stall(udev, usb_sndctrlpipe(udev));
    return result;
  }
  if (!command.datalen) return 0;
  return us_one_transfer(us, data_pipe(command, us), static_cast<u8 *>(command.data), command.datalen, moved);
}

int usb_stor_CB_comdat(const scsi_cmd &command, us_data *us) {
  constexpr int kMostAttempts = 5;
  int result = 0;
  u32 moved = 0;
  for (int attempt = 0; attempt < kMostAttempts; attempt++) {
    moved = 0;
    result = send_and_move(command, us, &moved);
    if (!(us->pusb_dev->status & USB_ST_NAK_REC)) break;
  }
  if (!result && must_be_complete(command) && moved < command.datalen) return -EIO;
  return result;
}

int usb_stor_CBI_get_status(const scsi_cmd &command, us_data *us, u8 (&status)[2]) {
  u8 buffer[256] = {};  // the device may send up to `irqmaxp` bytes
  usb_device *udev = us->pusb_dev;
  udev->status = 0;
  if (usb_int_msg(udev, us->irqpipe, buffer, us->irqmaxp, us->irqinterval, false) < 0 || udev->status) {
    printf("\tDid not get interrupt on CBI\n");
    return USB_STOR_TRANSPORT_ERROR;
  }
  if (udev->act_len < int(sizeof status)) return USB_STOR_TRANSPORT_ERROR;
  std::copy_n(buffer, sizeof status, status);
  u16 value = u16(status[0] | status[1] << 8);
  if (us->subclass == US_SC_UFI) {
    return needs_no_sense(command) || !value ? USB_STOR_TRANSPORT_GOOD : USB_STOR_TRANSPORT_FAILED;
  }
  switch (value) {
    case 1: return USB_STOR_TRANSPORT_GOOD;
    case 2: return USB_STOR_TRANSPORT_FAILED;
  }
  return USB_STOR_TRANSPORT_ERROR;
}

enum class Outcome { kGood, kError, kNotReady, kOther };

Outcome run_once(const scsi_cmd &command, us_data *us) {
  us->sense.reset();
  bool has_status = us->protocol == US_PR_CBI;
  u8 status[2];
  int result = usb_stor_CB_comdat(command, us);
  bool stalled = us->pusb_dev->status & USB_ST_STALLED;
  if (result < 0 && !stalled) {
    us->transport_reset(us);
    return Outcome::kError;
  }
  if (has_status) {
    int outcome = usb_stor_CBI_get_status(command, us, status);
    if (outcome == USB_STOR_TRANSPORT_ERROR) return Outcome::kError;
    if (!outcome && !result) return Outcome::kGood;
    if (needs_no_sense(command)) return Outcome::kGood;
  }
  scsi_sense *sense = &us->sense.emplace();
  int asked = usb_stor_CB_comdat(make_request_sense(command.lun, sense), us);
  if (asked < 0 && !(us->pusb_dev->status & USB_ST_STALLED)) return Outcome::kError;
  if (has_status && usb_stor_CBI_get_status(make_request_sense(0, sense), us, status) == USB_STOR_TRANSPORT_ERROR)
    return Outcome::kError;
  if (!sense->arrived() && !needs_no_sense(command)) return Outcome::kError;
  // If blocks were not transferred, the command has failed even if the device gives no reason.
  Outcome without_reason = result && must_be_complete(command) ? Outcome::kOther : Outcome::kGood;
  switch (sense->key()) {
    case SENSE_NO_SENSE: return sense->code() || sense->qualifier() ? Outcome::kOther : without_reason;
    case SENSE_RECOVERED_ERROR: return without_reason;
    case SENSE_NOT_READY: return Outcome::kNotReady;
  }
  return Outcome::kOther;
}

}  // namespace

int usb_stor_CB_transport(const scsi_cmd &command, us_data *us) {
  constexpr int kMostNotReady = 11, kMostOther = 6;
  for (int not_ready = 0, other = 0;;) {
    const char *note = "";
    switch (run_once(command, us)) {
      case Outcome::kGood: return USB_STOR_TRANSPORT_GOOD;
      case Outcome::kError: return USB_STOR_TRANSPORT_ERROR;
      case Outcome::kNotReady:
        mdelay(100);
        if (not_ready++ < kMostNotReady) continue;
        note = " (NOT READY)";
        break;
      case Outcome::kOther:
        if (us->sense->medium_is_new()) return USB_STOR_TRANSPORT_FAILED;  // a device reports this only once
        if (other++ < kMostOther) continue;
        break;
    }
    const scsi_sense &sense = *us->sense;
    printf("cmd 0x%02X returned 0x%02X 0x%02X 0x%02X 0x%02X%s\n", command.cmd[0], sense.data[0], sense.data[2],
           sense.code(), sense.qualifier(), note);
    return USB_STOR_TRANSPORT_FAILED;
  }
}

int usb_stor_CB_reset(us_data *us) {
  u8 command[scsi_cmd::kLength] = {SCSI_SEND_DIAG, 4};
  std::fill(command + 2, std::end(command), 0xff);
  class_request(us, US_ADSC, command, sizeof command);
  mdelay(1500);
  usb_device *udev = us->pusb_dev;
  usb_clear_halt(udev, usb_rcvbulkpipe(udev, us->ep_in));
  usb_clear_halt(udev, usb_sndbulkpipe(udev, us->ep_out));
  return 0;
}

}  // namespace tarn
