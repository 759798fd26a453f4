// Block devices in memory, which belong to the driver model while they live. It is started for them if need be.
#pragma once

#include <functional>
#include <limits>
#include <string>
#include <vector>

#include "drivers/block/blk.h"

namespace tarn {

class FakeDisk {
 public:
  // The interface is "mmc", "usb", "host" or, for an application's disk, "efiloader".
  FakeDisk(const std::string &interface_name, int number, lbaint_t blocks, ulong block_size = 512);
  ~FakeDisk();
  FakeDisk(const FakeDisk &) = delete;

  std::vector<u8> data;
  lbaint_t good_blocks;  // transfers end where the others begin
  int error = 0;         // every transfer fails with it
  // So many are good, and then `errors` of them fail.
  ulong reads_until_error = std::numeric_limits<ulong>::max(), writes_until_error = reads_until_error, errors = 0;
  ulong blocks_read = 0, blocks_written = 0;
  ulong power_lasts = std::numeric_limits<ulong>::max();  // for so many blocks written; then nothing works any more
  bool write_protected = false;
  // Where the blocks really lie: called before some are read from `data`, and after some were written there.
  std::function<void(bool writes, lbaint_t start, lbaint_t count)> backing;
  int hwpart = 0;  // selected now; transfers only know the first

 private:
  udevice *parent_;

 public:
  blk_desc &device;
};

}  // namespace tarn
