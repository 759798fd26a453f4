// Reads and writes pages in which the ECC bytes of each step, with padding before and after them, directly follow its
// data. `oob_poi` contains these pieces without the data between them, then the rest of the spare area, which is at the
// end of the page.
#include <algorithm>
#include <cstring>

#include "drivers/mtd/nand/raw/ecc/nand_page.h"

namespace tarn {
namespace {

// Transfers pages as alternating pieces of data and spare bytes, in the order in which they lie on
// the flash. A pointer walks through `oob_poi` by one chunk for each step, and what remains after
// the last step is transferred as the tail. The page functions stream everything in sequence, so a
// skipped or reordered transfer would shift all that follows. The functions for the spare area
// alone have to jump over the data instead, and how they do so depends on the page size.
int chunk_of(const nand_ecc_ctrl &ecc) { return ecc.prepad + ecc.bytes + ecc.postpad; }

int rest_of_spare(const nand_chip *chip, const u8 *place) { return int(chip->oob_poi + chip->mtd.oobsize - place); }

// Padding and the tail may be empty, and then the driver isn't called at all.
void read_data(nand_chip *chip, u8 *buf, int length) {
  if (length > 0) chip->read_buf(&chip->mtd, buf, length);
}

void write_data(nand_chip *chip, const u8 *buf, int length) {
  if (length > 0) chip->write_buf(&chip->mtd, buf, length);
}

// The data of step 0 comes first, so with 512-byte steps and chunks of 16 the columns are 512,
// 1040, 1568 and so on.
int column_of_chunk(const nand_ecc_ctrl &ecc, int step) { return ecc.size + step * (ecc.size + chunk_of(ecc)); }

}  // namespace

int nand_read_page_raw_syndrome(nand_chip *chip, u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  u8 *spare = chip->oob_poi;
  for (int step = 0; step < ecc.steps; step++, spare += chunk_of(ecc)) {
    read_data(chip, buf + step * ecc.size, ecc.size);
    read_data(chip, spare, chunk_of(ecc));
  }
  read_data(chip, spare, rest_of_spare(chip, spare));
  return 0;
}

int nand_write_page_raw_syndrome(nand_chip *chip, const u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  const u8 *spare = chip->oob_poi;
  for (int step = 0; step < ecc.steps; step++, spare += chunk_of(ecc)) {
    write_data(chip, buf + step * ecc.size, ecc.size);
    write_data(chip, spare, chunk_of(ecc));
  }
  write_data(chip, spare, rest_of_spare(chip, spare));
  return 0;
}

int nand_read_page_syndrome(nand_chip *chip, u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  u8 *spare = chip->oob_poi;
  int most = 0;
  for (int step = 0; step < ecc.steps; step++, spare += chunk_of(ecc)) {
    u8 *data = buf + step * ecc.size, *code = spare + ecc.prepad;
    ecc.hwctl(&chip->mtd, NAND_ECC_READ);
    read_data(chip, data, ecc.size);
    read_data(chip, spare, ecc.prepad);
    // The engine changes mode between data and code, because it now takes in the stored ECC bytes
    // themselves. The padding before them is read while it is still in the data mode.
    ecc.hwctl(&chip->mtd, NAND_ECC_READSYN);
    read_data(chip, code, ecc.bytes);
    int result = ecc.correct(&chip->mtd, data, code, nullptr);
    read_data(chip, code + ecc.bytes, ecc.postpad);
    // Counting waits for the padding after the code, since the check for erased flash examines the
    // whole chunk, padding included.
    count_step(chip, result, {data, spare, chunk_of(ecc)}, &most);
  }
  read_data(chip, spare, rest_of_spare(chip, spare));
  return most;
}

int nand_write_page_syndrome(nand_chip *chip, const u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  u8 *spare = chip->oob_poi;
  for (int step = 0; step < ecc.steps; step++, spare += chunk_of(ecc)) {
    const u8 *data = buf + step * ecc.size;
    u8 *code = spare + ecc.prepad;
    ecc.hwctl(&chip->mtd, NAND_ECC_WRITE);
    write_data(chip, data, ecc.size);
    write_data(chip, spare, ecc.prepad);
    // The code is stored directly in `oob_poi`, from where it is sent together with the padding
    // that follows it.
    int error = ecc.calculate(&chip->mtd, data, code);
    if (error < 0) return error;
    write_data(chip, code, ecc.bytes + ecc.postpad);
  }
  write_data(chip, spare, rest_of_spare(chip, spare));
  return 0;
}

int nand_read_oob_syndrome(nand_chip *chip, int page) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  u8 *spare = chip->oob_poi;
  for (int step = 0; step < ecc.steps; step++, spare += chunk_of(ecc)) {
    uint column = uint(column_of_chunk(ecc, step));
    // Large pages only move the column within the page already loaded. Pages of up to 512 bytes
    // issue a new page read at the wanted column for each step.
    int error = step && chip->mtd.writesize > 512 ? nand_change_read_column_op(chip, column, nullptr, 0, false)
                                                  : nand_read_page_op(chip, page, column, nullptr, 0);
    if (error) return error;
    // The limit keeps the transfer within `oob_poi` if the chunks together exceed the spare area.
    read_data(chip, spare, std::min(rest_of_spare(chip, spare), chunk_of(ecc)));
  }
  read_data(chip, spare, rest_of_spare(chip, spare));
  return 0;
}

int nand_write_oob_syndrome(nand_chip *chip, int page) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  const u8 *spare = chip->oob_poi;
  bool only_ecc = !ecc.prepad && !ecc.postpad;  // there is nothing but ECC between the data: skip it
  int steps = only_ecc ? 0 : ecc.steps;
  if (only_ecc) spare += ecc.total;
  // With 4 steps of 512 + 10 bytes, writing starts at column 2088 and at byte 40 of `oob_poi`.
  // With padding, it starts at the first chunk.
  uint column = uint(only_ecc ? ecc.steps * (ecc.size + ecc.bytes) : ecc.size);
  if (int error = nand_prog_page_begin_op(chip, page, column, nullptr, 0)) return error;
  for (int step = 0; step < steps; step++, spare += chunk_of(ecc)) {
    if (step && chip->mtd.writesize > 512) {
      column = uint(column_of_chunk(ecc, step));
      if (int error = nand_change_write_column_op(chip, column, nullptr, 0, false)) return error;
    } else if (step) {
      // Small pages get no column change here, so the data between two chunks is passed over by
      // sending 0xff, which leaves its cells as they are.
      constexpr u8 kNothing[4] = {0xff, 0xff, 0xff, 0xff};
      for (int left = ecc.size; left > 0; left -= 4) write_data(chip, kNothing, std::min(left, 4));
    }
    write_data(chip, spare, std::min(rest_of_spare(chip, spare), chunk_of(ecc)));
  }
  write_data(chip, spare, rest_of_spare(chip, spare));
  // Up to here the bytes have only been loaded into the chip; this call starts the programming and
  // returns its result.
  return nand_prog_page_end_op(chip);
}

}  // namespace tarn
