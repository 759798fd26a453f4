/*
 * Selects the partition, then looks for the file, stopping if selection fails.
 */
#include "fs/fs.h"

namespace tarn {

bool file_exists(const char *ifname, const char *dev_part, const char *file, int fstype) {
  return fs_set_blk_dev(ifname, dev_part, fstype) == 0 && fs_exists(file) == 1;
}

}  // namespace tarn
