// The display: one linear frame buffer and block transfers.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Describes the display: a caller queries and sets modes by number, then draws with blt or, if the
// mode permits, straight into the frame buffer at fb_base. The blt buffer uses this pixel layout
// whatever the format of the screen.
struct efi_gop_pixel {
  u8 blue, green, red, reserved;
};
struct efi_pixel_bitmask {
  u32 red_mask, green_mask, blue_mask, reserved_mask;
};
constexpr u32 EFI_GOT_RGBA8 = 0, EFI_GOT_BGRA8 = 1, EFI_GOT_BITMASK = 2;

struct efi_gop_mode_info {
  u32 version, width, height, pixel_format;
  efi_pixel_bitmask pixel_bitmask;
  // This can exceed width, so rows must be stepped by it: at 1024, pixel (10, 2) has index 2 *
  // 1024 + 10 = 2058.
  u32 pixels_per_scanline;
};
static_assert(sizeof(efi_gop_mode_info) == 36);

struct efi_gop_mode {
  u32 max_mode, mode;
  efi_gop_mode_info *info;
  size_t info_size;
  u64 fb_base;
  size_t fb_size;
};

constexpr u32 EFI_BLT_VIDEO_FILL = 0, EFI_BLT_VIDEO_TO_BLT_BUFFER = 1, EFI_BLT_BUFFER_TO_VIDEO = 2,
              EFI_BLT_VIDEO_TO_VIDEO = 3;

struct efi_gop {
  efi_status_t (*query_mode)(efi_gop *self, u32 mode_number, size_t *size_of_info, efi_gop_mode_info **info);
  efi_status_t (*set_mode)(efi_gop *self, u32 mode_number);
  // delta is the length of a buffer row in bytes; 0 means that the rows are exactly width pixels
  // long.
  efi_status_t (*blt)(efi_gop *self, efi_gop_pixel *buffer, u32 operation, size_t sx, size_t sy, size_t dx, size_t dy,
                      size_t width, size_t height, size_t delta);
  efi_gop_mode *mode;
};

inline constexpr efi_guid_t efi_gop_guid = "9042a9de-23dc-4a38-96fb-7aded080516a"_guid;

}  // namespace tarn
