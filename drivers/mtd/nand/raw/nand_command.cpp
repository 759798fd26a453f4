// Sends commands to a NAND chip: command and address cycles, then the wait that the command needs.
#include "common/panic/bug.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/nand/raw/nand_defaults.h"

namespace tarn {
namespace {

constexpr ulong kResetTimeout = 250'000, kProgramTimeout = 400'000;  // microseconds

class Cycles {
 public:
  explicit Cycles(mtd_info *mtd) : mtd_{mtd}, chip_{mtd_to_nand(mtd)} {}

  void command(uint command, uint change = NAND_CTRL_CHANGE) {
    chip_->cmd_ctrl(mtd_, int(command), NAND_NCE | NAND_CLE | change);
  }
  void address(int byte) {
    chip_->cmd_ctrl(mtd_, byte & 0xff, NAND_NCE | NAND_ALE | change_);
    change_ = 0;
  }
  void row(int page) {
    address(page);
    address(page >> 8);
    if (chip_->options & NAND_OPT_ROW_ADDR_3) address(page >> 16);
  }
  void end() { chip_->cmd_ctrl(mtd_, NAND_CMD_NONE, NAND_NCE | NAND_CTRL_CHANGE); }

 private:
  mtd_info *mtd_;
  nand_chip *chip_;
  uint change_ = NAND_CTRL_CHANGE;  // only for the first address cycle
};

int bus_column(const nand_chip *chip, uint command, int column) {
  return chip->options & NAND_OPT_BUS16 && !nand_opcode_8bits(command) ? column >> 1 : column;
}

void wait_after_command(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (!chip->dev_ready) return udelay(chip->chip_delay);
  udelay(1);  // the ready line needs a moment to show that the chip is busy
  nand_wait_ready(mtd);
}

void wait_after_reset(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (chip->dev_ready) return wait_after_command(mtd);
  udelay(chip->chip_delay);
  Cycles cycles{mtd};
  cycles.command(NAND_CMD_STATUS);
  cycles.end();
  // A timeout is ignored: if the chip stays busy, the next command fails.
  (void)wait_until(
      [&] {
        u8 status;
        if (nand_read_data_op(chip, &status, 1, true) || status & NAND_STATUS_READY) return true;
        schedule();
        return false;
      },
      kResetTimeout);
}

bool returns_at_once(uint command) {
  switch (command) {
    case NAND_CMD_CACHEDPROG:
    case NAND_CMD_PAGEPROG:
    case NAND_CMD_ERASE1:
    case NAND_CMD_ERASE2:
    case NAND_CMD_SEQIN:
    case NAND_CMD_RNDIN:
    case NAND_CMD_STATUS:
    case NAND_CMD_READID:
    case NAND_CMD_SET_FEATURES: return true;
    default: return false;
  }
}

// Chips with small pages need to know first to which part of the page the column is relative.
void send_pointer(mtd_info *mtd, Cycles &cycles, int *column) {
  uint pointer = NAND_CMD_READ0;
  if (*column >= int(mtd->writesize)) {
    *column -= int(mtd->writesize);
    pointer = NAND_CMD_READOOB;
  } else if (*column >= 256) {
    *column -= 256;
    pointer = NAND_CMD_READ1;
  }
  cycles.command(pointer);
}

}  // namespace

void nand_command(mtd_info *mtd, uint command, int column, int page_addr) {
  nand_chip *chip = mtd_to_nand(mtd);
  Cycles cycles{mtd};
  if (command == NAND_CMD_SEQIN) {
    send_pointer(mtd, cycles, &column);
    cycles.command(command, 0);
  } else {
    cycles.command(command);
  }
  if (column != -1) cycles.address(bus_column(chip, command, column));
  if (page_addr != -1) cycles.row(page_addr);
  cycles.end();

  if (returns_at_once(command)) return;
  if (command == NAND_CMD_RESET) wait_after_reset(mtd);
  else wait_after_command(mtd);
}

void nand_command_lp(mtd_info *mtd, uint command, int column, int page_addr) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (command == NAND_CMD_READOOB) {
    command = NAND_CMD_READ0;
    column += int(mtd->writesize);
  }
  Cycles cycles{mtd};
  cycles.command(command);
  if (column != -1) {
    column = bus_column(chip, command, column);
    cycles.address(column);
    // READ ID and its like have a single address byte.
    if (!nand_opcode_8bits(command)) cycles.address(column >> 8);
  }
  if (page_addr != -1) cycles.row(page_addr);
  cycles.end();

  if (returns_at_once(command)) return;
  if (command == NAND_CMD_RESET) return wait_after_reset(mtd);
  if (command == NAND_CMD_RNDOUT || command == NAND_CMD_READ0) {
    cycles.command(command == NAND_CMD_RNDOUT ? NAND_CMD_RNDOUTSTART : NAND_CMD_READSTART);
    cycles.end();
    if (command == NAND_CMD_RNDOUT) return;
  }
  wait_after_command(mtd);
}

void nand_wait_ready(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  (void)wait_until([&] { return chip->dev_ready(mtd); }, kProgramTimeout);  // a timeout shows in the status
}

int nand_wait(nand_chip *chip) {
  udelay(1);
  u8 status = 0;
  if (int error = nand_status_op(chip, nullptr)) return error;
  int error = 0;
  // A timeout shows in the status.
  (void)wait_until(
      [&] {
        if (chip->dev_ready) return chip->dev_ready(&chip->mtd) != 0;
        error = nand_read_data_op(chip, &status, 1, true);
        return error || status & NAND_STATUS_READY;
      },
      kProgramTimeout);
  if (!error) error = nand_read_data_op(chip, &status, 1, true);
  if (error) return error;
  warn_on(!(status & NAND_STATUS_READY));
  return status;
}

}  // namespace tarn
