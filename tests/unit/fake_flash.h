// A flash memory that is simulated by the rules of real ones: bits only change from 1 to 0, blocks are erased as a
// whole, and the power can fail before any write or erase.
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
  // Registers an MTD device with this name. The destructor removes it and its partitions.
  FakeFlash(const std::string &name, Geometry geometry);
  ~FakeFlash();
  FakeFlash(const FakeFlash &) = delete;

  mtd_info mtd{};
  std::vector<u8> data;
  std::set<u32> bad_blocks, worn_blocks;  // worn ones can't be written or erased
  std::set<u32> weak_blocks;              // in each read of them, the ECC corrects as many bits as it can
  bool writes_once = false;               // a byte can't be written again before it is erased
  int bitflips = 0;                       // number of bits corrected in each read
  long operations_left = -1;              // writes and erases until the power fails; -1: it never does
  // Whether the write or erase that the power cut interrupts is half done. A NAND page whose write was interrupted
  // can't be read any more.
  bool torn = false;
  std::set<u64> unreadable_pages;
  long operations = 0;
  u64 bytes_read = 0;
  std::string violations;  // accesses that real chips don't allow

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
