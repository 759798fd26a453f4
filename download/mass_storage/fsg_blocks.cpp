// The SCSI commands that read, write and verify blocks. Two buffers are used in turn, so that USB and the disk can work
// at the same time.
#include <algorithm>

#include "common/console/console.h"
#include "common/text/format.h"
#include "fsg.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kPage = 4096;

// The part of a command's blocks that is still to be transferred.
struct Range {
  u64 sector;
  u32 bytes;  // may end within a sector, when the host wants less than the command says

  // The size of the next piece in bytes, a multiple of the sector size; 0 at the end of the range or of the unit.
  u32 next_piece(const fsg_lun *unit) const {
    u32 size = std::min(bytes, FSG_BUFLEN);
    if (u32 into_page = sector * SECTOR_SIZE % kPage) size = std::min(size, kPage - into_page);
    u64 room = sector < unit->num_sectors() ? (unit->num_sectors() - sector) * SECTOR_SIZE : 0;
    return u32(align_down(std::min<u64>(size, room), SECTOR_SIZE));
  }
  void advance(u32 size) {
    sector += size / SECTOR_SIZE;
    bytes -= size;
  }
  bool leaves(const fsg_lun *unit) const { return bytes >= SECTOR_SIZE && sector >= unit->num_sectors(); }
};

int refuse(fsg_lun *unit, sense_code code) {
  unit->sense_data = code;
  return -EINVAL;
}

// Gets the range of a command, whose size is `bytes`. `allowed` is the mask of the flags in byte 1 that may be set and
// are ignored.
int parse_range(fsg_common *common, u8 allowed, u32 bytes, Range *range) {
  constexpr u32 k21Bits = 0x1fffff;
  fsg_lun *unit = common->curlun();
  bool is_short = common->cmnd[0] < 0x20;  // a command of 6 bytes
  *range = {is_short ? command_field<be32>(common, 0) & k21Bits : command_field<be32>(common, 2), bytes};
  if (!is_short && common->cmnd[1] & ~allowed) return refuse(unit, SS_INVALID_FIELD_IN_CDB);
  return range->sector < unit->num_sectors() ? 0 : refuse(unit, SS_LOGICAL_BLOCK_ADDRESS_OUT_OF_RANGE);
}

constexpr u8 kCacheFlags = 0x18;

// Block devices report errors as huge counts.
u32 sectors_done(ulong result, u32 wanted) { return result <= wanted ? u32(result) : 0; }

// Returns the number of bytes read. Sets the sense data if they are fewer than `size`.
u32 read_piece(fsg_lun *unit, const Range &range, u32 size, u8 *buf) {
  u32 wanted = size / SECTOR_SIZE;
  u32 done = sectors_done(unit->unit->read_sector(unit->unit, range.sector, wanted, buf), wanted);
  if (done < wanted) unit->fail(SS_UNRECOVERED_READ_ERROR);
  return done * SECTOR_SIZE;
}

// --- Writing ---

// Asks the host for the next piece; false when there is nothing more to ask for.
bool request_piece(fsg_common *common, Range *to_request) {
  u32 size = to_request->next_piece(common->curlun());
  if (!size) {
    if (to_request->leaves(common->curlun())) common->curlun()->fail(SS_LOGICAL_BLOCK_ADDRESS_OUT_OF_RANGE);
    return false;
  }
  to_request->advance(size);
  common->usb_amount_left -= size;
  start_out_transfer(common, common->next_buffhd_to_fill, size);
  advance(common->next_buffhd_to_fill);
  return true;
}

// Writes the received data to the unit. Returns false if that ends the command: after an error or a short packet.
bool write_piece(fsg_common *common, fsg_buffhd *bh, Range *to_write) {
  fsg_lun *unit = common->curlun();
  if (bh->outreq->status) {
    unit->fail(SS_COMMUNICATION_FAILURE);
    return false;
  }
  u32 amount = std::min(bh->outreq->actual, bh->bulk_out_intended_length), wanted = amount / SECTOR_SIZE;
  u32 done = wanted ? sectors_done(unit->unit->write_sector(unit->unit, to_write->sector, wanted, bh->buf), wanted) : 0;
  u32 written = done * SECTOR_SIZE;
  to_write->advance(written);
  common->residue -= written;
  if (done < wanted) {
    printf("nwritten:%zd amount:%u\n", size_t(written), amount);
    unit->fail(SS_WRITE_ERROR);
    return false;
  }
  common->short_packet_received = amount < bh->bulk_out_intended_length;
  return !common->short_packet_received;
}

}  // namespace

int do_read(fsg_common *common) {
  fsg_lun *unit = common->curlun();
  Range range;
  if (int error = parse_range(common, kCacheFlags, common->data_size_from_cmnd, &range)) return error;
  while (true) {
    fsg_buffhd *bh = common->next_buffhd_to_fill;
    if (int error = wait_for_buffer(common, bh, BUF_STATE_EMPTY)) return error;
    u32 size = range.next_piece(unit);
    if (!size) {
      if (range.leaves(unit)) unit->fail(SS_LOGICAL_BLOCK_ADDRESS_OUT_OF_RANGE);
      return 0;
    }
    u32 done = read_piece(unit, range, size, bh->buf);
    range.advance(done);
    if (done < size || !range.bytes) return int(done);
    common->residue -= done;
    start_in_transfer(common, bh, done);
    advance(common->next_buffhd_to_fill);
  }
}

int do_write(fsg_common *common) {
  Range to_write;
  if (int error = parse_range(common, kCacheFlags, common->data_size_from_cmnd, &to_write)) return error;
  Range to_request = to_write;
  bool requesting = true;
  while (true) {
    if (requesting && common->next_buffhd_to_fill->state == BUF_STATE_EMPTY) {
      requesting = request_piece(common, &to_request);
      continue;
    }
    fsg_buffhd *bh = common->next_buffhd_to_drain;
    if (!requesting && bh->state == BUF_STATE_EMPTY) return 0;
    if (int error = wait_for_buffer(common, bh, BUF_STATE_FULL)) return error;
    bh->state = BUF_STATE_EMPTY;
    advance(common->next_buffhd_to_drain);
    if (!write_piece(common, bh, &to_write)) return 0;
  }
}

int do_verify(fsg_common *common) {
  constexpr u8 kDisablePageOut = 0x10;
  fsg_lun *unit = common->curlun();
  Range range;
  u32 bytes = u32(command_field<be16>(common, 7)) * SECTOR_SIZE;
  if (int error = parse_range(common, kDisablePageOut, bytes, &range)) return error;
  while (u32 size = range.next_piece(unit)) {
    if (read_piece(unit, range, size, common->next_buffhd_to_fill->buf) < size) return 0;
    range.advance(size);
  }
  if (range.leaves(unit)) unit->fail(SS_LOGICAL_BLOCK_ADDRESS_OUT_OF_RANGE);
  return 0;
}

}  // namespace tarn
