// How a command reaches a USB disk: by the bulk-only transport, or by the older ones that send it as a control request.
#pragma once

#include <optional>

#include "common/heap/owner.h"
#include "drivers/usb/host/usb_host.h"
#include "drivers/usb/mass_storage.h"

namespace tarn {

struct scsi_cmd {
  static constexpr u8 kLength = 12;  // in every transport; only SCSI_RD_CAPAC16 uses all bytes
  u8 cmd[16];
  u8 lun;
  bool in;  // direction of the data
  void *data;
  u32 datalen;
};

// Sense data: why the last command has failed.
struct scsi_sense {
  static constexpr u8 kLength = 18;
  u8 data[kLength];
  bool arrived() const { return data[0]; }
  u8 key() const { return data[2] & 0xf; }
  u8 code() const { return data[12]; }
  u8 qualifier() const { return data[13]; }
  bool medium_is_missing() const { return key() == SENSE_NOT_READY && code() == 0x3a; }
  bool medium_is_new() const {
    constexpr u8 kCutOff = 0, kExchanged = 0x28;
    return key() == SENSE_UNIT_ATTENTION && (code() == kExchanged || code() == kCutOff);
  }
  // Whether this is a hard disk that has stopped by itself, and only starts again on command.
  bool must_be_started() const { return key() == SENSE_NOT_READY && code() == 4 && qualifier() == 2; }
  // Whether this may be a hard disk that is still spinning up.
  bool becomes_ready() const {
    constexpr u8 kNotReady = 4, kSoon = 1;  // a qualifier of 0 gives no reason
    return key() == SENSE_NOT_READY && code() == kNotReady && qualifier() <= kSoon;
  }
};

enum usb_storage_result : int {
  USB_STOR_TRANSPORT_GOOD = 0,
  USB_STOR_TRANSPORT_FAILED = -1,
  USB_STOR_TRANSPORT_ERROR = -2
};

// One disk with all its units.
struct us_data {
  usb_device *pusb_dev;
  bool ready;
  u16 known_media;  // bit n: the medium of unit n is known, and has not changed
  u16 written;      // bit n: unit n may keep written blocks in a cache
  // When the disk stopped answering, and when each unit began to start up, in ms. 0 if the disk answers, or the unit
  // isn't starting up.
  ulong silent_since, starts_since[16];
  u8 ifnum;
  u8 ep_in, ep_out, ep_int;  // endpoint numbers; 0 if there is none
  u8 subclass, protocol;
  usb_pipe irqpipe;
  u8 irqmaxp, irqinterval;
  int (*transport_reset)(us_data *us);
  int (*transport)(const scsi_cmd &command, us_data *us);  // returns a usb_storage_result
  std::optional<scsi_sense> sense;                         // of the last command, if the disk was asked for it
  u16 max_xfer_blk;                                        // the most blocks of 512 bytes in one command
};

[[nodiscard]] int usb_stor_BBB_transport(const scsi_cmd &command, us_data *us);
int usb_stor_BBB_reset(us_data *us);
[[nodiscard]] int usb_stor_CB_transport(const scsi_cmd &command, us_data *us);
int usb_stor_CB_reset(us_data *us);

constexpr int kStorageTimeout = 500;  // in ms

inline scsi_cmd make_request_sense(u8 lun, scsi_sense *sense) {
  return {.cmd = {SCSI_REQ_SENSE, u8(lun << 5), 0, 0, scsi_sense::kLength},
          .lun = lun,
          .in = true,
          .data = sense,
          .datalen = scsi_sense::kLength};
}

// Whether a short transfer is a failure. It is for blocks, because the rest of the buffer would be stale; other answers
// may be short.
inline bool must_be_complete(const scsi_cmd &command) {
  return command.cmd[0] == SCSI_READ10 || command.cmd[0] == SCSI_WRITE10;
}

inline usb_pipe data_pipe(const scsi_cmd &command, const us_data *us) {
  return command.in ? usb_rcvbulkpipe(us->pusb_dev, us->ep_in) : usb_sndbulkpipe(us->pusb_dev, us->ep_out);
}
inline int class_request(us_data *us, u8 request, void *data, u16 size) {
  return usb_control_msg(us->pusb_dev, usb_sndctrlpipe(us->pusb_dev), request, USB_TYPE_CLASS | USB_RECIP_INTERFACE, 0,
                         us->ifnum, data, size, kStorageTimeout);
}

}  // namespace tarn
