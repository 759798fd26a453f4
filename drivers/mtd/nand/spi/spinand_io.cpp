// Reads and writes pages of a serial NAND chip. They pass through the chip's cache, where its own ECC processes them.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/nand/spi/spinand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Carries out reads, writes, erasures and bad-block marks on a serial NAND chip. The mtd hooks
// split a request into pages, and for each page the die is selected and its ECC switched on or
// off. A read loads the page into the chip's cache, waits, then fetches it over the bus; a write
// fills the cache first and then programs it. Partial pages and spare bytes go through the
// device's one `databuf`, so requests to a chip must not overlap.
constexpr u32 kMarkerLength = 2;

// Sends the page's row and no data. The command reaches the die selected at the time, so callers
// select `pos->target` first.
int row_command(spinand_device *spinand, u8 opcode, const nand_pos *pos) {
  spi_mem_op op = {.cmd = {.opcode = opcode},
                   .addr = {.nbytes = 3, .buswidth = 1, .val = nanddev_pos_to_row(&spinand->base, pos)}};
  return spi_mem_exec_op(spinand->slave, &op);
}
// Only starts the load: the cache must not be read before wait_as_usual() has returned.
int spinand_load_page_op(spinand_device *spinand, const nand_pos *pos) { return row_command(spinand, 0x13, pos); }
int spinand_program_op(spinand_device *spinand, const nand_pos *pos) { return row_command(spinand, 0x10, pos); }
int spinand_erase_op(spinand_device *spinand, const nand_pos *pos) { return row_command(spinand, 0xd8, pos); }

// Waits for most of the shortest time that the operation has taken so far, and only then starts to read the status,
// because each read is a transfer on the bus.
int wait_as_usual(spinand_device *spinand, ulong *shortest, u8 *status) {
  ulong start = get_timer_us(0);
  // If the shortest time so far is 160 us, this waits for 150 us. The margin lets a faster run
  // still lower the minimum.
  if (*shortest) __udelay(*shortest * 15 / 16);
  if (int error = spinand_wait(spinand, status)) return error;
  ulong taken = get_timer_us(start);
  if (!*shortest || taken < *shortest) *shortest = taken;
  return 0;
}

int spinand_ecc_enable(spinand_device *spinand, bool enable) {
  return spinand_upd_cfg(spinand, kConfigEccEnable, enable ? kConfigEccEnable : 0);
}

// The part of the chip's cache that a request needs, and the buffer for it.
struct CacheRange {
  u32 column, length;
  u8 *buffer;
};

// Whole pages without spare bytes are transferred directly from and to the caller's buffer.
bool is_plain_page(const spinand_device *spinand, const nand_page_io_req *req) {
  return req->datalen == spinand->base.memorg.pagesize && !req->ooblen;
}

// For a page of 2048 bytes with 128 spare ones, a request for spare bytes alone gives column 2048
// and length 128, 100 data bytes give 0 and 2048, and data with spare bytes gives 0 and 2176.
// `dataoffs` matters only when copying to or from `databuf`.
CacheRange cache_range(const spinand_device *spinand, const nand_page_io_req *req) {
  const nand_memory_organization &memorg = spinand->base.memorg;
  if (!req->datalen) return {memorg.pagesize, memorg.oobsize, spinand->oobbuf};
  if (is_plain_page(spinand, req)) return {0, memorg.pagesize, req->databuf};
  return {0, memorg.pagesize + (req->ooblen ? memorg.oobsize : 0), spinand->databuf};
}

// Transfers data in pieces that the controller supports. `further` is the command for all pieces but the first.
int move_cache(spinand_device *spinand, const nand_page_io_req *req, const spi_mem_op *first,
               const spi_mem_op *further) {
  const nand_memory_organization &memorg = spinand->base.memorg;
  // The plane number goes above the column bits: for pages of 2048 bytes, bit_width() is 12, so
  // plane 1 adds 0x1000.
  u32 plane = memorg.planes_per_lun > 1 ? req->pos.plane << std::bit_width(memorg.pagesize) : 0;
  CacheRange range = cache_range(spinand, req);
  spi_mem_op op = *first;
  while (range.length) {
    op.addr.val = range.column | plane;
    op.data.nbytes = range.length;
    op.data.buf.in = range.buffer;
    // This may shorten `op.data.nbytes`, so the steps below advance by that value. With a limit of
    // 1024, 2176 bytes go as 1024, 1024 and 128.
    if (int error = spi_mem_adjust_op_size(spinand->slave, &op)) return error;
    if (int error = spi_mem_exec_op(spinand->slave, &op)) return error;
    range.column += op.data.nbytes;
    range.buffer += op.data.nbytes;
    range.length -= op.data.nbytes;
    // The first command of a write clears the rest of the cache, so repeating it would lose the
    // pieces already sent.
    op = *further;
  }
  return 0;
}

