// Iterates over the pages or blocks of a device, and selects the die that contains them.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

class DieCursor {
 public:
  DieCursor(nand_chip *chip, u64 offset) : chip_{chip}, page_{int(offset >> chip->page_shift)} { select(); }
  DieCursor(const DieCursor &) = delete;
  ~DieCursor() { nand_release_device(&chip_->mtd); }

  [[nodiscard]] int device_page() const { return page_; }
  [[nodiscard]] int page() const { return page_ & chip_->pagemask; }  // within the die
  void advance(int pages = 1) {
    page_ += pages;
    if (page()) return;
    nand_release_device(&chip_->mtd);
    if (u64(page_) << chip_->page_shift < chip_->mtd.size) select();
  }
  void select() { chip_->select_chip(&chip_->mtd, int((u64(page_) << chip_->page_shift) >> chip_->chip_shift)); }

 private:
  nand_chip *chip_;
  int page_;
};

[[nodiscard]] int nand_check_wp(mtd_info *mtd);  // 1: the selected die is write-protected

}  // namespace tarn
