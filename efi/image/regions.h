// Pieces of memory that are hashed in order as one message: what a signature covers.
#pragma once

#include "common/hash/hash.h"
#include "efi/api/types.h"

namespace tarn {

struct efi_image_regions {
  int max, num;
  image_region reg[];
};
// `nocheck` appends; otherwise the regions are kept in ascending order and may not overlap.
[[nodiscard]] efi_status_t efi_image_region_add(efi_image_regions *regions, const void *start, const void *end,
                                                int nocheck);

}  // namespace tarn
