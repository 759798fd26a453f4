// The display for applications: its one mode, and block transfers, which convert to and from its pixel format.
#include "efi/graphics/graphics.h"

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/video.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"
#include "efi/memory/memory.h"

namespace tarn {
namespace {

// Gives applications the display as a graphics output protocol with a single mode.
// efi_gop_register() looks for the first video device, has describe() fill in an object from it,
// and installs the protocol on that object's own handle. Calls come in with the address of the
// embedded ops, from which object_of() gets back to the object. A transfer is first checked
// against the screen and the buffer's line length, then runs in the blt() made for the pixel
// depth, and ends with a video sync.
struct efi_gop_obj {
  efi_object header;
  efi_gop ops;
  efi_gop_mode_info info;
  efi_gop_mode mode;
  int depth;  // bits per pixel that are used: 16, 30 or 32
  void *fb;
};

efi_gop_obj *object_of(efi_gop *gop) { return container_of<&efi_gop_obj::ops>(gop); }

// --- Pixel formats ---

struct Pixel32 {
  using Word = u32;
  static Word to_video(efi_gop_pixel p) { return std::bit_cast<u32>(p); }
  static efi_gop_pixel from_video(Word word) { return std::bit_cast<efi_gop_pixel>(word); }
};
struct Pixel30 {
  using Word = u32;
  // Each 8-bit colour goes to the top of a 10-bit field, so the field's two low bits are zero: 255
  // becomes 1020 of 1023.
  static Word to_video(efi_gop_pixel p) { return u32{p.red} << 22 | u32{p.green} << 12 | u32{p.blue} << 2; }
  static efi_gop_pixel from_video(Word word) { return {u8(word >> 2), u8(word >> 12), u8(word >> 22), 0}; }
};
struct Pixel16 {
  using Word = u16;
  // Drops the low bits of each colour, 3 for red and blue and 2 for green. White becomes 0xffff,
  // which from_video() turns into 248, 252, 248, because it fills the dropped bits with zeros.
  static Word to_video(efi_gop_pixel p) { return Word((p.red >> 3) << 11 | (p.green >> 2) << 5 | p.blue >> 3); }
  static efi_gop_pixel from_video(Word word) {
    return {u8((word & 0x1f) << 3), u8((word >> 5 & 0x3f) << 2), u8((word >> 11 & 0x1f) << 3), 0};
  }
};

// --- Block transfers ---

struct Rectangle {
  size_t sx, sy, dx, dy, width, height;
};

// Checks nothing itself: gop_blt() calls it only after rectangle_fits() has accepted the
// rectangle. Whether a pair of coordinates refers to the screen or to the buffer depends on the
// operation.
template <class Format>
void blt(const efi_gop_obj *gop, efi_gop_pixel *buffer, u32 operation, const Rectangle &r, size_t buffer_line) {
  using Word = typename Format::Word;
  auto *video = static_cast<Word *>(gop->fb);
  // Lines are as far apart as the screen is wide, which is also what pixels_per_scanline tells
  // applications.
  size_t video_line = gop->info.width;
  // Converted once for the whole area. For other operations `buffer` must not be read here, since
  // it may be null for a copy within the screen.
  Word fill = operation == EFI_BLT_VIDEO_FILL ? Format::to_video(*buffer) : 0;
  for (size_t row = 0; row < r.height; row++) {
    Word *to = video + (r.dy + row) * video_line + r.dx;
    const Word *from = video + (r.sy + row) * video_line + r.sx;
    switch (operation) {
      case EFI_BLT_VIDEO_FILL:
        for (size_t i = 0; i < r.width; i++) to[i] = fill;
        break;
      case EFI_BLT_BUFFER_TO_VIDEO: {
        const efi_gop_pixel *source = buffer + (r.sy + row) * buffer_line + r.sx;
        for (size_t i = 0; i < r.width; i++) to[i] = Format::to_video(source[i]);
        break;
      }
      case EFI_BLT_VIDEO_TO_BLT_BUFFER: {
        efi_gop_pixel *destination = buffer + (r.dy + row) * buffer_line + r.dx;
        for (size_t i = 0; i < r.width; i++) destination[i] = Format::from_video(from[i]);
        break;
      }
      default:
        // A copy within the screen also goes through efi_gop_pixel. At 30 bits per pixel this
        // clears the two low bits of each colour, so 0x3ff arrives as 0x3fc.
        for (size_t i = 0; i < r.width; i++) to[i] = Format::to_video(Format::from_video(from[i]));
    }
  }
}

// Avoids a sum that could wrap. With a room of 1024 and a length of 2, the largest size_t as
// position would add up to 1, but here it is compared with 1022 and refused.
constexpr bool fits(size_t position, size_t length, size_t room) { return length <= room && position <= room - length; }

bool rectangle_fits(const efi_gop_mode_info &screen, u32 operation, const Rectangle &r, size_t buffer_line) {
  bool from_screen = operation == EFI_BLT_VIDEO_TO_BLT_BUFFER || operation == EFI_BLT_VIDEO_TO_VIDEO;
  bool to_screen = operation != EFI_BLT_VIDEO_TO_BLT_BUFFER;
  if (from_screen && (!fits(r.sx, r.width, screen.width) || !fits(r.sy, r.height, screen.height))) return false;
  if (to_screen && (!fits(r.dx, r.width, screen.width) || !fits(r.dy, r.height, screen.height))) return false;
  // For a buffer only the columns can be checked. How many lines it has isn't known here, so the
  // caller must supply enough of them.
  if (operation == EFI_BLT_BUFFER_TO_VIDEO) return fits(r.sx, r.width, buffer_line);
  return to_screen || fits(r.dx, r.width, buffer_line);
}

efi_status_t gop_blt(efi_gop *self, efi_gop_pixel *buffer, u32 operation, size_t sx, size_t sy, size_t dx, size_t dy,
                     size_t width, size_t height, size_t delta) {
  if (!self || operation > EFI_BLT_VIDEO_TO_VIDEO || delta % sizeof(efi_gop_pixel)) return EFI_INVALID_PARAMETER;
  if (!buffer && operation != EFI_BLT_VIDEO_TO_VIDEO) return EFI_INVALID_PARAMETER;
  const efi_gop_obj *gop = object_of(self);
  Rectangle rectangle = {sx, sy, dx, dy, width, height};
  // `delta` is in bytes, so 2560 means lines of 640 pixels. With 0 the buffer is exactly as wide
  // as the area, and rectangle_fits() then accepts only column 0 in it.
  size_t buffer_line = delta ? delta / sizeof(efi_gop_pixel) : width;
  if (!rectangle_fits(gop->info, operation, rectangle, buffer_line)) return EFI_INVALID_PARAMETER;
  switch (gop->depth) {
    case 16: blt<Pixel16>(gop, buffer, operation, rectangle, buffer_line); break;
    case 30: blt<Pixel30>(gop, buffer, operation, rectangle, buffer_line); break;
    default: blt<Pixel32>(gop, buffer, operation, rectangle, buffer_line);
  }
  video_sync_all();
  return EFI_SUCCESS;
}

// --- The mode ---

efi_status_t gop_query_mode(efi_gop *self, u32 mode_number, size_t *size_of_info, efi_gop_mode_info **info) {
  if (!self || !size_of_info || !info || mode_number) return EFI_INVALID_PARAMETER;
  void *copy;
  // The caller gets its own copy from the pool and has to free it, so changing it doesn't affect
  // the object's info.
  if (efi_status_t status = efi_allocate_pool(EFI_BOOT_SERVICES_DATA, sizeof **info, &copy)) return status;
  *info = static_cast<efi_gop_mode_info *>(copy);
  **info = object_of(self)->info;
  *size_of_info = sizeof **info;
  return EFI_SUCCESS;
}

efi_status_t gop_set_mode(efi_gop *self, u32 mode_number) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (mode_number) return EFI_UNSUPPORTED;
  efi_gop_pixel black = {};
  const efi_gop_mode_info &screen = object_of(self)->info;
  // There is nothing to switch, so setting mode 0 just paints the whole screen black.
  return gop_blt(self, &black, EFI_BLT_VIDEO_FILL, 0, 0, 0, 0, screen.width, screen.height, 0);
}

// The ops and the mode get pointers into the object itself, so it must not be moved or copied
// afterwards.
void describe(efi_gop_obj *gop, const video_priv &screen) {
  gop->fb = screen.fb;
  gop->ops = {efi_service<gop_query_mode>, efi_service<gop_set_mode>, efi_service<gop_blt>, &gop->mode};
  gop->mode = {.max_mode = 1,
               .info = &gop->info,
               .info_size = sizeof gop->info,
               .fb_base = reinterpret_cast<u64>(screen.fb),
               .fb_size = size_t(screen.fb_size)};
  // Overwrites the whole info, so the pixel format and the masks have to be set after this.
  gop->info = {.width = screen.xsize, .height = screen.ysize, .pixels_per_scanline = screen.xsize};
  if (screen.bpix == VIDEO_BPP16) {
    gop->depth = 16;
    gop->info.pixel_format = EFI_GOT_BITMASK;
    gop->info.pixel_bitmask = {0xf800, 0x07e0, 0x001f, 0};
  } else if (screen.format == VIDEO_X2R10G10B10) {
    gop->depth = 30;
    gop->info.pixel_format = EFI_GOT_BITMASK;
    // Red, green, blue, reserved. Red covers bits 20 to 29, and Pixel30 shifts its 8 bits by 22 to
    // fill the upper part of that field.
    gop->info.pixel_bitmask = {0x3ff00000, 0x000ffc00, 0x000003ff, 0xc0000000};
  } else {
    gop->depth = 32;
    gop->info.pixel_format = EFI_GOT_BGRA8;
  }
}

}  // namespace

efi_status_t efi_gop_register() {
  udevice *dev;
  if (uclass_first_device_err(UCLASS_VIDEO, &dev)) return EFI_SUCCESS;
  const auto *screen = uclass_priv<video_priv>(dev);
  // Any other depth is treated like a missing display, since there is no conversion for it.
  if (screen->bpix != VIDEO_BPP16 && screen->bpix != VIDEO_BPP32) return EFI_SUCCESS;
  auto gop = HeapPtr<efi_gop_obj>::zeroed();
  if (!gop) {
    printf("ERROR: Out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  describe(gop.get(), *screen);
  efi_gop_obj *object = gop.release();  // from now on owned by the handle database
  efi_add_handle(&object->header);
  efi_status_t status = efi_add_protocol(&object->header, &efi_gop_guid, &object->ops);
  if (status != EFI_SUCCESS) printf("ERROR: Failure adding GOP protocol\n");
  return status;
}

}  // namespace tarn
