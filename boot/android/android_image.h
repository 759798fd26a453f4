// Android boot images and the tables of device trees that belong to them.
#pragma once

#include "lib/types.h"

namespace tarn {

bool is_android_boot_image_header(const void *hdr);
bool is_android_vendor_boot_image_header(const void *hdr);
[[nodiscard]] int android_image_get_kernel(const void *hdr, const void *vendor_boot_img, int verify, ulong *os_data,
                                           ulong *os_len);
ulong android_image_get_end(const void *hdr, const void *vendor_boot_img);
ulong android_image_get_kload(const void *hdr, const void *vendor_boot_img);
ulong android_image_get_kcomp(const void *hdr, const void *vendor_boot_img);
[[nodiscard]] int android_image_get_ramdisk(const void *hdr, const void *vendor_boot_img, ulong *rd_data,
                                            ulong *rd_len);
[[nodiscard]] int android_image_get_second(const void *hdr, ulong *second_data, ulong *second_len);
[[nodiscard]] bool android_image_get_dtb_img_addr(ulong hdr_addr, ulong vhdr_addr, ulong *addr);
[[nodiscard]] bool android_image_get_dtb_by_index(ulong hdr_addr, ulong vendor_boot_img, u32 index, ulong *addr,
                                                  u32 *size);
void android_print_contents(const void *hdr);

// Device trees in images may be unaligned, which libfdt doesn't support. Returns the size of the tree at an address, 0
// if there is none that ends within `room`.
u32 android_tree_size(ulong address, ulong room);
// Returns an aligned copy followed by `extra_room` unused bytes. The caller frees it.
std::byte *android_copy_tree(ulong address, u32 size, ulong extra_room);

bool android_dt_check_header(ulong hdr_addr);
[[nodiscard]] bool android_dt_get_fdt_by_index(ulong hdr_addr, u32 index, ulong *addr, u32 *size);
void android_dt_print_contents(ulong hdr_addr);

}  // namespace tarn
