// A raw NAND chip for unit tests: the simulated board's model of the chip, which the loader's NAND core uses through
// the hooks of a minimal controller driver.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "drivers/mtd/nand/raw/nand_chip.h"
#include "simboard/media/flash/raw_nand.h"

namespace tarn {

class RawNandFlash {
 public:
  explicit RawNandFlash(const std::string &part, int dies = 1);
  explicit RawNandFlash(const simboard::RawNandShape &shape, int dies = 1);
  ~RawNandFlash();
  RawNandFlash(const RawNandFlash &) = delete;

  // Identifies the chip and completes its set-up, with the ECC selected in `chip.ecc`, by default a Hamming code in
  // software.
  int scan(const nand_flash_dev *table = nullptr);
  // Simulates a restart of the loader, where the chip keeps its contents.
  void restart();

  mtd_info *mtd() { return &chip.mtd; }
  simboard::RawNand &die(int number = 0) { return *dies_[number]; }
  std::vector<u8> raw(u32 block, u32 page, u32 pages = 1);  // the contents of the cells, with the spare areas
  u64 offset(u32 block, u32 page = 0) const { return u64(block) * chip.mtd.erasesize + page * chip.mtd.writesize; }

  nand_chip chip;
  std::string violations;
  int reads = 0;  // number of pages read from the cells

 private:
  static RawNandFlash &of(mtd_info *mtd) { return *static_cast<RawNandFlash *>(mtd_to_nand(mtd)->priv); }
  void connect();
  void cycle(int value, uint lines);
  u16 read_data();
  void write_data(u16 value);
  simboard::NandCycle now() const;

  std::vector<std::unique_ptr<simboard::RawNand>> dies_;
  simboard::Rules rules_;
  int selected_ = -1;
  bool wide_;
};

}  // namespace tarn
