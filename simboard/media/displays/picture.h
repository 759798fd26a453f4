// The picture that a display shows. It can be written to a file.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <vector>

namespace tarn::simboard {

using Rgb = std::array<uint8_t, 3>;

struct Picture {
  Picture(unsigned width = 0, unsigned height = 0) : width(width), height(height), pixels(size_t(width) * height) {}

  Rgb &at(unsigned x, unsigned y) { return pixels.at(size_t(y) * width + x); }
  const Rgb &at(unsigned x, unsigned y) const { return pixels.at(size_t(y) * width + x); }
  bool operator==(const Picture &) const = default;

  unsigned width, height;
  std::vector<Rgb> pixels;  // line by line
};

// Writes a PPM file if the name ends in ".ppm", else a PNG file. If this fails, throws an error that names the file.
void write_picture(const Picture &picture, const std::filesystem::path &file);

}  // namespace tarn::simboard
