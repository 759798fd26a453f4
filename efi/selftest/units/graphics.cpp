// Tests of the graphical output: one runs by itself, the other shows a picture that the user has to judge.
#include "efi/api/graphics_output.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

efi_gop *gop;

int locate_gop() {
  gop = efi_st_locate<efi_gop>(efi_gop_guid);
  if (!gop) efi_st_printf("Graphical output protocol is not available.\n");
  return 0;
}

int check_mode() {
  if (!gop->mode) return efi_st_error("EFI_GRAPHICS_OUTPUT_PROTOCOL_MODE missing\n");
  return gop->mode->max_mode ? 0 : efi_st_error("No graphical mode available\n");
}

int execute_gop() {
  if (!gop) return 0;
  if (check_mode()) return 1;
  efi_st_printf("Number of available modes: %u\n", gop->mode->max_mode);
  for (u32 i = 0; i < gop->mode->max_mode; ++i) {
    size_t size;
    efi_gop_mode_info *info;
    if (gop->query_mode(gop, i, &size, &info)) {
      efi_st_printf("Could not query mode %u\n", i);
      return 1;
    }
    efi_st_printf("Mode %u: %u x %u\n", i, info->width, info->height);
    if (efi_st.boot->free_pool(info)) {
      efi_st_printf("FreePool failed");
      return 1;
    }
  }
  return 0;
}

// --- The submarine ---

constexpr int kWidth = 200, kHeight = 120;
constexpr size_t kTop = 60, kRow = kWidth * sizeof(efi_gop_pixel);
constexpr efi_gop_pixel kWater{0x80, 0, 0, 0}, kHull{0xff, 0xc0, 0xc0, 0}, kBlack{0, 0, 0, 0},
    kYellow{0, 0xff, 0xff, 0}, kRed{0, 0, 0xff, 0}, kOrange{0, 0x80, 0xff, 0}, kGreen{0, 0x80, 0, 0};

efi_gop_pixel *bitmap;
efi_event *event;
size_t xpos;

struct Shape {
  bool is_ellipse;
  int x0, y0, x1, y1;
  efi_gop_pixel color;

  bool covers(int x, int y) const {
    if (x < x0 || x > x1 || y < y0 || y > y1) return false;
    if (!is_ellipse) return true;
    s64 w = x1 - x0 + 1, h = y1 - y0 + 1;
    s64 across = (2 * x - x0 - x1) * h, down = (2 * y - y0 - y1) * w;
    return across * across + down * down <= w * h * w * h;
  }
};

// Drawn in this order, each over the previous ones. The five columns at the left keep the colour of the water: when the
// picture moves five pixels to the right, they erase the old one.
constexpr Shape kSubmarine[] = {
    {false, 97, 16, 101, 34, kBlack},   // periscope
    {false, 99, 18, 99, 34, kRed},      //
    {false, 97, 14, 112, 19, kBlack},   //
    {false, 99, 16, 110, 17, kOrange},  //
    {true, 72, 28, 128, 64, kBlack},    // tower
    {true, 74, 30, 126, 62, kHull},     //
    {true, 7, 52, 25, 70, kBlack},      // screw
    {true, 9, 54, 23, 68, kOrange},     //
    {true, 7, 70, 25, 88, kBlack},      //
    {true, 9, 72, 23, 86, kOrange},     //
    {false, 12, 66, 30, 74, kBlack},    // shaft
    {false, 14, 68, 30, 72, kGreen},    //
    {true, 24, 38, 196, 102, kBlack},   // hull
    {true, 26, 40, 194, 100, kHull},    //
    {false, 50, 90, 150, 92, kRed},     // stripe
    {true, 79, 57, 109, 82, kBlack},    // port holes
    {true, 80, 58, 108, 81, kHull},     //
    {true, 83, 61, 105, 78, kBlack},    //
    {true, 84, 62, 104, 77, kYellow},   //
    {true, 159, 57, 189, 82, kBlack},   //
    {true, 160, 58, 188, 81, kHull},    //
    {true, 163, 61, 185, 78, kBlack},   //
    {true, 164, 62, 184, 77, kYellow},  //
};

