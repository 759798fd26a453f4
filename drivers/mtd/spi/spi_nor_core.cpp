// Commands and registers of serial NOR flash chips, and their operations as MTD devices.
#include <algorithm>
#include <bit>
#include <span>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "spi_nor_private.h"

namespace tarn {
namespace {

// Turns MTD reads, writes and erases into single SPI operations, and gives other code the register
// commands these rest on. A change to the chip follows a fixed order: enable writing, send the
// command, poll until the chip is ready, then compare the contents if protection bits are set.
// Operations are built with their byte counts first, after which `spi_nor_setup_op` adds the line
// widths for the protocol in use. The `spi_nor` record holds the opcodes, protocols and hooks that
// steer all this, so it must be set up before data is moved.
constexpr ulong kReadyTimeoutMs = 40'000;
constexpr u32 kErasedInThatTime = 2 << 20;  // bytes that even the slowest chips erase in that time

// Gives the second opcode byte for DTR commands. For opcode 0x05, repeating gives 0x05 and
// inverting gives 0xfa; the other kinds give 0.
u8 command_extension(const spi_nor *nor, u8 opcode) {
  switch (nor->cmd_ext_type) {
    case SPI_NOR_EXT_REPEAT: return opcode;
    case SPI_NOR_EXT_INVERT: return u8(~opcode);
    default: return 0;
  }
}

// In 8D-8D-8D mode, registers are read like memory: with an address and dummy cycles, and two bytes at a time.
int read_status_register(spi_nor *nor, u8 opcode) {
  u8 value[2] = {};
  spi_mem_op op = spi_nor_command(opcode);
  bool octal = nor->reg_proto == SNOR_PROTO_8_8_8_DTR;
  op.data = {.dir = SPI_MEM_DATA_IN, .nbytes = octal ? 2u : 1u, .buf = {.in = value}};
  if (octal) {
    op.addr.nbytes = nor->rdsr_addr_nbytes;
    // Cycles can be stored as bytes here, because on eight lines one cycle at a single clock edge
    // carries one byte. `spi_nor_setup_op` doubles the number for DTR.
    op.dummy.nbytes = nor->rdsr_dummy;
  }
  spi_nor_setup_op(nor, &op, nor->reg_proto);
  int error = spi_mem_exec_op(nor->spi, &op);
  // The second byte of an octal read is only there to make the transfer even, and is ignored.
  return error ? error : value[0];
}

// Returns 1 if the chip is ready, 0 if it is busy, or a negative error.
int status_says_ready(spi_nor *nor) {
  int status = read_sr(nor);
  if (status < 0) return status;
  if ((nor->flags & SNOR_F_USE_CLSR) && (status & (SR_ERASE_ERROR | SR_PROGRAM_ERROR))) {
    // The error bits are cleared before returning, so that they aren't taken for a failure of the
    // next command.
    nor->write_reg(nor, SPINOR_OP_CLSR, nullptr, 0);
    return -EIO;
  }
  return !(status & SR_WIP);
}

int flag_status_says_ready(spi_nor *nor) {
  int status = read_status_register(nor, SPINOR_OP_RDFSR);
  if (status < 0) return status;
  if (status & (FSR_ERASE_ERROR | FSR_PROGRAM_ERROR)) {
    if (status & FSR_ERASE_ERROR) dev_err(nor->dev, "Erase operation failed.\n");
    else dev_err(nor->dev, "Program operation failed.\n");
    if (status & FSR_PROTECTION_ERROR) dev_err(nor->dev, "Attempted to modify a protected sector.\n");
    nor->write_reg(nor, SPINOR_OP_CLFSR, nullptr, 0);
    return -EIO;
  }
  return bool(status & FSR_READY);
}

// A `ready` hook replaces both registers. Otherwise, the flag status register is read only if the
// chip has one and the status register no longer reports busy, so both must agree before the
// result is 1.
int is_ready(spi_nor *nor) {
  if (nor->ready) return nor->ready(nor);
  int ready = status_says_ready(nor);
  if (ready <= 0 || !(nor->flags & SNOR_F_USE_FSR)) return ready;
  return flag_status_says_ready(nor);
}

}  // namespace

// --- Commands ---

spi_mem_op spi_nor_command(u8 opcode) {
  spi_mem_op op{};
  op.cmd.opcode = opcode;
  return op;
}

// Call this after the byte counts are set: address, dummy and data phases with a count of 0 get no
// width. Call it only once for an operation, because in DTR mode it doubles the dummy bytes and
// widens the opcode.
void spi_nor_setup_op(const spi_nor *nor, spi_mem_op *op, spi_nor_protocol proto) {
  op->cmd.buswidth = spi_nor_inst_width(proto);
  if (op->addr.nbytes) op->addr.buswidth = spi_nor_addr_width(proto);
  if (op->dummy.nbytes) op->dummy.buswidth = spi_nor_addr_width(proto);
  if (op->data.nbytes) op->data.buswidth = spi_nor_data_width(proto);
  if (!spi_nor_is_dtr(proto)) return;
  op->cmd.dtr = op->addr.dtr = op->dummy.dtr = op->data.dtr = true;
  // Both clock edges carry data, so the same number of cycles takes twice the bytes: 20 cycles on
  // eight lines are 20 bytes before this line and 40 after it.
  op->dummy.nbytes *= 2;
  u8 opcode = u8(op->cmd.opcode);
  op->cmd.nbytes = 2;
  // The original opcode goes into the high byte. With the inverted extension, 0x05 becomes 0x05fa.
  op->cmd.opcode = u16(opcode << 8 | command_extension(nor, opcode));
  op->data.dtr_swab16 = proto == SNOR_PROTO_8_8_8_DTR && (nor->flags & SNOR_F_DTR_SWAB16);
}

int spi_nor_read_reg(spi_nor *nor, u8 opcode, u8 *buf, int len) {
  spi_mem_op op = spi_nor_command(opcode);
  // With a length of 0, there is no data phase and `buf` isn't used.
  if (len) op.data = {.dir = SPI_MEM_DATA_IN, .nbytes = u32(len), .buf = {.in = buf}};
  spi_nor_setup_op(nor, &op, nor->reg_proto);
  return spi_mem_exec_op(nor->spi, &op);
}

int spi_nor_write_reg(spi_nor *nor, u8 opcode, const u8 *buf, int len) {
  spi_mem_op op = spi_nor_command(opcode);
  if (len) op.data = {.dir = SPI_MEM_DATA_OUT, .nbytes = u32(len), .buf = {.out = buf}};
  spi_nor_setup_op(nor, &op, nor->reg_proto);
  return spi_mem_exec_op(nor->spi, &op);
}

int read_sr(spi_nor *nor) {
  int status = read_status_register(nor, SPINOR_OP_RDSR);
  if (status < 0) dev_dbg(nor->dev, "error %d reading SR\n", status);
  return status;
}

// Returns the register's value, 0 to 255, or a negative error, so callers must test the sign
// before narrowing it to a byte.
int read_cr(spi_nor *nor) {
  u8 value;
  int error = nor->read_reg(nor, SPINOR_OP_RDCR, &value, 1);
  return error ? error : value;
}

// Only sends the command. The caller must call `write_enable` before and wait until the chip is
// ready after, unlike with `write_sr_cr`, which does both.
int write_sr(spi_nor *nor, u8 value) {
  nor->cmd_buf[0] = value;
  return nor->write_reg(nor, SPINOR_OP_WRSR, nor->cmd_buf, 1);
}

int write_sr_cr(spi_nor *nor, u8 status, u8 configuration) {
  if (int error = write_enable(nor)) return error;
  nor->cmd_buf[0] = status;
  nor->cmd_buf[1] = configuration;
  // Both registers travel in one command, the status first. Any error of the transfer is reported
  // as -EINVAL.
  if (nor->write_reg(nor, SPINOR_OP_WRSR, nor->cmd_buf, 2)) return -EINVAL;
  return spi_nor_wait_till_ready(nor);
}

// The chip drops this permission when a program or erase command completes, so it is needed again
// before each one.
int write_enable(spi_nor *nor) { return nor->write_reg(nor, SPINOR_OP_WREN, nullptr, 0); }
int write_disable(spi_nor *nor) { return nor->write_reg(nor, SPINOR_OP_WRDI, nullptr, 0); }

// The time limit is tested after the status, and one more check follows once it has passed. A chip
// that became ready while `schedule` ran for long is therefore not reported as timed out.
int spi_nor_wait_till_ready(spi_nor *nor, ulong timeout_ms) {
  ulong start = get_timer(0);
  for (bool last = false;; schedule()) {
    int ready = is_ready(nor);
    if (ready) return ready < 0 ? ready : 0;
    if (last) break;
    last = get_timer(start) > timeout_ms;  // if so, check once more
  }
  dev_err(nor->dev, "flash operation timed out\n");
  return -ETIMEDOUT;
}
int spi_nor_wait_till_ready(spi_nor *nor) { return spi_nor_wait_till_ready(nor, kReadyTimeoutMs); }

// --- Data ---

long spi_nor_read_data(spi_nor *nor, loff_t from, size_t len, u8 *buf) {
  spi_mem_op op = spi_nor_command(nor->read_opcode);
  op.addr.nbytes = nor->addr_width;
  // Converts clock cycles to bytes on the address lines: 8 cycles on one line make 1 byte, 6
  // cycles on four lines make 3.
  op.dummy.nbytes = u8(nor->read_dummy * spi_nor_addr_width(nor->read_proto) / 8);
  // The count of 1 is a placeholder that makes `spi_nor_setup_op` set the data width. The loop
  // puts in the real count.
  op.data = {.dir = SPI_MEM_DATA_IN, .nbytes = 1};
  spi_nor_setup_op(nor, &op, nor->read_proto);
  for (size_t done = 0; done < len; done += op.data.nbytes) {
    op.addr.val = u64(from) + done;
    op.data.nbytes = u32(std::min<size_t>(len - done, ~0u));
    op.data.buf.in = buf + done;
    // The controller may shorten the transfer, so the loop advances by `op.data.nbytes` and not by
    // the count it asked for.
    if (int error = spi_mem_adjust_op_size(nor->spi, &op)) return error;
    if (int error = spi_mem_exec_op(nor->spi, &op)) return error;
    schedule();
  }
  return long(len);
}

// Sends one program command and returns how many bytes it took, which may be fewer than `len`. The
// caller must enable writing before, wait after, and keep the data within one page.
long spi_nor_write_data(spi_nor *nor, loff_t to, size_t len, const u8 *buf) {
  spi_mem_op op = spi_nor_command(nor->program_opcode);
  // In an auto-increment sequence, the chip counts the address up by itself, so only the first
  // command carries it.
  if (nor->program_opcode != SPINOR_OP_AAI_WP || !nor->sst_write_second) op.addr.nbytes = nor->addr_width;
  op.addr.val = u64(to);
  op.data = {.dir = SPI_MEM_DATA_OUT, .nbytes = u32(len), .buf = {.out = buf}};
  spi_nor_setup_op(nor, &op, nor->write_proto);
  if (int error = spi_mem_adjust_op_size(nor->spi, &op)) return error;
  if (int error = spi_mem_exec_op(nor->spi, &op)) return error;
  return long(op.data.nbytes);
}

// --- The flash memory ---

namespace {

spi_nor *nor_of(const mtd_info *mtd) { return static_cast<spi_nor *>(mtd->priv); }

// Chips don't reject addresses beyond their end, but map them to others.
bool lies_inside(const mtd_info *mtd, loff_t offset, u64 length) {
  // Subtracting from the size, after checking that the offset isn't larger, avoids the overflow
  // that `offset + length` could have. An empty range exactly at the end is accepted.
  return offset >= 0 && u64(offset) <= mtd->size && length <= mtd->size - u64(offset);
}

// Chips silently ignore commands that write to protected areas or erase them.
bool is_protected(spi_nor *nor, loff_t offset, u64 length) {
  // An error while asking (negative) counts as protected, just like the answer 0. Chips without
  // the lock flag are not asked.
  return (nor->info->flags & NORF_HAS_LOCK) && nor->flash_is_unlocked(nor, offset, length) <= 0;
}

// Whether any protection bit is set. Their exact meaning differs between manufacturers, so if one is set, the contents
// must be checked after each write or erase.
bool may_be_protected(spi_nor *nor) {
  constexpr u8 kAnyMaker = SR_BP | SR_TB, kMicron = 1 << 6;
  const u8 maker = jedec_maker_of(nor->info);
  const u8 bits = kAnyMaker | (maker == MAKER_MICRON || maker == MAKER_MICRON_OCTAL ? kMicron : 0);
  int status = read_sr(nor);
  // If the status can't be read, the answer is yes, which costs extra reads but doesn't skip the
  // comparison.
  return status < 0 || (status & bits);
}

// Returns true if all bits that are 0 in `data` are also 0 in the chip. The others may have been 0 before the write,
// which can't set them. If `data` is null, returns true if this part of the chip is erased.
bool holds(spi_nor *nor, u64 offset, size_t length, const u8 *data) {
  // A failed or short read also gives false, so callers can't tell it from wrong contents. Example
  // for a byte: stored 0x0f passes for data 0x3f, because no bit is set that should be 0, but
  // stored 0x40 fails for data 0x0f.
  for (size_t done = 0, piece; done < length; done += piece) {
    alignas(64) u8 stored[512];
    piece = std::min(length - done, sizeof stored);
    if (nor->read(nor, loff_t(offset + done), piece, stored) != long(piece)) return false;
    for (size_t i = 0; i < piece; i++)
      if (data ? stored[i] & ~data[done + i] : stored[i] != 0xff) return false;
  }
  return true;
}

// If a chip is busy or missing, the line stays high, which looks like erased memory. Checks the status if the data
// looks like that.
int check_that_it_spoke(spi_nor *nor, std::span<const u8> data) {
  // `data` must not be empty. Only its first and last bytes are looked at, so most reads need no
  // extra command.
  if (data.front() != 0xff || data.back() != 0xff) return 0;
  int status = read_sr(nor);
  // A line that stays high makes the status read as 0xff, in which the busy bit is set, so a
  // missing chip ends here with -EIO as well.
  return status < 0 ? status : status & SR_WIP ? -EIO : 0;
}

// A program command that runs past the end of a page wraps to its start, so writes are cut here.
// With pages of 256 bytes, offset 0x1f0 leaves 16 bytes. Sizes that are no power of two need the
// division: with 528, offset 1000 leaves 56.
u32 room_in_page(u32 page_size, u64 offset) {
  u64 used = std::has_single_bit(page_size) ? offset & (page_size - 1) : offset % page_size;
  return page_size - u32(used);
}

// Only starts the erase. Enabling writing before it and waiting after it are up to the caller.
int start_erase(spi_nor *nor, u8 opcode, u64 address) {
  spi_mem_op op = spi_nor_command(opcode);
  op.addr = {.nbytes = nor->addr_width, .val = address};
  spi_nor_setup_op(nor, &op, nor->reg_proto);
  return spi_mem_exec_op(nor->spi, &op);
}
int erase_sector(spi_nor *nor, u32 address) {
  return nor->erase ? nor->erase(nor, address) : start_erase(nor, nor->erase_opcode, address);
}

// Erases the sector at `address`, or the whole chip at once if all of it is left to erase. Sets `*step` to the number
// of bytes erased. With `check`, returns -EROFS if they are not erased afterwards.
int erase_step(spi_nor *nor, u32 address, u32 left, bool check, u32 *step) {
  const mtd_info &mtd = nor->mtd;
  // `left` equals the chip's size only in the first step of an erase that starts at 0, since the
  // range was checked to lie inside the chip.
  bool whole_chip = left == mtd.size && !(nor->flags & SNOR_F_NO_OP_CHIP_ERASE);
  *step = whole_chip ? left : mtd.erasesize;
  if (int error = write_enable(nor)) return error;
  int error = whole_chip ? nor->write_reg(nor, SPINOR_OP_CHIP_ERASE, nullptr, 0) : erase_sector(nor, address);
  if (error) return error;
  // The time limit grows with the size: 16 MiB are 8 parts of 2 MiB, so 320 seconds. Chips below 2
  // MiB still get one full part.
  ulong parts = whole_chip ? std::max(left / kErasedInThatTime, 1u) : 1;
  error = spi_nor_wait_till_ready(nor, parts * kReadyTimeoutMs);
  return !error && check && !holds(nor, address, *step, nullptr) ? -EROFS : error;
}

int erase_failed(erase_info *instr, int error, u64 address) {
  instr->fail_addr = address;
  instr->state = MTD_ERASE_FAILED;
  return error;
}

}  // namespace

// Adds to `*retlen` and doesn't reset it, so the caller must start it at 0. After an error, it
// counts only the pieces that were read and accepted before.
int spi_nor_read(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf) {
  if (!lies_inside(mtd, from, len)) return -EINVAL;
  spi_nor *nor = nor_of(mtd);
  while (len) {
    long done = nor->read(nor, from, len, buf);
    // A read of 0 bytes is made an error, because the loop would otherwise never end.
    if (done <= 0) return done ? int(done) : -EIO;
    if (int error = check_that_it_spoke(nor, {buf, size_t(done)})) return error;
    *retlen += done;
    buf += done;
    from += done;
    len -= done;
  }
  return 0;
}

int spi_nor_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf) {
  if (!lies_inside(mtd, to, len)) return -EINVAL;
  spi_nor *nor = nor_of(mtd);
  // The whole range is tested before the first byte is programmed, so an overlap with a protected
  // area leaves the chip unchanged.
  if (is_protected(nor, to, len)) return -EROFS;
  const bool check = may_be_protected(nor);
  while (len) {
    schedule();
    // Only the first piece can start inside a page. If the chip takes less than a piece, the next
    // round continues from there with a new write enable.
    size_t piece = std::min<size_t>(len, room_in_page(nor->page_size, u64(to)));
    if (int error = write_enable(nor)) return error;
    long done = nor->write(nor, to, piece, buf);
    if (done < 0) return int(done);
    if (int error = spi_nor_wait_till_ready(nor)) return error;
    // The comparison must follow the wait, since a busy chip doesn't return its contents. A piece
    // that fails it isn't counted in `*retlen`.
    if (check && !holds(nor, u64(to), size_t(done), buf)) return -EROFS;
    *retlen += done;
    buf += done;
    to += done;
    len -= done;
  }
  return 0;
}

