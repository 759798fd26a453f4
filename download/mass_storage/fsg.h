// Definitions shared by the files of the mass-storage function. Its engine (fsg_engine.cpp) runs the host's commands.
#pragma once

#include "download/mass_storage/ums.h"
#include "drivers/usb/gadget/composite.h"

namespace tarn {

constexpr u32 FSG_BUFLEN = 128 * KiB;
constexpr uint FSG_NUM_BUFFERS = 2;
constexpr uint MAX_COMMAND_SIZE = 16;

// All states but idle are exceptions, which interrupt the engine's current operation. A higher one replaces a lower
// one. Only the code that handles an exception returns to idle.
enum fsg_state : int {
  FSG_STATE_IDLE = 0,
  FSG_STATE_ABORT_BULK_OUT,
  FSG_STATE_RESET,
  FSG_STATE_CONFIG_CHANGE = 4,
};

enum data_direction { DATA_DIR_UNKNOWN, DATA_DIR_FROM_HOST, DATA_DIR_TO_HOST, DATA_DIR_NONE };

// SCSI sense data: sense key, additional code and its qualifier, a byte each.
enum sense_code : u32 {
  SS_NO_SENSE = 0,
  SS_WRITE_ERROR = 0x030c02,
  SS_UNRECOVERED_READ_ERROR = 0x031100,
  SS_COMMUNICATION_FAILURE = 0x040800,
  SS_INVALID_COMMAND = 0x052000,
  SS_LOGICAL_BLOCK_ADDRESS_OUT_OF_RANGE = 0x052100,
  SS_INVALID_FIELD_IN_CDB = 0x052400,
  SS_LOGICAL_UNIT_NOT_SUPPORTED = 0x052500,
  SS_SAVING_PARAMETERS_NOT_SUPPORTED = 0x053900,
};

struct fsg_lun {
  ums *unit;
  bool prevent_medium_removal;
  bool info_valid;
  sense_code sense_data;

  u32 num_sectors() const { return unit->num_sectors; }
  // Sets the sense data for an error of the medium or of a transfer.
  void fail(sense_code code) {
    sense_data = code;
    info_valid = true;
  }
};

enum fsg_buffer_state { BUF_STATE_EMPTY, BUF_STATE_FULL, BUF_STATE_BUSY };

struct fsg_common;

struct fsg_buffhd {
  fsg_common *common;
  u8 *buf;
  fsg_buffer_state state;
  fsg_buffhd *next;
  u32 bulk_out_intended_length;
  usb_request *inreq, *outreq;  // both use this buffer
  bool inreq_busy, outreq_busy;
};

struct fsg_common {
  int controller;
  usb_composite_dev *cdev;
  usb_function function;
  usb_ep *bulk_in, *bulk_out;
  u8 interface_number;
  bool new_fsg;  // the host has chosen the configuration; `running` follows in the engine's next step
  bool running;
  bool ignore_bulk_out;  // after an invalid command wrapper, until the host resets the interface
  u16 bulk_out_maxpacket;

  fsg_buffhd buffhds[FSG_NUM_BUFFERS];
  fsg_buffhd *next_buffhd_to_fill, *next_buffhd_to_drain;
  bool thread_wakeup_needed;
  ulong last_turn;  // when the spinner was last turned, in ms
  uint turns;
  fsg_state state;

  uint nluns;
  fsg_lun luns[FSG_MAX_LUNS];

  // The command in progress.
  uint cmnd_size;
  u8 cmnd[MAX_COMMAND_SIZE];
  uint lun;
  u32 tag;
  data_direction data_dir;
  u32 data_size;            // that the host expects to transfer
  u32 data_size_from_cmnd;  // that the command transfers, at most `data_size`
  u32 residue;              // the part of `data_size` that was not transferred or not used
  u32 usb_amount_left;      // data from the host that has not been requested yet
  bool phase_error;
  bool refused;  // the command was rejected; there may be no unit to hold the sense data
  bool short_packet_received;

  fsg_lun *curlun() { return lun < nluns ? &luns[lun] : nullptr; }
};

// Moves on to the next buffer and returns it.
inline fsg_buffhd *advance(fsg_buffhd *&place) { return place = place->next; }

// --- The engine ---

// Allocates the engine's state for the units that were given to fsg_init(). Returns null if their number is invalid or
// there is no memory. The caller frees the state after calling fsg_forget().
fsg_common *fsg_create();
void fsg_forget();
void raise_exception(fsg_common *common, fsg_state new_state);
// Handles USB events until one wakes up the engine. Returns 0, or -EPIPE or -EIO as fsg_main_thread() does.
[[nodiscard]] int sleep_thread(fsg_common *common);
// Waits until the buffer is in this state. Returns 0, -EINTR if there is an exception, or an error of sleep_thread().
[[nodiscard]] int wait_for_buffer(fsg_common *common, const fsg_buffhd *bh, fsg_buffer_state state);

// --- The USB function ---

// Enables the endpoints for transfers, or disables them.
[[nodiscard]] int do_set_interface(fsg_common *common, bool run);
void start_in_transfer(fsg_common *common, fsg_buffhd *bh, u32 length);
void start_out_transfer(fsg_common *common, fsg_buffhd *bh, u32 length);
// Cancels all transfers in progress.
void dequeue_all(fsg_common *common);

// --- SCSI ---

// Runs the current command. Returns the length of the last piece of data for the host, which is in the next buffer to
// fill, or a negative error if the engine was interrupted.
[[nodiscard]] int do_scsi_command(fsg_common *common);
// Run the commands that transfer blocks. They return the same as do_scsi_command(), or -EINVAL if the command was
// rejected; the sense data then tells why.
[[nodiscard]] int do_read(fsg_common *common);
[[nodiscard]] int do_write(fsg_common *common);
[[nodiscard]] int do_verify(fsg_common *common);

template <class Int>
u64 command_field(const fsg_common *common, uint offset) {
  return *reinterpret_cast<const Int *>(common->cmnd + offset);
}

}  // namespace tarn