int spinand_read_from_cache_op(spinand_device *spinand, const nand_page_io_req *req) {
  const spi_mem_op *command = spinand->op_templates.read_cache;
  if (int error = move_cache(spinand, req, command, command)) return error;
  if (req->datalen && !is_plain_page(spinand, req))
    memcpy(req->databuf, spinand->databuf + req->dataoffs, req->datalen);
  if (!req->ooblen) return 0;
  // Here `ooboffs` counts only the free bytes of the layout; in the other modes it is a plain
  // offset in the spare area.
  if (req->mode == MTD_OPS_AUTO_OOB)
    return mtd_ooblayout_get_databytes(spinand->base.mtd, req->oobbuf, spinand->oobbuf, int(req->ooboffs),
                                       int(req->ooblen));
  memcpy(req->oobbuf, spinand->oobbuf + req->ooboffs, req->ooblen);
  return 0;
}

int spinand_write_to_cache_op(spinand_device *spinand, const nand_page_io_req *req) {
  const nand_memory_organization &memorg = spinand->base.memorg;
  if (!is_plain_page(spinand, req)) {
    // Programming can only turn ones into zeros, so 0xff leaves the bytes that the caller didn't
    // supply unchanged. This also fills `oobbuf`, which lies in `databuf`, and so must come before
    // the copies.
    memset(spinand->databuf, 0xff, memorg.pagesize + memorg.oobsize);
    if (req->datalen) memcpy(spinand->databuf + req->dataoffs, req->databuf, req->datalen);
  }
  if (req->ooblen && req->mode == MTD_OPS_AUTO_OOB) {
    if (int error = mtd_ooblayout_set_databytes(spinand->base.mtd, req->oobbuf, spinand->oobbuf, int(req->ooboffs),
                                                int(req->ooblen)))
      return error;
  } else if (req->ooblen) {
    memcpy(spinand->oobbuf + req->ooboffs, req->oobbuf, req->ooblen);
  }
  return move_cache(spinand, req, spinand->op_templates.write_cache, spinand->op_templates.update_cache);
}

// Without a maker's function, status 0x10 gives the full strength, 0x20 gives -EBADMSG, and 0x30
// is rejected.
int spinand_check_ecc_status(spinand_device *spinand, u8 status) {
  if (spinand->eccinfo.get_status) return spinand->eccinfo.get_status(spinand, status);
  switch (spinand_ecc_status(status)) {
    case kEccNoBitflips: return 0;
    // The number is unknown, so assume as many as can be corrected.
    case kEccHasBitflips: return int(spinand->base.eccreq.strength);
    case kEccUncorrectable: return -EBADMSG;
    default: return -EINVAL;
  }
}

int spinand_read_page(spinand_device *spinand, const nand_page_io_req *req, bool ecc_enabled) {
  u8 status;
  if (int error = spinand_load_page_op(spinand, &req->pos)) return error;
  if (int error = wait_as_usual(spinand, &spinand->busy_times.load, &status)) return error;
  // The data is fetched before the ECC status is judged, so the caller gets the bytes even of an
  // uncorrectable page.
  if (int error = spinand_read_from_cache_op(spinand, req)) return error;
  return ecc_enabled ? spinand_check_ecc_status(spinand, status) : 0;
}

int spinand_write_page(spinand_device *spinand, const nand_page_io_req *req) {
  u8 status;
  // The chip withdraws its write permission after each program or erase operation, so every page
  // needs this again.
  if (int error = spinand_write_enable_op(spinand)) return error;
  if (int error = spinand_write_to_cache_op(spinand, req)) return error;
  if (int error = spinand_program_op(spinand, &req->pos)) return error;
  if (int error = wait_as_usual(spinand, &spinand->busy_times.program, &status)) return error;
  return status & kStatusProgramFailed ? -EIO : 0;
}

// The die comes first, because the ECC bit is changed in the configuration of the selected die.
int prepare_page(spinand_device *spinand, const nand_pos *pos, bool ecc) {
  if (int error = spinand_select_target(spinand, pos->target)) return error;
  return spinand_ecc_enable(spinand, ecc);
}

int spinand_mtd_read(mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
  spinand_device *spinand = mtd_to_spinand(mtd);
  bool ecc = ops->mode != MTD_OPS_RAW, failed = false;
  int max_bitflips = 0;
  nand_io_iter iter;
  for (nanddev_io_iter_init(&spinand->base, from, ops, &iter); !nanddev_io_iter_end(&iter);
       nanddev_io_iter_next_page(&spinand->base, &iter)) {
    schedule();
    int result = prepare_page(spinand, &iter.req.pos, ecc);
    if (!result) result = spinand_read_page(spinand, &iter.req, ecc);
    // An uncorrectable page doesn't stop the read: the remaining pages are still fetched, and
    // -EBADMSG is returned at the end. Other errors end it at once.
    if (result < 0 && result != -EBADMSG) return result;
    if (result == -EBADMSG) {
      failed = true;
      mtd->ecc_stats.failed++;
    } else {
      mtd->ecc_stats.corrected += result;
      // The worst page decides the result: pages with 0, 3 and 1 corrected bits add 4 to the
      // statistics but return 3.
      max_bitflips = std::max(max_bitflips, result);
    }
    ops->retlen += iter.req.datalen;
    ops->oobretlen += iter.req.ooblen;
  }
  return failed ? -EBADMSG : max_bitflips;
}

