// See ltdc.h.
#include "simboard/soc/display/ltdc.h"

#include <algorithm>
#include <cstdlib>

namespace tarn::simboard {

namespace {

// Register writes land in a written copy of the registers, while the picture is computed from the
// shown copy. Registers below kLayer reach both copies at once, and a layer's registers reach the
// shown one when kReload is written. output() takes the timings from the shown copy, fills the
// picture with the background and lets draw_layer() blend the layer's window over it, with lines
// fetched through the bus. Settings that the model can't show end as a text with the reason
// instead of a picture. memory_in_use() derives the range of the layer's buffer from the same
// shown registers.
constexpr uint32_t kVersion = 0x40100;

enum Register : uint32_t {
  kIdentification = 0x00,
  kSync = 0x08,
  kBackPorch = 0x0c,
  kActive = 0x10,
  kTotal = 0x14,
  kControl = 0x18,
  kBus = 0x20,
  kReload = 0x24,
  kBackground = 0x2c,
  kLayer = 0x100,  // from here on, writes take effect at a reload
  kLayerControl = 0x10c,
  kWindowColumns = 0x110,
  kWindowLines = 0x114,
  kPixelFormat = 0x11c,
  kConstantAlpha = 0x120,
  kBlending = 0x128,
  kBufferAddress = 0x134,
  kBufferLine = 0x138,
  kBufferLines = 0x13c,
  kEnd = 0x200,
};

constexpr uint32_t kBusWidth = 3 << 4;  // the field contains 3: the bus has 8 << 3 = 64 bits

struct Pixel {
  Rgb colour;
  unsigned alpha;
};

// The four numbers are the lowest bits of the parts in the word. A negative alpha marks a format
// without one, whose pixels are opaque; it must be tested before the shift, since a shift by a
// negative count is undefined.
Pixel split(uint32_t word, int red, int green, int blue, int alpha) {
  return {{uint8_t(word >> red), uint8_t(word >> green), uint8_t(word >> blue)}, alpha < 0 ? 255 : word >> alpha & 255};
}

// Repeats the highest bits of a narrow colour in the missing low ones, so that full brightness stays full brightness.
Pixel widen(uint32_t word, int red, int blue) {
  // 31 becomes 248 | 7 = 255 and 16 becomes 128 | 4 = 132. Green has six bits and so repeats its
  // upper two: 63 becomes 252 | 3 = 255.
  auto five = [&](int shift) { return uint8_t((word >> shift & 31) << 3 | (word >> shift & 31) >> 2); };
  uint32_t green = word >> 5 & 63;
  return {{five(red), uint8_t(green << 2 | green >> 4), five(blue)}, 255};
}

struct Format {
  unsigned bytes;
  Pixel (*decode)(uint32_t);
};
// The index is the number in the pixel format register, so the order of the entries matters. The
// shifts apply to a word whose lowest byte comes first in memory, as draw_layer() assembles it.
constexpr Format kFormats[] = {
    {4, [](uint32_t word) { return split(word, 16, 8, 0, 24); }},  // ARGB8888
    {4, [](uint32_t word) { return split(word, 0, 8, 16, 24); }},  // ABGR8888
    {4, [](uint32_t word) { return split(word, 24, 16, 8, 0); }},  // RGBA8888
    {4, [](uint32_t word) { return split(word, 8, 16, 24, 0); }},  // BGRA8888
    {2, [](uint32_t word) { return widen(word, 11, 0); }},         // RGB565
    {2, [](uint32_t word) { return widen(word, 0, 11); }},         // BGR565
    {3, [](uint32_t word) { return split(word, 16, 8, 0, -1); }},  // RGB888
};

}  // namespace

uint32_t Ltdc::read(uint32_t offset, unsigned) {
  // Reads return the written copy, so a layer's setting can be read back before a reload has made
  // it effective.
  uint32_t at = offset & ~3u, value = at < kEnd ? state.written[at / 4] : 0;
  if (at == kIdentification) value = kVersion;
  if (at == kBus) value = kBusWidth;
  // A narrow read gets its bytes in the lowest bits: at offset 2, the version 0x40100 gives 4.
  return value >> offset % 4 * 8;
}

void Ltdc::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4 || offset % 4) return violation("its registers must be written as whole words", offset);
  if (offset >= kEnd || offset == kIdentification || offset == kBus) return;
  if (offset >= kLayer && !firewall_.grants(kLayerFirewallId, true))
    return violation("a layer's register is used although the firewall doesn't grant it to the loader", offset);
  // The request itself isn't stored, so the register reads as 0 and a reload is complete as soon
  // as the write returns. Copying the whole array leaves the registers below kLayer as they are,
  // since both copies agree there.
  if (offset == kReload) {
    if (value & 3) state.shown = state.written;
    return;
  }
  state.written[offset / 4] = value;
  if (offset < kLayer) state.shown[offset / 4] = value;
}

