// A flash memory in the test's own memory, with the rules of the real ones: bits only go from 1 to 0, a block is erased
// as a whole, the power can fail before any write or erase.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "drivers/mtd/mtd.h"

namespace tarn {

class FakeFlash {
 public:
  struct Geometry {
    mtd_type type = MTD_NANDFLASH;
    u32 block = 128 * 1024, page = 2048;
    u32 blocks = 64;
  };
  // Registers itself under `name`, and leaves the registry with its partitions at the end.
  FakeFlash(const std::string &name, Geometry geometry);
  ~FakeFlash();
  FakeFlash(const FakeFlash &) = delete;

  mtd_info mtd{};
  std::vector<u8> data;
  std::set<u32> bad_blocks, worn_blocks;  // worn ones fail to be written and erased
  std::set<u32> weak_blocks;              // need correction at the limit of what can be corrected
  int bitflips = 0;                       // corrected in each read
  long operations_left = -1;              // writes and erases until the power fails; -1: it stays
  // The write or erase that the power cut hits is done by half, and what NAND has of it can't be read any more.
  bool torn = false;
  std::set<u64> unreadable_pages;
  long operations = 0;
  u64 bytes_read = 0;
  std::string violations;  // what no memory of this kind would stand

 private:
  static FakeFlash &of(mtd_info *mtd) { return *static_cast<FakeFlash *>(mtd->priv); }
  bool powered();
  bool tears();
  int read(u64 from, size_t len, size_t *retlen, u8 *buf);
  int write(u64 to, size_t len, size_t *retlen, const u8 *buf);
  int erase(erase_info *instr);

  std::string name_;
  bool registered_;
};

}  // namespace tarn