// Reports the outcome twice: as the return value, and in `instr` as the state and, on failure, the
// address. The address stays unknown unless a particular step failed.
int spi_nor_erase(mtd_info *mtd, erase_info *instr) {
  spi_nor *nor = nor_of(mtd);
  if (mtd_mod_by_eb(instr->len, mtd) || mtd_mod_by_eb(instr->addr, mtd) ||
      !lies_inside(mtd, loff_t(instr->addr), instr->len))
    return erase_failed(instr, -EINVAL, MTD_FAIL_ADDR_UNKNOWN);
  if (is_protected(nor, loff_t(instr->addr), instr->len)) return erase_failed(instr, -EROFS, MTD_FAIL_ADDR_UNKNOWN);

  constexpr u8 kErasing = 2;
  instr->state = kErasing;
  const bool check = may_be_protected(nor);
  u32 address = u32(instr->addr), left = u32(instr->len), step = 0;
  int error = 0;
  u64 fail_address = MTD_FAIL_ADDR_UNKNOWN;
  for (; left && !error; address += step, left -= step) {
    schedule();
    // The user can interrupt only between steps, so no erase is abandoned halfway. Sectors already
    // erased stay erased.
    if (ctrlc()) {
      error = -EINTR;
    } else if ((error = erase_step(nor, address, left, check, &step))) {
      // The address is saved here because the loop's increment still runs after a failure and
      // moves `address` on.
      fail_address = address;
    }
  }
  // Runs after failures and interruptions too, as writing may still be enabled then. Its own error
  // counts only if there was none before.
  int disable_error = write_disable(nor);
  if (!error) error = disable_error;
  if (error) return erase_failed(instr, error, fail_address);
  instr->state = MTD_ERASE_DONE;
  return 0;
}

