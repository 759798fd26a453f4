// UBI volumes on raw flash. The results of volume access are positive error numbers: test for non-zero.
#pragma once

#include "lib/types.h"

namespace tarn {

int ubi_part(const char *part_name, const char *vid_header_offset);
int ubi_volume_read(const char *volume, void *buf, size_t size);
int ubi_volume_write(const char *volume, const void *buf, size_t size);

}  // namespace tarn
