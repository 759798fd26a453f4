// Reads and writes pages whose ECC bytes are after the data, for each way in which a controller calculates them.
#include "drivers/mtd/nand/raw/ecc/nand_page.h"

#include <algorithm>
#include <cstring>

#include "lib/error_codes.h"

namespace tarn {
namespace {

// Moves pages between the chip and the caller's buffer, and checks or creates the ECC bytes of
// each step on the way. On most corrected reads, calculated codes collect in `ecccalc` while
// stored ones are gathered from `oob_poi` into `ecccode`, and then the steps are corrected one by
// one. Writes go the other way: codes are calculated into `ecccalc`, scattered into `oob_poi` by
// the layout, and sent after the data. These buffers belong to the chip, so each operation
// overwrites what the previous one left there.
void gather_stored_ecc(nand_chip *chip, int first, int count) {
  const u32 *places = chip->ecc.layout->eccpos;
  for (int i = first; i < first + count; i++) chip->buffers->ecccode[i] = chip->oob_poi[places[i]];
}

void place_ecc(nand_chip *chip) {
  const u32 *places = chip->ecc.layout->eccpos;
  for (int i = 0; i < chip->ecc.total; i++) chip->oob_poi[places[i]] = chip->buffers->ecccalc[i];
}

u8 *calculated(nand_chip *chip, int step) { return chip->buffers->ecccalc + step * chip->ecc.bytes; }
u8 *stored(nand_chip *chip, int step) { return chip->buffers->ecccode + step * chip->ecc.bytes; }

// The ECC steps of a page that was read. Steps whose ECC couldn't be calculated count as uncorrectable, since their
// data hasn't been checked.
class Steps {
 public:
  Steps(nand_chip *chip, u8 *page) : chip_{chip}, page_{page} {}

  // Calculation is separate from correction because the stored codes usually arrive after all the
  // data. A failure is remembered in `unknown_` and doesn't stop the remaining steps.
  void calculate(int step) {
    const u8 *data = page_ + step * chip_->ecc.size;
    if (chip_->ecc.calculate(&chip_->mtd, data, calculated(chip_, step)) < 0) unknown_ |= 1ull << step;
  }
  int correct(int first, int end) {
    int most = 0;
    for (int step = first; step < end; step++) {
      // The code in `ecccalc` is not valid for such a step, so correct() must not see it: it might
      // alter good data.
      if (unknown_ >> step & 1) {
        chip_->mtd.ecc_stats.failed++;
        continue;
      }
      u8 *data = page_ + step * chip_->ecc.size, *code = stored(chip_, step);
      int result = chip_->ecc.correct(&chip_->mtd, data, code, calculated(chip_, step));
      count_ecc_result(chip_, result, {data, code, chip_->ecc.bytes}, &most);
    }
    return most;
  }

 private:
  nand_chip *chip_;
  u8 *page_;
  // One bit for each step number, which limits a page to 64 steps.
  u64 unknown_ = 0;
};

void read_data(nand_chip *chip, u8 *buf, int length) { chip->read_buf(&chip->mtd, buf, length); }
void write_data(nand_chip *chip, const u8 *buf, int length) { chip->write_buf(&chip->mtd, buf, length); }

}  // namespace

// An uncorrectable step raises `failed` but is not returned as an error, so a page read can report
// success with bad data in it. Callers have to compare `ecc_stats.failed` before and after the
// read.
void count_ecc_result(nand_chip *chip, int result, const EccStep &step, int *most) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  // Erased flash has no valid code for an engine that doesn't map all ones to all ones, so a
  // flipped bit there can look uncorrectable. Up to `strength` zero bits are accepted and then
  // counted as corrected.
  if (result == -EBADMSG && ecc.options & NAND_ECC_OPT_ERASED_CHECK)
    result = nand_check_erased_ecc_chunk(step.data, ecc.size, step.spare, step.spare_length, nullptr, 0, ecc.strength);
  if (result < 0) {
    chip->mtd.ecc_stats.failed++;
    return;
  }
  chip->mtd.ecc_stats.corrected += result;
  *most = std::max(*most, result);
}

