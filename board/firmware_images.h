// The firmware images that an update capsule may replace; the board provides the list.
#pragma once

#include "lib/text/guid.h"

namespace tarn {

struct efi_fw_image {
  efi_guid_t image_type_id;
  const char16_t *fw_name;
  u8 image_index;
};
struct efi_capsule_update_info {
  const char *dfu_string;
  int num_images;
  const efi_fw_image *images;
};
extern const efi_capsule_update_info update_info;

}  // namespace tarn
