/*
 * Lets the loader's NAND core drive simulated dies. The core calls the hooks that connect()
 * installs in the chip structure: select_chip chooses a die, commands and addresses go through
 * cycle(), and data through read_data() and write_data(). The time comes from the shared test
 * clock. Broken bus rules are collected as text, which the destructor requires to be empty. scan()
 * has to succeed before the core can read or write pages.
 */
#include "raw_nand_flash.h"

#include <gtest/gtest.h>

#include "devicetree/ofnode.h"
#include "platform.h"

namespace tarn {

RawNandFlash::RawNandFlash(const std::string &part, int dies) : RawNandFlash(simboard::raw_nand_shape(part), dies) {}

RawNandFlash::RawNandFlash(const simboard::RawNandShape &shape, int dies) : wide_(shape.lines == 16) {
  rules_.set_found([this](std::string &report, auto) { violations += report + "\n"; });
  for (int i = 0; i < dies; i++) {
    dies_.push_back(std::make_unique<simboard::RawNand>(shape));
    dies_.back()->rules = &rules_;
  }
  connect();
}

RawNandFlash::~RawNandFlash() {
  EXPECT_EQ(violations, "");
  // Serves here to free what scan() has allocated.
  restart();
}

void RawNandFlash::restart() {
  // The data buffer goes first because its pointer lives in the other block. All this must happen
  // before connect() clears the chip structure and with it the pointers.
  if (chip.buffers) free(chip.buffers->databuf);
  free(chip.buffers);
  free(chip.bbt);
  free(chip.badblock_pattern);
  free(chip.data_interface);
  for (auto &die : dies_) die->set_powered(true);
  connect();
}

void RawNandFlash::connect() {
  chip = {};
  chip.mtd.priv = &chip;
  chip.priv = this;
  chip.flash_node = ofnode_null();
  chip.ecc.mode = NAND_ECC_SOFT;
  chip.options = wide_ ? u32(NAND_OPT_BUS16) : 0;
  chip.select_chip = [](mtd_info *mtd, int number) { of(mtd).selected_ = number; };
  chip.cmd_ctrl = [](mtd_info *mtd, int value, uint lines) { of(mtd).cycle(value, lines); };
  // Each poll moves the clock on by a microsecond, so a wait for a busy die comes to an end.
  chip.dev_ready = [](mtd_info *mtd) { return int(of(mtd).die(of(mtd).selected_).is_ready(++clock_us * 1000)); };
  chip.read_byte = [](mtd_info *mtd) { return u8(of(mtd).read_data()); };
  chip.read_word = [](mtd_info *mtd) { return of(mtd).read_data(); };
  chip.write_byte = [](mtd_info *mtd, u8 byte) { of(mtd).write_data(byte); };
  chip.read_buf = [](mtd_info *mtd, u8 *buf, int len) {
    for (int i = 0; i < len; i++) {
      u16 data = of(mtd).read_data();
      buf[i] = u8(data);
      // A 16-bit bus delivers two bytes at a time, the low one first: 0x1234 is stored as 0x34,
      // 0x12. The length must therefore be even.
      if (of(mtd).wide_) buf[++i] = u8(data >> 8);
    }
  };
  chip.write_buf = [](mtd_info *mtd, const u8 *buf, int len) {
    for (int i = 0; i < len; i++) {
      u16 data = buf[i];
      if (of(mtd).wide_) data |= u16(buf[++i] << 8);
      of(mtd).write_data(data);
    }
  };
}

int RawNandFlash::scan(const nand_flash_dev *table) {
  int error = nand_scan_ident(mtd(), int(dies_.size()), table);
  return error ? error : nand_scan_tail(mtd());
}

simboard::NandCycle RawNandFlash::now() const { return {.now = clock_us * 1000}; }

void RawNandFlash::cycle(int value, uint lines) {
  if (value == NAND_CMD_NONE) return;
  if (selected_ < 0) {
    violations += "a cycle without chip enable\n";
  } else if (lines & NAND_CLE) {
    reads += value == NAND_CMD_READSTART;
    die(selected_).command(now(), u8(value));
  } else {
    die(selected_).address(now(), u8(value));
  }
}

u16 RawNandFlash::read_data() {
  if (selected_ >= 0) return die(selected_).read(now());
  violations += "data is read without chip enable\n";
  return 0xffff;
}

void RawNandFlash::write_data(u16 value) {
  if (selected_ >= 0) die(selected_).write(now(), value);
  else violations += "data is written without chip enable\n";
}

std::vector<u8> RawNandFlash::raw(u32 block, u32 page, u32 pages) {
  std::vector<u8> bytes(pages * die().shape().pitch());
  u32 per_die = die().shape().blocks;
  // With 1024 blocks per die, block 1030 is block 6 of die 1.
  simboard::RawNand &where = die(int(block / per_die));
  where.image().read(where.page_offset(block % per_die, page), std::as_writable_bytes(std::span(bytes)));
  return bytes;
}

}  // namespace tarn