int nand_read_page_raw(nand_chip *chip, u8 *buf, int oob_required, int) {
  read_data(chip, buf, int(chip->mtd.writesize));
  if (oob_required) read_data(chip, chip->oob_poi, int(chip->mtd.oobsize));
  return 0;
}

int nand_write_page_raw(nand_chip *chip, const u8 *buf, int oob_required, int) {
  write_data(chip, buf, int(chip->mtd.writesize));
  if (oob_required) write_data(chip, chip->oob_poi, int(chip->mtd.oobsize));
  return 0;
}

int nand_read_page_swecc(nand_chip *chip, u8 *buf, int, int page) {
  // The spare area is requested whatever the caller asked for, since the stored ECC bytes are
  // taken from `oob_poi`.
  if (int error = chip->ecc.read_page_raw(chip, buf, 1, page)) return error;
  Steps steps{chip, buf};
  for (int step = 0; step < chip->ecc.steps; step++) steps.calculate(step);
  gather_stored_ecc(chip, 0, chip->ecc.total);
  return steps.correct(0, chip->ecc.steps);
}

int nand_write_page_swecc(nand_chip *chip, const u8 *buf, int, int page) {
  for (int step = 0; step < chip->ecc.steps; step++)
    chip->ecc.calculate(&chip->mtd, buf + step * chip->ecc.size, calculated(chip, step));
  // This changes just the ECC positions of `oob_poi`; its other bytes are written as the caller
  // left them.
  place_ecc(chip);
  return chip->ecc.write_page_raw(chip, buf, 1, page);
}

int nand_read_page_hwecc(nand_chip *chip, u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  Steps steps{chip, buf};
  for (int step = 0; step < ecc.steps; step++) {
    // The engine has to be started before the data passes through it, and its result fetched
    // before the next step begins.
    ecc.hwctl(&chip->mtd, NAND_ECC_READ);
    read_data(chip, buf + step * ecc.size, ecc.size);
    steps.calculate(step);
  }
  read_data(chip, chip->oob_poi, int(chip->mtd.oobsize));
  gather_stored_ecc(chip, 0, ecc.total);
  return steps.correct(0, ecc.steps);
}

int nand_write_page_hwecc(nand_chip *chip, const u8 *buf, int, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  for (int step = 0; step < ecc.steps; step++) {
    const u8 *data = buf + step * ecc.size;
    ecc.hwctl(&chip->mtd, NAND_ECC_WRITE);
    write_data(chip, data, ecc.size);
    int error = ecc.calculate(&chip->mtd, data, calculated(chip, step));
    // Leaving here means the spare area has not been sent, so the page is incomplete in the chip's
    // register.
    if (error < 0) return error;
  }
  place_ecc(chip);
  write_data(chip, chip->oob_poi, int(chip->mtd.oobsize));
  return 0;
}

int nand_read_page_hwecc_oob_first(nand_chip *chip, u8 *buf, int, int page) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  // With the spare area read first, the stored code of a step is at hand as soon as its data
  // arrives, and each step can be corrected at once. The second command returns to column 0 for
  // the data.
  if (int error = nand_read_oob_op(chip, page, 0, chip->oob_poi, chip->mtd.oobsize)) return error;
  if (int error = nand_read_page_op(chip, page, 0, nullptr, 0)) return error;
  gather_stored_ecc(chip, 0, ecc.total);
  int most = 0;
  for (int step = 0; step < ecc.steps; step++) {
    u8 *data = buf + step * ecc.size, *code = stored(chip, step);
    ecc.hwctl(&chip->mtd, NAND_ECC_READ);
    read_data(chip, data, ecc.size);
    int result = ecc.calculate(&chip->mtd, data, calculated(chip, step));
    // No calculated code is passed, so correct() must manage with the stored one and the state of
    // the engine.
    if (result >= 0) result = ecc.correct(&chip->mtd, data, code, nullptr);
    count_ecc_result(chip, result, {data, code, ecc.bytes}, &most);
  }
  return most;
}

