#include "drivers/mtd/nand/raw/nand_defaults.h"

#include <cstring>

#include "common/panic/bug.h"
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// All data of a page goes through a single address. These accesses keep their order, so barriers are only needed before
// and after them, because of other registers.
template <class Word>
void read_data_bus(const mtd_info *mtd, u8 *buf, int count) {
  const auto *port = static_cast<volatile Word *>(mtd_to_nand(mtd)->IO_ADDR_R);
  memory_barrier();
  for (; count > 0; count--, buf += sizeof(Word)) {
    Word word = *port;
    memcpy(buf, &word, sizeof word);  // the buffer may begin at an odd address
  }
  memory_barrier();
}

template <class Word>
void write_data_bus(const mtd_info *mtd, const u8 *buf, int count) {
  auto *port = static_cast<volatile Word *>(mtd_to_nand(mtd)->IO_ADDR_W);
  memory_barrier();
  for (; count > 0; count--, buf += sizeof(Word)) {
    Word word;
    memcpy(&word, buf, sizeof word);
    *port = word;
  }
  memory_barrier();
}

u8 nand_read_byte(mtd_info *mtd) {
  u8 byte;
  read_data_bus<u8>(mtd, &byte, 1);
  return byte;
}
u16 nand_read_word(mtd_info *mtd) {
  u8 bytes[2];
  read_data_bus<u16>(mtd, bytes, 1);
  return u16(bytes[0] | bytes[1] << 8);
}
u8 nand_read_byte16(mtd_info *mtd) { return u8(nand_read_word(mtd)); }

void nand_write_byte(mtd_info *mtd, u8 byte) { mtd_to_nand(mtd)->write_buf(mtd, &byte, 1); }
void nand_write_byte16(mtd_info *mtd, u8 byte) {
  const u8 word[2] = {byte, 0};
  mtd_to_nand(mtd)->write_buf(mtd, word, 2);
}

void nand_read_buf(mtd_info *mtd, u8 *buf, int len) { read_data_bus<u8>(mtd, buf, len); }
void nand_write_buf(mtd_info *mtd, const u8 *buf, int len) { write_data_bus<u8>(mtd, buf, len); }
void nand_read_buf16(mtd_info *mtd, u8 *buf, int len) { read_data_bus<u16>(mtd, buf, len / 2); }
void nand_write_buf16(mtd_info *mtd, const u8 *buf, int len) { write_data_bus<u16>(mtd, buf, len / 2); }

// For a single die. Every command asserts its chip enable, so only deselecting it has to be done here.
void nand_select_chip(mtd_info *mtd, int chipnr) {
  bug_on(chipnr > 0 || chipnr < -1);
  if (chipnr == -1) mtd_to_nand(mtd)->cmd_ctrl(mtd, NAND_CMD_NONE, NAND_CTRL_CHANGE);
}

template <class Hook>
void set_default(Hook &hook, Hook value) {
  if (!hook) hook = value;
}

// Also replaces our default for the narrow bus, which was set before the bus width was known.
template <class Hook>
void set_for_bus(Hook &hook, u32 busw, Hook wide, Hook narrow) {
  if (!hook || hook == narrow) hook = busw ? wide : narrow;
}

}  // namespace

void nand_set_defaults(nand_chip *chip, u32 busw) {
  set_default(chip->chip_delay, 20);
  set_default(chip->cmdfunc, nand_command);
  set_default(chip->waitfunc, nand_wait);
  set_default(chip->select_chip, nand_select_chip);
  set_default(chip->onfi_set_features, nand_onfi_set_features);
  set_default(chip->onfi_get_features, nand_onfi_get_features);
  set_for_bus(chip->read_byte, busw, nand_read_byte16, nand_read_byte);
  set_default(chip->read_word, nand_read_word);
  set_default(chip->block_bad, nand_block_bad);
  set_default(chip->block_markbad, nand_default_block_markbad);
  set_for_bus(chip->write_buf, busw, nand_write_buf16, nand_write_buf);
  set_for_bus(chip->write_byte, busw, nand_write_byte16, nand_write_byte);
  set_for_bus(chip->read_buf, busw, nand_read_buf16, nand_read_buf);
  set_default(chip->scan_bbt, nand_default_bbt);
  set_default(chip->controller, &chip->hwcontrol);
  set_default(chip->buf_align, 1ul);
}

}  // namespace tarn