// The checks go from the general to the particular, and the first one that fails gives the reason.
// No picture is allocated until the timings are known to be possible.
std::expected<VideoStream, std::string> Ltdc::output(uint64_t pixel_clock) const {
  auto fault = [](std::string text) { return std::unexpected("the display controller " + std::move(text)); };
  const auto &regs = state.shown;
  if (!(regs[kControl / 4] & 1)) return fault("is off");
  if (!pixel_clock) return fault("has no pixel clock");
  if (regs[kControl / 4] & 4) return fault("rotates its picture, which this model doesn't support");

  // Each register counts from the start of the line or picture to the end of its part, less one.
  auto direction = [&](unsigned shift) {
    // The four timing registers follow one another from kSync on, with columns in the upper half
    // and lines in the lower. Column values of 31, 71, 871 and 911 give the ends 32, 72, 872 and
    // 912: a sync of 32, a back porch of 40, 800 active pixels and a total of 912, which leaves 40
    // for the front porch.
    unsigned ends[4];
    for (unsigned i = 0; i < 4; i++) ends[i] = (regs[kSync / 4 + i] >> shift & 0xfff) + 1;
    return VideoStream::Direction{ends[0], ends[1] - ends[0], ends[2] - ends[1], ends[3]};
  };
  VideoStream stream{direction(16), direction(0), pixel_clock, {}};
  // Ends that don't increase make the unsigned differences wrap round; seen as int they are
  // negative, so one comparison catches both these and empty parts. The sync part is at least 1
  // because of the added one.
  for (auto &part : {stream.columns, stream.lines})
    if (int(part.back) <= 0 || int(part.active) <= 0 || int(part.front()) <= 0) return fault("has impossible timings");

  stream.picture = Picture(stream.columns.active, stream.lines.active);
  uint32_t background = regs[kBackground / 4];
  // The background has to be complete before the layer is drawn, because blending reads the pixels
  // below.
  for (Rgb &pixel : stream.picture.pixels) pixel = split(background, 16, 8, 0, -1).colour;
  if (regs[kLayerControl / 4] & 1)
    if (std::string problem = draw_layer(stream); !problem.empty()) return fault(problem);
  return stream;
}

// Bytes from one line to the next; negative if the picture is read upwards.
int Ltdc::pitch() const { return int32_t(state.shown[kBufferLine / 4] << 3) >> 19; }

std::vector<MemoryRange> Ltdc::memory_in_use() const {
  const auto &regs = state.shown;
  // Both the controller and its layer must be enabled for memory to be read, hence the AND of the
  // two registers' lowest bits.
  if (!(regs[kControl / 4] & regs[kLayerControl / 4] & 1)) return {};
  const int64_t first = regs[kBufferAddress / 4], lines = regs[kBufferLines / 4] & 0x7ff;
  // With a negative pitch the last line has the lowest address. Four lines from 0x1000 with a
  // pitch of -0x100 end with the line at 0xd00, so the range is 0x400 bytes from 0xd00.
  const int64_t last = first + (lines - 1) * pitch();
  return {{uint64_t(std::min(first, last)), uint64_t(lines * std::abs(pitch()))}};
}

std::string Ltdc::draw_layer(VideoStream &stream) const {
  const auto &regs = state.shown;
  if (regs[kLayerControl / 4] & ~1u) return "mirrors its layer, which this model doesn't support";
  auto first = [&](uint32_t window) { return int(regs[window / 4] & 0xfff); };
  auto size = [&](uint32_t window) { return int(regs[window / 4] >> 16 & 0xfff) - first(window) + 1; };
  // Window positions count from the start of the sync part, those in the picture from the first
  // active pixel. With 32 + 40 blanking pixels before it, a window from 72 to 871 starts at x0 = 0
  // and has 800 columns.
  int x0 = first(kWindowColumns) - int(stream.columns.sync + stream.columns.back);
  int y0 = first(kWindowLines) - int(stream.lines.sync + stream.lines.back);
  int columns = size(kWindowColumns), lines = size(kWindowLines);
  if (x0 < 0 || y0 < 0 || columns <= 0 || lines <= 0 || x0 + columns > int(stream.picture.width) ||
      y0 + lines > int(stream.picture.height))
    return "has a window outside of the picture";

  unsigned number = regs[kPixelFormat / 4] & 7;
  if (number >= std::size(kFormats)) return "has an unknown pixel format";
  const Format &format = kFormats[number];
  constexpr unsigned kBusBytes = 8;
  // The low 13 bits hold the line's length in bytes plus the bus width less one: 800 pixels of 4
  // bytes need 3207. The pitch is in the upper bits of the same register.
  if ((regs[kBufferLine / 4] & 0x1fff) != columns * format.bytes + kBusBytes - 1)
    return "fetches lines of another length than the window's";
  if ((regs[kBufferLines / 4] & 0x7ff) != unsigned(lines)) return "fetches another number of lines than the window has";

  // With the first setting the constant alpha alone weighs the layer; with the second it is
  // multiplied by the pixel's own.
  constexpr uint32_t kByConstant = 0x405, kByPixelToo = 0x607;
  uint32_t blending = regs[kBlending / 4] & 0x707;
  if (blending != kByConstant && blending != kByPixelToo) return "blends in an unknown way";

  std::vector<std::byte> line(columns * format.bytes);
  for (int y = 0; y < lines; y++) {
    // The sum is signed so that a negative pitch leads to lower addresses.
    uint64_t address = uint64_t(int64_t(regs[kBufferAddress / 4]) + int64_t(y) * pitch());
    if (!bus_.scan(address, line)) return "reads from an address where there is no memory";
    for (int x = 0; x < columns; x++) {
      uint32_t word = 0;
      for (unsigned i = 0; i < format.bytes; i++) word |= uint32_t(line[x * format.bytes + i]) << 8 * i;
      Pixel pixel = format.decode(word);
      // Two alphas of 128 give 128 * 128 / 255 = 64. A colour of 200 over 100 then becomes (200 *
      // 64 + 100 * 191) / 255 = 125.
      unsigned alpha = (regs[kConstantAlpha / 4] & 0xff) * (blending == kByPixelToo ? pixel.alpha : 255) / 255;
      Rgb &below = stream.picture.at(unsigned(x0 + x), unsigned(y0 + y));
      for (int i = 0; i < 3; i++) below[i] = uint8_t((pixel.colour[i] * alpha + below[i] * (255 - alpha)) / 255);
    }
  }
  return {};
}

}  // namespace tarn::simboard