int nand_read_subpage(nand_chip *chip, u32 data_offs, u32 readlen, u8 *buf, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  // The range is widened to whole steps. With steps of 512 bytes, offset 600 and length 1000 give
  // first = 1 and end = 1599 / 512 + 1 = 4, so steps 1 to 3 are read, to their usual places in
  // `buf`.
  int first = int(data_offs) / ecc.size, end = int(data_offs + readlen - 1) / ecc.size + 1;
  if (first) chip->cmdfunc(&chip->mtd, NAND_CMD_RNDOUT, first * ecc.size, -1);
  read_data(chip, buf + first * ecc.size, (end - first) * ecc.size);
  Steps steps{chip, buf};
  for (int step = first; step < end; step++) steps.calculate(step);

  int first_byte = first * ecc.bytes, bytes = (end - first) * ecc.bytes;
  const u32 *places = ecc.layout->eccpos + first_byte;
  // If the ECC positions of these steps follow each other without a gap, reading that stretch is
  // enough; otherwise the whole spare area is read.
  bool contiguous =
      std::adjacent_find(places, places + bytes, [](u32 a, u32 b) { return b != a + 1; }) == places + bytes;
  u32 from = 0, to = chip->mtd.oobsize;
  if (contiguous) {
    from = places[0];
    to = from + bytes;
    // A 16-bit bus transfers pairs of bytes, so both ends move outwards to even offsets: 9 bytes
    // from 41 become the range from 40 to 50.
    if (chip->options & NAND_OPT_BUS16) {
      from = align_down(from, 2);
      to = align_up(to, 2);
    }
  }
  // Offsets in `oob_poi` match those in the spare area, so gather_stored_ecc() works after a
  // partial read too.
  chip->cmdfunc(&chip->mtd, NAND_CMD_RNDOUT, int(chip->mtd.writesize + from), -1);
  read_data(chip, chip->oob_poi + from, int(to - from));
  gather_stored_ecc(chip, first_byte, bytes);
  return steps.correct(first, end);
}

int nand_write_subpage_hwecc(nand_chip *chip, u32 offset, u32 data_len, const u8 *buf, int oob_required, int) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  int spare_share = int(chip->mtd.oobsize) / ecc.steps;
  int first = int(offset) / ecc.size, end = int(offset + data_len - 1) / ecc.size + 1;
  for (int step = 0; step < ecc.steps; step++) {
    const u8 *data = buf + step * ecc.size;
    bool wanted = step >= first && step < end;
    ecc.hwctl(&chip->mtd, NAND_ECC_WRITE);
    write_data(chip, data, ecc.size);
    // Outside the range, `buf` is 0xff, which leaves the flash unchanged. calculate() is called there, too, because it
    // ends what hwctl() has started.
    int error = ecc.calculate(&chip->mtd, data, calculated(chip, step));
    if (error < 0) return error;
    // Codes of 0xff leave the ECC cells of the untouched steps unprogrammed, so these steps can
    // still be written later.
    if (!wanted) memset(calculated(chip, step), 0xff, ecc.bytes);
    // This must precede place_ecc(), or it would wipe codes that lie in the same share of
    // `oob_poi`.
    if (!wanted || !oob_required) memset(chip->oob_poi + step * spare_share, 0xff, spare_share);
  }
  place_ecc(chip);
  write_data(chip, chip->oob_poi, int(chip->mtd.oobsize));
  return 0;
}

int nand_read_oob_std(nand_chip *chip, int page) {
  return nand_read_oob_op(chip, page, 0, chip->oob_poi, chip->mtd.oobsize);
}

// The column starts just past the data, so the data cells of the page are not programmed.
int nand_write_oob_std(nand_chip *chip, int page) {
  return nand_prog_page_op(chip, page, chip->mtd.writesize, chip->oob_poi, chip->mtd.oobsize);
}

}  // namespace tarn
