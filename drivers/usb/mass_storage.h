// The protocol between a USB disk and its host: the wrappers of the bulk-only transport, and SCSI commands.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// Interface subclasses (the command set) and protocols (the transport).
enum usb_storage_subclass : u8 { US_SC_RBC = 1, US_SC_8020, US_SC_QIC, US_SC_UFI, US_SC_8070, US_SC_SCSI };
enum usb_storage_protocol : u8 { US_PR_CBI = 0, US_PR_CB = 1, US_PR_BULK = 0x50 };

// Class requests.
enum usb_storage_request : u8 { US_ADSC = 0x00, US_BBB_GET_MAX_LUN = 0xfe, US_BBB_RESET = 0xff };

// The command wrapper, sent before the data.
struct umass_bbb_cbw {
  static constexpr u32 kSignature = 0x43425355;
  le32 dCBWSignature, dCBWTag, dCBWDataTransferLength;
  u8 bCBWFlags;  // USB_DIR_IN or USB_DIR_OUT
  u8 bCBWLUN, bCDBLength;
  u8 CBWCDB[16];
};
static_assert(sizeof(umass_bbb_cbw) == 31);

// The status wrapper, received after the data.
struct umass_bbb_csw {
  static constexpr u32 kSignature = 0x53425355;
  le32 dCSWSignature, dCSWTag, dCSWDataResidue;
  u8 bCSWStatus;
};
static_assert(sizeof(umass_bbb_csw) == 13);
enum umass_bbb_status : u8 { CSWSTATUS_GOOD, CSWSTATUS_FAILED, CSWSTATUS_PHASE };

enum scsi_opcode : u8 {
  SCSI_TST_U_RDY = 0x00,
  SCSI_REQ_SENSE = 0x03,
  SCSI_INQUIRY = 0x12,
  SCSI_START_STOP = 0x1b,
  SCSI_SEND_DIAG = 0x1d,
  SCSI_RD_CAPAC = 0x25,
  SCSI_READ10 = 0x28,
  SCSI_WRITE10 = 0x2a,
  SCSI_SYNC_CACHE = 0x35,
  SCSI_RD_CAPAC16 = 0x9e,
};

enum scsi_sense_key : u8 {
  SENSE_NO_SENSE = 0,
  SENSE_RECOVERED_ERROR = 1,
  SENSE_NOT_READY = 2,
  SENSE_ILLEGAL_REQUEST = 5,
  SENSE_UNIT_ATTENTION = 6,
};

}  // namespace tarn
