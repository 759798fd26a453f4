// See picture.h.
#include "simboard/media/displays/picture.h"

#include <fstream>
#include <stdexcept>
#include <string>
#include <string_view>

#include <zlib.h>

namespace tarn::simboard {

namespace {

// Encodes a picture in memory as PPM or PNG and writes it to a file. Both encoders take the pixels
// line by line through raw(), which returns a view into the picture without copying, so Rgb must
// consist of three bytes in the order red, green, blue. For PNG, the lines are packed by zlib and
// wrapped in chunks.
std::string_view raw(const Picture &picture, unsigned line) {
  return {reinterpret_cast<const char *>(picture.pixels.data() + size_t(line) * picture.width),
          picture.width * sizeof(Rgb)};
}

std::string ppm(const Picture &picture) {
  std::string file = "P6\n" + std::to_string(picture.width) + " " + std::to_string(picture.height) + "\n255\n";
  for (unsigned line = 0; line < picture.height; line++) file += raw(picture, line);
  return file;
}

std::string big_endian(uint32_t value) { return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)}; }

// The length counts the data alone, while the checksum covers the type as well.
std::string chunk(std::string_view type, std::string_view data) {
  std::string checked = std::string(type) + std::string(data);
  uint32_t checksum = uint32_t(crc32(0, reinterpret_cast<const Bytef *>(checked.data()), uInt(checked.size())));
  return big_endian(uint32_t(data.size())) + checked + big_endian(checksum);
}

std::string png(const Picture &picture) {
  constexpr char kUnfiltered = 0;
  std::string lines;
  // PNG wants a filter byte before each line: a line of 2 pixels takes 1 + 6 = 7 bytes.
  for (unsigned line = 0; line < picture.height; line++) (lines += kUnfiltered) += raw(picture, line);
  std::string packed(compressBound(lines.size()), '\0');
  // Goes in as the room available and comes back as the length used, to which the buffer is then
  // cut.
  uLongf size = packed.size();
  if (compress(reinterpret_cast<Bytef *>(packed.data()), &size, reinterpret_cast<const Bytef *>(lines.data()),
               lines.size()) != Z_OK)
    throw std::runtime_error("cannot compress the picture");
  packed.resize(size);
  // The explicit length keeps the zero bytes, at which a plain literal would end.
  constexpr std::string_view kEightBitsRgb("\x08\x02\0\0\0", 5);
  return "\x89PNG\r\n\x1a\n" +
         chunk("IHDR", big_endian(picture.width) + big_endian(picture.height) + std::string(kEightBitsRgb)) +
         chunk("IDAT", packed) + chunk("IEND", "");
}

}  // namespace

void write_picture(const Picture &picture, const std::filesystem::path &file) {
  std::ofstream out(file, std::ios::binary | std::ios::trunc);
  out << (file.extension() == ".ppm" ? ppm(picture) : png(picture));
  // Closing first writes out what is still buffered, so the check also notices a failure there.
  out.close();
  if (!out) throw std::runtime_error("cannot write " + file.string());
}

}  // namespace tarn::simboard