void draw_submarine() {
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      efi_gop_pixel &pixel = bitmap[y * kWidth + x];
      pixel = kWater;
      for (const Shape &shape : kSubmarine) {
        if (shape.covers(x, y)) pixel = shape.color;
      }
    }
  }
}

// Moves the submarine a step to the right. It enters at the left edge of the screen and leaves at the right one.
void animate(efi_event *, void *) {
  size_t screen = gop->mode->info->width;
  xpos += 5;
  if (xpos >= screen + kWidth) xpos = 0;
  size_t sx = xpos >= kWidth ? 0 : kWidth - xpos, dx = xpos >= kWidth ? xpos - kWidth : 0;
  size_t width = xpos >= screen ? screen + kWidth - xpos : xpos >= kWidth ? kWidth : xpos;
  gop->blt(gop, bitmap, EFI_BLT_BUFFER_TO_VIDEO, sx, 0, dx, kTop, width, kHeight, kRow);
}

int set_up_bitblt() {
  bitmap = nullptr;
  event = nullptr;
  if (efi_st.boot->create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, animate, &xpos, &event))
    return efi_st_error("could not create event\n");
  locate_gop();
  if (!gop) return 0;
  bitmap = efi_st_allocate<efi_gop_pixel>(kRow * kHeight);
  if (!bitmap) return efi_st_error("Out of memory\n");
  draw_submarine();
  return 0;
}

int check_transfers() {
  const efi_gop_mode_info &screen = *gop->mode->info;
  if (gop->blt(gop, bitmap, EFI_BLT_VIDEO_FILL, 0, 0, 0, 0, screen.width, screen.height, 0))
    return efi_st_error("EFI_BLT_VIDEO_FILL failed\n");
  if (gop->blt(gop, bitmap, EFI_BLT_BUFFER_TO_VIDEO, 0, 0, 0, kTop, kWidth, kHeight, 0))
    return efi_st_error("EFI_BLT_BUFFER_TO_VIDEO failed\n");
  // Copies a port hole between the two on the screen, then reads the port holes from the screen into the bitmap.
  if (gop->blt(gop, bitmap, EFI_BLT_VIDEO_TO_VIDEO, 79, 117, 119, 117, 31, 26, 0))
    return efi_st_error("EFI_BLT_VIDEO_TO_VIDEO failed\n");
  if (gop->blt(gop, bitmap, EFI_BLT_VIDEO_TO_BLT_BUFFER, 94, 117, 94, 57, 90, 26, kRow))
    return efi_st_error("EFI_BLT_VIDEO_TO_BLT_BUFFER failed\n");
  return 0;
}

int execute_bitblt() {
  if (!gop) return 0;
  if (check_mode() || check_transfers()) return 1;
  xpos = kWidth;
  if (efi_st.boot->set_timer(event, EFI_TIMER_PERIODIC, 250000)) return efi_st_error("Could not set timer\n");
  efi_st.con_out->set_cursor_position(efi_st.con_out, 0, 0);
  efi_st.con_out->set_attribute(efi_st.con_out, 0x1f);
  efi_st_printf("The submarine should have three yellow port holes.\n");
  efi_st_printf("Press any key to continue");
  efi_st_get_key();
  efi_st.con_out->set_attribute(efi_st.con_out, EFI_LIGHTGRAY);
  efi_st_printf("\n");
  return 0;
}

// Closes the timer's event first, since its notification function uses the bitmap.
int tear_down_bitblt() {
  if (event && efi_st.boot->close_event(event)) return efi_st_error("could not close event\n");
  return bitmap && efi_st.boot->free_pool(bitmap) ? efi_st_error("FreePool failed\n") : 0;
}

}  // namespace

EFI_UNIT_TEST(gop) = {
    .name = "graphical output", .setup = locate_gop, .execute = execute_gop, .teardown = efi_st_nothing_to_do};
EFI_UNIT_TEST(bitblt) = {.name = "block image transfer",
                         .setup = set_up_bitblt,
                         .execute = execute_bitblt,
                         .teardown = tear_down_bitblt,
                         .on_request = true};

}  // namespace tarn
