// Block devices in memory, found by interface name and number while they live.
#pragma once

#include <string>
#include <vector>

#include "drivers/block/blk.h"

namespace tarn {

struct FakeDisk {
  FakeDisk(std::string interface_name, int number, lbaint_t blocks, ulong block_size = 512);
  ~FakeDisk();
  FakeDisk(const FakeDisk &) = delete;

  blk_desc device{};
  std::vector<u8> data;
  lbaint_t good_blocks;  // transfers end where the others begin
  int error = 0;         // every transfer fails with it
  std::string interface_name;
};

}  // namespace tarn
