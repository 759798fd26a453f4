// The single operations of a NAND chip, on its selected die.
#include <algorithm>

#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns single chip operations into calls of the chip's function pointers. The ones that take an
// offset first check range and buffer against the geometry in `mtd`, which has to be set by then;
// `cmdfunc` sends the command and does its wait, and then the data is moved in bulk or byte by
// byte. A result of 0 mostly means that the command was sent: only program, erase and setting
// features ask the chip, through finished_result(), whether it succeeded.
bool fits(const void *buf, uint offset, uint len, uint room) {
  // Comparing the offset first keeps `room - offset` from wrapping, and `offset + len`, which
  // could overflow, is not needed. With 2048 + 64 bytes of room, offset 2048 and length 64 fit,
  // but at offset 2100 only 12 bytes do. A null buffer passes only with length 0.
  return (!len || buf) && offset <= room && len <= room - offset;
}

bool fits_page(const nand_chip *chip, const void *buf, uint offset, uint len) {
  return fits(buf, offset, len, chip->mtd.writesize + chip->mtd.oobsize);
}

// Takes one `read_byte` call per byte. On a 16-bit bus the default one reads a word and keeps its
// low byte, as needed for IDs, status and features.
void read_bytes(nand_chip *chip, void *buf, uint len) {
  std::generate_n(static_cast<u8 *>(buf), len, [chip] { return chip->read_byte(&chip->mtd); });
}

void read_data(nand_chip *chip, void *buf, uint len) {
  if (len) chip->read_buf(&chip->mtd, static_cast<u8 *>(buf), int(len));
}

void write_data(nand_chip *chip, const void *buf, uint len) {
  // The range checks let a null buffer through only with length 0, so null means that there is
  // nothing to send.
  if (buf) chip->write_buf(&chip->mtd, static_cast<const u8 *>(buf), int(len));
}

// The result of a program or erase. A chip that is still busy after the timeout has also failed.
int finished_result(nand_chip *chip) {
  int status = chip->waitfunc(chip);
  if (status < 0) return status;
  // 0xc0 (ready, writable) gives 0, while 0xc1 (failed) and 0x80 (still busy) both give -EIO.
  return status & NAND_STATUS_FAIL || !(status & NAND_STATUS_READY) ? -EIO : 0;
}

bool has_features(const nand_chip *chip) {
  return chip->onfi_version && chip->onfi_params.opt_cmd & nand_onfi_params::kSetGetFeatures;
}

}  // namespace

int nand_readid_op(nand_chip *chip, u8 addr, void *buf, uint len) {
  if (len && !buf) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_READID, addr, -1);
  read_bytes(chip, buf, len);
  return 0;
}

// With a null `status` only the command is sent. nand_wait() uses this and then polls the status
// with nand_read_data_op().
int nand_status_op(nand_chip *chip, u8 *status) {
  chip->cmdfunc(&chip->mtd, NAND_CMD_STATUS, -1, -1);
  if (status) *status = chip->read_byte(&chip->mtd);
  return 0;
}

// `status` must not be null here, because the ready bit is taken from it.
int nand_idle_status_op(nand_chip *chip, u8 *status) {
  if (int error = nand_status_op(chip, status)) return error;
  return *status & NAND_STATUS_READY ? 0 : -ETIMEDOUT;
}

// Sends only the command; the caller fetches the bytes afterwards, for example with
// nand_read_data_op().
int nand_read_param_page_op(nand_chip *chip, u8 page) {
  chip->cmdfunc(&chip->mtd, NAND_CMD_PARAM, page, -1);
  return 0;
}

// With length 0 this just makes the chip load the page, so that the ECC functions can transfer the
// data themselves.
int nand_read_page_op(nand_chip *chip, uint page, uint offset_in_page, void *buf, uint len) {
  if (!fits_page(chip, buf, offset_in_page, len)) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_READ0, int(offset_in_page), int(page));
  read_data(chip, buf, len);
  return 0;
}

int nand_read_oob_op(nand_chip *chip, uint page, uint offset_in_oob, void *buf, uint len) {
  if (!fits(buf, offset_in_oob, len, chip->mtd.oobsize)) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_READOOB, int(offset_in_oob), int(page));
  read_data(chip, buf, len);
  return 0;
}