// Erases a large sector, then goes over the first and last ones of the chip again in pieces of 4
// KiB, erasing those that aren't blank yet. Writing must already be enabled, and the caller must
// wait afterwards: for the sectors in between, this returns while the erase is still running.
// `erase_step` does both around the `erase` hook.
int spi_nor_erase_with_small_sectors(spi_nor *nor, loff_t offset) {
  constexpr u32 kSmall = 4096;
  constexpr u8 kEraseSmall = 0x20, kEraseSmall4Bytes = 0x21;
  const u32 large = nor->mtd.erasesize;
  if (int error = start_erase(nor, nor->erase_opcode, u64(offset))) return error;
  if (offset && u64(offset) + large != nor->mtd.size) return 0;
  if (int error = spi_nor_wait_till_ready(nor)) return error;
  // The small opcode must take as many address bytes as the large one, because `start_erase` sends
  // `addr_width` bytes for either.
  u8 opcode = nor->erase_opcode == SPINOR_OP_SE ? kEraseSmall : kEraseSmall4Bytes;
  for (u64 at = u64(offset); at < u64(offset) + large; at += kSmall) {
    // Blank pieces are skipped. Of the 16 pieces in a 64 KiB sector, only those that the large
    // command left alone are erased.
    if (holds(nor, at, kSmall, nullptr)) continue;
    if (int error = write_enable(nor)) return error;
    if (int error = start_erase(nor, opcode, at)) return error;
    if (int error = spi_nor_wait_till_ready(nor)) return error;
    if (!holds(nor, at, kSmall, nullptr)) return -EIO;
  }
  return 0;
}

}  // namespace tarn
