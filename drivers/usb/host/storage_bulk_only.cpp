// The bulk-only transport: command, data and status follow each other on two bulk endpoints.
#include <cstring>

#include "common/time/timing.h"
#include "drivers/usb/host/usb_hub.h"
#include "storage_transport.h"

namespace tarn {
namespace {

constinit u32 CBWTag = 0;

// Devices may end a phase with a stall. That is no failure if the stall can be cleared.
bool clear_stall(us_data *us, usb_pipe pipe) {
  return us->pusb_dev->status & USB_ST_STALLED && usb_clear_halt(us->pusb_dev, pipe) >= 0;
}

bool send_command(const scsi_cmd &command, us_data *us, u32 tag) {
  constexpr u8 kOldUnitField = 0xe0;
  umass_bbb_cbw cbw = {
      .dCBWSignature = umass_bbb_cbw::kSignature,
      .dCBWTag = tag,
      .dCBWDataTransferLength = command.datalen,
      .bCBWFlags = command.in && command.datalen ? USB_DIR_IN : USB_DIR_OUT,
      .bCBWLUN = command.lun,
      .bCDBLength = u8(command.cmd[0] == SCSI_RD_CAPAC16 ? sizeof command.cmd : scsi_cmd::kLength),
  };
  memcpy(cbw.CBWCDB, command.cmd, sizeof command.cmd);
  cbw.CBWCDB[1] &= u8(~kOldUnitField);  // the wrapper names the unit, and newer disks reject commands with these bits
  int sent;
  return !usb_bulk_msg(us->pusb_dev, usb_sndbulkpipe(us->pusb_dev, us->ep_out), &cbw, sizeof cbw, &sent,
                       kStorageTimeout);
}

bool move_data(const scsi_cmd &command, us_data *us, int *moved) {
  usb_pipe pipe = data_pipe(command, us);
  return !usb_bulk_msg(us->pusb_dev, pipe, command.data, int(command.datalen), moved, kStorageTimeout) ||
         clear_stall(us, pipe);
}

bool read_status(us_data *us, umass_bbb_csw *csw) {
  usb_pipe pipe = usb_rcvbulkpipe(us->pusb_dev, us->ep_in);
  int received = 0;
  auto read = [&] {
    return !usb_bulk_msg(us->pusb_dev, pipe, csw, sizeof *csw, &received, kStorageTimeout) && received == sizeof *csw;
  };
  if (read()) return true;
  bool late_end = !us->pusb_dev->status && !received;  // some devices end full data with an empty packet
  return (late_end || clear_stall(us, pipe)) && read();
}

int reset_and_fail(us_data *us) {
  usb_stor_BBB_reset(us);
  return USB_STOR_TRANSPORT_FAILED;
}

}  // namespace

int usb_stor_BBB_transport(const scsi_cmd &command, us_data *us) {
  u32 tag = CBWTag++;
  us->sense.reset();
  if (!send_command(command, us, tag)) {
    bool answered = us->pusb_dev->status & USB_ST_STALLED;
    reset_and_fail(us);
    return answered ? USB_STOR_TRANSPORT_FAILED : USB_STOR_TRANSPORT_ERROR;  // ERROR: the disk didn't get the command
  }
  if (!us->ready) mdelay(5);
  int moved = 0;
  if (command.datalen && !move_data(command, us, &moved)) return reset_and_fail(us);

  umass_bbb_csw csw{};
  if (!read_status(us, &csw)) return reset_and_fail(us);
  if (csw.dCSWSignature != umass_bbb_csw::kSignature || csw.dCSWTag != tag || csw.bCSWStatus >= CSWSTATUS_PHASE)
    return reset_and_fail(us);
  bool complete = u32(moved) == command.datalen || !must_be_complete(command);
  return csw.bCSWStatus == CSWSTATUS_GOOD && complete ? USB_STOR_TRANSPORT_GOOD : USB_STOR_TRANSPORT_FAILED;
}

int usb_stor_BBB_reset(us_data *us) {
  constexpr int kRecovery = 150;  // in ms
  usb_device *udev = us->pusb_dev;
  // If the device is gone, controllers would wait long for its answer.
  if (!usb_is_connected(udev) || class_request(us, US_BBB_RESET, nullptr, 0) < 0) return -1;
  mdelay(kRecovery);
  usb_clear_halt(udev, usb_rcvbulkpipe(udev, us->ep_in));
  mdelay(kRecovery);
  usb_clear_halt(udev, usb_sndbulkpipe(udev, us->ep_out));
  mdelay(kRecovery);
  return 0;
}

}  // namespace tarn
