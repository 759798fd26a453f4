// Draws pictures in the BMP format. They are untrusted: nothing outside memory is read, and nothing outside the display
// is drawn.
#include <algorithm>
#include <optional>

#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/core/device.h"
#include "drivers/video/video.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

// Checks a BMP file in memory, works out which part of it fits the screen and converts that part
// to the screen's pixel format. find_picture copies the header and pairs it with a view of the
// memory behind it; visible_area then clips the picture to an Area. Either draw_rows or
// RunLengthDecoder walks the file and hands pixels to a Brush, which writes them to the frame
// buffer. The Brush checks no bounds, so both walkers must stay inside the Area, and check_depth
// must have accepted the two depths first.
struct bmp_header {
  char signature[2];
  le32 file_size, reserved, data_offset;
  le32 size;  // of the info header, which starts here
  le32 width, height;
  le16 planes, bit_count;
  le32 compression, image_size, x_pixels_per_m, y_pixels_per_m, colors_used, colors_important;
};
// The 14 bytes of the file header and 40 of the info header; padding after the signature would
// shift every later field.
static_assert(sizeof(bmp_header) == 54);

struct bmp_color_table_entry {
  u8 blue, green, red, reserved;
};

constexpr u32 kRle8 = 1;
constexpr size_t kColourTable = 14;  // offset of the info header, which the colour table follows

struct Picture {
  bmp_header header;
  ByteView file;

  u32 depth() const { return header.bit_count; }
  // A negative height means that the rows are stored from top to bottom.
  bool from_top() const { return s32(header.height) < 0; }
  // Widening to 64 bits before abs matters for 0x80000000, whose absolute value doesn't fit in 32
  // bits.
  s64 height() const { return std::abs(s64{s32(header.height)}); }
  bmp_color_table_entry colour(u8 index) const {
    Reader table{file};
    bmp_color_table_entry entry{};
    // With an info header of 40 bytes, colour 3 is at 14 + 40 + 3 * 4 = 66. An entry beyond the
    // view comes out black.
    if (table.skip(kColourTable + u16(header.size) + index * sizeof entry))
      entry = table.take<decltype(entry)>().value_or(entry);
    return entry;
  }
};

// The file size in the header is ignored: a picture may extend to the end of memory.
std::optional<Picture> find_picture(ulong address) {
  const phys_size_t room = memory_at(address);
  // This test is what allows the result of take below to be dereferenced without a check.
  if (room < sizeof(bmp_header)) return std::nullopt;
  const void *start = reinterpret_cast<const void *>(address);
  bmp_header header = *Reader{bytes_at(start, sizeof header)}.take<bmp_header>();
  if (header.signature[0] != 'B' || header.signature[1] != 'M') return std::nullopt;
  return Picture{header, bytes_at(start, room)};
}

std::optional<Picture> find_picture_or_say(ulong address) {
  std::optional<Picture> picture = find_picture(address);
  if (!picture) printf("There is no valid bmp file at the given address\n");
  return picture;
}

// The part of the screen that the picture covers.
struct Area {
  s64 x, y, width, height;
  // A negative start isn't clipped: such a picture isn't drawn at all.
  bool empty() const { return x < 0 || y < 0 || width <= 0 || height <= 0; }
};

// A negative position counts back from the far edge, where -1 makes the picture touch it: with
// room 800 and length 200, -1 gives 800 - 1 - 200 + 1 = 600. Centring gives 300. Neither result
// goes below 0, so a picture that is too large starts at the edge.
s64 align_position(int position, s64 room, s64 length) {
  if (position == BMP_ALIGN_CENTER) return std::max<s64>(0, (room - length) / 2);
  return position < 0 ? std::max<s64>(0, room + position - length + 1) : position;
}

Area visible_area(const video_priv &screen, const Picture &picture, int x, int y, bool align) {
  Area area = {x, y, picture.header.width, picture.height()};
  if (align) {
    area.x = align_position(x, screen.xsize, area.width);
    area.y = align_position(y, screen.ysize, area.height);
  }
  // At x = 700 on a screen 800 wide, a picture 200 wide keeps 100 columns. A start beyond the edge
  // makes the size zero or negative, which empty() catches.
  area.width = std::min(area.width, screen.xsize - area.x);
  area.height = std::min(area.height, screen.ysize - area.y);
  return area;
}

