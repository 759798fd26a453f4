// UBI volumes. There is no raw flash to attach yet.
#include "drivers/mtd/ubi/ubi.h"

#include "lib/error_codes.h"

namespace tarn {

int ubi_part(const char *part_name, const char *vid_header_offset) { return -ENODEV; }
int ubi_volume_read(const char *volume, void *buf, size_t size) { return ENODEV; }
int ubi_volume_write(const char *volume, const void *buf, size_t size) { return ENODEV; }

}  // namespace tarn