int spinand_mtd_write(mtd_info *mtd, loff_t to, mtd_oob_ops *ops) {
  spinand_device *spinand = mtd_to_spinand(mtd);
  bool ecc = ops->mode != MTD_OPS_RAW;
  nand_io_iter iter;
  for (nanddev_io_iter_init(&spinand->base, to, ops, &iter); !nanddev_io_iter_end(&iter);
       nanddev_io_iter_next_page(&spinand->base, &iter)) {
    schedule();
    if (int error = prepare_page(spinand, &iter.req.pos, ecc)) return error;
    if (int error = spinand_write_page(spinand, &iter.req)) return error;
    ops->retlen += iter.req.datalen;
    ops->oobretlen += iter.req.ooblen;
  }
  return 0;
}

int spinand_erase(nand_device *nand, const nand_pos *pos) {
  spinand_device *spinand = nand_to_spinand(nand);
  u8 status;
  if (int error = spinand_select_target(spinand, pos->target)) return error;
  if (int error = spinand_write_enable_op(spinand)) return error;
  if (int error = spinand_erase_op(spinand, pos)) return error;
  if (int error = wait_as_usual(spinand, &spinand->busy_times.erase, &status)) return error;
  return status & kStatusEraseFailed ? -EIO : 0;
}

// `datalen` stays 0, so only the spare area is transferred, and raw mode takes the marker from its
// start. The request keeps the pointer, so `marker` must outlive it.
nand_page_io_req marker_request(const nand_pos *pos, u8 *marker) {
  return {.pos = *pos, .ooblen = kMarkerLength, .oobbuf = marker, .mode = MTD_OPS_RAW};
}

int spinand_isbad(nand_device *nand, const nand_pos *pos) {
  spinand_device *spinand = nand_to_spinand(nand);
  u8 marker[kMarkerLength];
  nand_page_io_req req = marker_request(pos, marker);
  // With the ECC off, the marker is seen as stored, and the read can't fail with -EBADMSG.
  if (int error = prepare_page(spinand, pos, false)) return error;
  if (int error = spinand_read_page(spinand, &req, false)) return error;
  return marker[0] != 0xff || marker[1] != 0xff;
}

// Programs zeros over the marker without erasing the block, so that spinand_isbad() no longer
// finds 0xff there. The other spare bytes are sent as 0xff.
int spinand_markbad(nand_device *nand, const nand_pos *pos) {
  spinand_device *spinand = nand_to_spinand(nand);
  u8 marker[kMarkerLength] = {};
  nand_page_io_req req = marker_request(pos, marker);
  if (int error = prepare_page(spinand, pos, false)) return error;
  return spinand_write_page(spinand, &req);
}

template <auto operation>
int at_offset(mtd_info *mtd, loff_t offs) {
  nand_device *nand = mtd_to_nanddev(mtd);
  nand_pos pos;
  nanddev_offs_to_pos(nand, offs, &pos);
  return operation(nand, &pos);
}

// Selects the first die after each operation. After a reset, the boot ROM looks for its firmware there, but not all
// chips select this die when they are reset.
template <auto operation, class... Arguments>
int back_to_first_die(mtd_info *mtd, Arguments... arguments) {
  int result = operation(mtd, arguments...);
  int error = spinand_select_target(mtd_to_spinand(mtd), 0);
  // The operation's own error takes precedence; a failed switch replaces only a success, such as a
  // read's count of corrected bits.
  return result < 0 || !error ? result : error;
}

}  // namespace

// These leave the block's die selected; the switch back to the first die happens in the mtd hooks.
constexpr nand_ops spinand_ops = {.erase = spinand_erase, .markbad = spinand_markbad, .isbad = spinand_isbad};

void spinand_install_mtd_hooks(mtd_info *mtd) {
  mtd->_read_oob = back_to_first_die<spinand_mtd_read>;
  mtd->_write_oob = back_to_first_die<spinand_mtd_write>;
  mtd->_erase = back_to_first_die<nanddev_mtd_erase>;
  mtd->_block_isbad = back_to_first_die<at_offset<nanddev_isbad>>;
  mtd->_block_markbad = back_to_first_die<at_offset<nanddev_markbad>>;
  mtd->_block_isreserved = at_offset<nanddev_isreserved>;
}

}  // namespace tarn