// Stores pixels in the screen's format.
class Brush {
 public:
  Brush(const video_priv &screen, const Picture &picture) : screen_{screen}, picture_{picture} {}

  u8 *at(s64 x, s64 y) const { return static_cast<u8 *>(screen_.fb) + y * screen_.line_length + x * size(); }
  // bpix is the base-2 logarithm of the depth: 5 means 32 bits, so 4 bytes.
  int size() const { return (1 << screen_.bpix) / 8; }

  void put_index(u8 *pixel, u8 index) const {
    // An 8-bit screen gets the index itself, without a look at the picture's colour table.
    if (screen_.bpix == VIDEO_BPP8) {
      *pixel = index;
      return;
    }
    bmp_color_table_entry colour = picture_.colour(index);
    put(pixel, colour.red, colour.green, colour.blue);
  }
  void put(u8 *pixel, u8 red, u8 green, u8 blue) const {
    // The type of the value decides how many bytes store writes, so the cast to u16 keeps the next
    // pixel intact.
    if (screen_.bpix == VIDEO_BPP16) store(pixel, u16(video_pixel(&screen_, red, green, blue)));
    else if (screen_.format == VIDEO_RGBA8888) store(pixel, red | green << 8 | blue << 16 | 0xff000000);
    else store(pixel, video_pixel(&screen_, red, green, blue));
  }
  // Copies one pixel of an uncompressed row.
  void copy(u8 *pixel, const u8 *source) const {
    // check_depth admits 16-bit pictures only on 16-bit screens, so their pixels need no
    // conversion. The default case is 32 bits.
    switch (picture_.depth()) {
      case 8: put_index(pixel, *source); break;
      case 16: memcpy(pixel, source, 2); break;
      case 24: put(pixel, source[2], source[1], source[0]); break;
      default: copy_with_alpha(pixel, source);
    }
  }

 private:
  template <class Pixel>
  static void store(u8 *pixel, Pixel value) {
    // memcpy makes no demand on the alignment of the pixel's address.
    memcpy(pixel, &value, sizeof value);
  }
  void copy_with_alpha(u8 *pixel, const u8 *source) const {
    // The format has two bits above the colours, which take the top two bits of the source's
    // fourth byte: 0xff becomes 3.
    if (screen_.format == VIDEO_X2R10G10B10)
      store(pixel, u32(source[3] >> 6) << 30 | video_pixel(&screen_, source[2], source[1], source[0]));
    else if (screen_.format == VIDEO_RGBA8888) put(pixel, source[2], source[1], source[0]);
    else memcpy(pixel, source, 4);
  }

  const video_priv &screen_;
  const Picture &picture_;
};

void draw_rows(const Picture &picture, const Brush &brush, const Area &area) {
  u32 bytes = picture.depth() / 8;
  // Rows are padded to a multiple of 4 bytes: 5 pixels of 24 bits take 15 bytes and are stored as
  // 16. The 64-bit product can't overflow for a large width.
  u64 row_length = align_up(u64{picture.header.width} * bytes, u64{4});
  Reader rows{picture.file};
  if (!rows.skip(picture.header.data_offset)) return;
  // If the picture is too tall, only its lower part is shown.
  if (picture.from_top() && !rows.skip(row_length * u64(picture.height() - area.height))) return;
  for (s64 i = 0; i < area.height; i++) {
    std::optional<ByteView> row = rows.take(row_length);
    // A file that ends early leaves the rows drawn so far on the screen.
    if (!row) return;
    const u8 *source = reinterpret_cast<const u8 *>(row->data());
    // Rows stored from the bottom fill the area upwards, so a clipped height drops the top of the
    // picture without a skip.
    u8 *pixel = brush.at(area.x, area.y + (picture.from_top() ? i : area.height - 1 - i));
    for (s64 x = 0; x < area.width; x++, source += bytes, pixel += brush.size()) brush.copy(pixel, source);
    schedule();
  }
}

// Decodes 8-bit run-length data, a stream of byte pairs. The pair 3, 7 draws three pixels of
// colour 7; a count of 0 makes the second byte a command.
class RunLengthDecoder {
 public:
  RunLengthDecoder(const Picture &picture, const Brush &brush, const Area &area)
      : in_{picture.file}, brush_{brush}, area_{area} {
    // An offset beyond the view leaves an empty reader, so draw() stops at its first pair.
    if (!in_.skip(picture.header.data_offset)) in_ = Reader{{}};
  }

