// The front end of the file systems. There is none yet, so no medium is recognised.
#include "fs/fs.h"

#include "lib/error_codes.h"

namespace tarn {

int fs_set_blk_dev(const char *ifname, const char *dev_part_str, int fstype) { return -1; }
int fs_set_blk_dev_with_part(blk_desc *desc, int part) { return -1; }
int fs_size(const char *filename, loff_t *size) { return -ENODEV; }
int fs_read(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actread) { return -ENODEV; }
int fs_read_alloc(const char *filename, ulong size, uint align, void **bufp) { return -ENODEV; }
bool file_exists(const char *ifname, const char *dev_part, const char *file, int fstype) { return false; }

}  // namespace tarn