int nand_change_read_column_op(nand_chip *chip, uint offset_in_page, void *buf, uint len, bool) {
  if (!fits_page(chip, buf, offset_in_page, len)) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_RNDOUT, int(offset_in_page), -1);
  read_data(chip, buf, len);
  return 0;
}

int nand_read_data_op(nand_chip *chip, void *buf, uint len, bool force_8bit) {
  if (!len || !buf) return -EINVAL;
  if (force_8bit) read_bytes(chip, buf, len);
  else read_data(chip, buf, len);
  return 0;
}

int nand_prog_page_begin_op(nand_chip *chip, uint page, uint offset_in_page, const void *buf, uint len) {
  if (!fits_page(chip, buf, offset_in_page, len)) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_SEQIN, int(offset_in_page), int(page));
  write_data(chip, buf, len);
  return 0;
}

// Has to follow nand_prog_page_begin_op() and any further data, since the chip starts programming
// on this command.
int nand_prog_page_end_op(nand_chip *chip) {
  chip->cmdfunc(&chip->mtd, NAND_CMD_PAGEPROG, -1, -1);
  return finished_result(chip);
}

int nand_prog_page_op(nand_chip *chip, uint page, uint offset_in_page, const void *buf, uint len) {
  if (!len || !buf) return -EINVAL;
  if (int error = nand_prog_page_begin_op(chip, page, offset_in_page, buf, len)) return error;
  return nand_prog_page_end_op(chip);
}

int nand_change_write_column_op(nand_chip *chip, uint offset_in_page, const void *buf, uint len, bool) {
  if (!fits_page(chip, buf, offset_in_page, len)) return -EINVAL;
  chip->cmdfunc(&chip->mtd, NAND_CMD_RNDIN, int(offset_in_page), -1);
  write_data(chip, buf, len);
  return 0;
}

int nand_write_data_op(nand_chip *chip, const void *buf, uint len, bool force_8bit) {
  if (!len || !buf) return -EINVAL;
  if (!force_8bit) write_data(chip, buf, len);
  else std::for_each_n(static_cast<const u8 *>(buf), len, [chip](u8 byte) { chip->write_byte(&chip->mtd, byte); });
  return 0;
}

int nand_erase_op(nand_chip *chip, uint eraseblock) {
  // Converts the block to its first page: with 128 KiB blocks and 2 KiB pages the shift is 17 - 11
  // = 6, so block 3 becomes page 192.
  chip->cmdfunc(&chip->mtd, NAND_CMD_ERASE1, -1, int(eraseblock << (chip->phys_erase_shift - chip->page_shift)));
  chip->cmdfunc(&chip->mtd, NAND_CMD_ERASE2, -1, -1);
  return finished_result(chip);
}

int single_erase(mtd_info *mtd, int page) {
  nand_chip *chip = mtd_to_nand(mtd);
  // Any page of the block will do: page 200 >> 6 is block 3.
  return nand_erase_op(chip, uint(page) >> (chip->phys_erase_shift - chip->page_shift));
}

int nand_reset_op(nand_chip *chip) {
  chip->cmdfunc(&chip->mtd, NAND_CMD_RESET, -1, -1);
  return 0;
}

int nand_onfi_set_features(nand_chip *chip, int addr, const u8 param[4]) {
  if (!has_features(chip)) return -ENOTSUPP;
  chip->cmdfunc(&chip->mtd, NAND_CMD_SET_FEATURES, addr, -1);
  if (int error = nand_write_data_op(chip, param, 4, true)) return error;
  return finished_result(chip);
}

int nand_onfi_get_features(nand_chip *chip, int addr, u8 param[4]) {
  if (!has_features(chip)) return -ENOTSUPP;
  chip->cmdfunc(&chip->mtd, NAND_CMD_GET_FEATURES, addr, -1);
  read_bytes(chip, param, 4);
  return 0;
}

void nand_release_device(mtd_info *mtd) { mtd_to_nand(mtd)->select_chip(mtd, -1); }

}  // namespace tarn