  void draw() {
    while (row_ < area_.height) {
      std::optional<u8> count = in_.take<u8>(), value = in_.take<u8>();
      // Testing the second byte is enough, since it can't be there if the first is missing.
      if (!value) return;
      if (*count) repeat(*count, *value);
      else if (!command(*value)) return;
    }
  }

 private:
  void put(u8 index) {
    // Pixels right of the area are counted but not drawn, so later moves still start from the
    // right column. The row isn't checked here: draw() does that before each pair, and no run
    // crosses rows.
    if (column_ < area_.width) brush_.put_index(brush_.at(area_.x + column_, area_.y + area_.height - 1 - row_), index);
    column_++;
  }
  void repeat(int count, u8 index) {
    while (count--) put(index);
  }
  void next_row() {
    row_++;
    column_ = 0;
    schedule();
  }
  // Returns false at the end of the picture.
  bool command(u8 code) {
    if (code == 0) return next_row(), true;
    if (code == 1) return false;
    if (code == 2) {
      std::optional<u8> right = in_.take<u8>(), up = in_.take<u8>();
      if (!up) return false;
      // A move leaves the skipped pixels as they were on the screen.
      column_ += *right;
      row_ += *up;
      return true;
    }
    // Codes from 3 up announce that many literal indexes.
    std::optional<ByteView> literal = in_.take(code);
    if (!literal) return false;
    for (std::byte index : *literal) put(u8(index));
    // Literals are padded to an even length: after 3 indexes, one more byte is skipped.
    return code % 2 == 0 || in_.skip(1);
  }

  Reader in_;
  const Brush &brush_;
  const Area &area_;
  s64 row_ = 0, column_ = 0;  // from the bottom left
};

// Checks whether a screen can show pictures of this depth.
int check_depth(u32 screen, u32 picture) {
  bool known = screen == 8 || screen == 16 || screen == 32;
  // Colours can be expanded to 16 or 32 bits, but a 16-bit picture is refused on a 32-bit screen,
  // as is a 32-bit picture on a 16-bit one.
  bool convertible = (picture == 8 || picture == 24) && screen >= 16;
  if (known && (picture == screen || convertible)) return 0;
  printf("Error: %d bit/pixel mode, but BMP has %d bit/pixel\n", screen, picture);
  return known ? -1 : -EINVAL;
}

}  // namespace

int video_bmp_display(udevice *dev, ulong bmp_image, int x, int y, bool align) {
  std::optional<Picture> picture = find_picture(bmp_image);
  if (!picture) {
    printf("Error: no valid bmp image at %lx\n", bmp_image);
    return -EINVAL;
  }
  const video_priv &screen = *uclass_priv<video_priv>(dev);
  if (int error = check_depth(1 << screen.bpix, picture->depth())) return error;

  Area area = visible_area(screen, *picture, x, y, align);
  // A picture that lies wholly off the screen counts as success.
  if (area.empty()) return 0;
  Brush brush{screen, *picture};
  if (picture->depth() == 8 && picture->header.compression == kRle8) RunLengthDecoder{*picture, brush, area}.draw();
  else draw_rows(*picture, brush, area);
  return video_sync(dev, false);
}

int bmp_display(ulong addr, int x, int y) {
  if (!find_picture_or_say(addr)) return 1;
  udevice *dev;
  if (uclass_first_device_err(UCLASS_VIDEO, &dev)) return 1;
  // One centred coordinate turns on alignment for both, so a negative value of the other then
  // counts from the far edge.
  bool align = x == BMP_ALIGN_CENTER || y == BMP_ALIGN_CENTER;
  return video_bmp_display(dev, addr, x, y, align) ? 1 : 0;
}

int bmp_info(ulong addr) {
  std::optional<Picture> picture = find_picture_or_say(addr);
  if (!picture) return 1;
  const bmp_header &header = picture->header;
  printf("Image size    : %d x %d\n", u32(header.width), u32(header.height));
  printf("Bits per pixel: %d\n", u32(header.bit_count));
  printf("Compression   : %d\n", u32(header.compression));
  return 0;
}

}  // namespace tarn
