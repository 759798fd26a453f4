// The header of Android boot images up to version 2. It is followed by these, each starting on a page boundary: kernel,
// ramdisk, second stage, recovery device tree overlays, device trees.
#pragma once

#include "lib/bytes.h"

namespace tarn {

struct andr_boot_img_hdr_v0 {
  char magic[8];
  le32 kernel_size, kernel_addr;
  le32 ramdisk_size, ramdisk_addr;
  le32 second_size, second_addr;
  le32 tags_addr;
  le32 page_size;
  le32 header_version;
  le32 os_version;
  char name[16];
  char cmdline[512];
  le32 id[8];
  char extra_cmdline[1024];
  le32 recovery_dtbo_size;  // from version 1 on
  le64 recovery_dtbo_offset;
  le32 header_size;
  le32 dtb_size;  // from version 2 on
  le64 dtb_addr;
};
static_assert(sizeof(andr_boot_img_hdr_v0) == 1660);

}  // namespace tarn
