// Block devices in memory, which are registered with the driver model as long as the object exists. Starts the driver
// model if necessary.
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
  lbaint_t good_blocks;  // transfers end at the first bad block, which has this number
  int error = 0;         // if not 0, every transfer returns this error
  // The number of reads, or of writes, that succeed first. Then the next `errors` ones fail.
  ulong reads_until_error = std::numeric_limits<ulong>::max(), writes_until_error = reads_until_error, errors = 0;
  ulong blocks_read = 0, blocks_written = 0;
  ulong power_lasts = std::numeric_limits<ulong>::max();  // number of blocks that can be written before the power fails
  bool write_protected = false;
  // For blocks that are really stored elsewhere: called before some are read from `data`, and after some were written
  // to it.
  std::function<void(bool writes, lbaint_t start, lbaint_t count)> backing;
  int hwpart = 0;  // the selected hardware partition; transfers fail unless it is 0

 private:
  udevice *parent_;

 public:
  blk_desc &device;
};

}  // namespace tarn
