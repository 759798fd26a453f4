// Makes boot images in the legacy format and in Android's. Images and their parts are strings of bytes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <zlib.h>

namespace tarn {

// Builds each image from a header of zeros, into which fields are written at fixed offsets, and
// then appends the parts. Legacy images and tables of device trees are big-endian, Android's boot
// header is little-endian. The image structs only describe an image, so a test can change single
// members and build again. Both functions for numbers check the offset, so writing outside the
// string throws an exception.
inline void put_big_endian(std::string &image, size_t offset, uint32_t value) {
  for (int i = 0; i < 4; i++) image.at(offset + i) = char(value >> (24 - 8 * i));
}
inline void put_little_endian(std::string &image, size_t offset, uint32_t value) {
  for (int i = 0; i < 4; i++) image.at(offset + i) = char(value >> (8 * i));
}
// A size beyond the end is cut to what is there, so the default covers everything from the offset
// on.
inline uint32_t crc_of(const std::string &bytes, size_t offset = 0, size_t size = std::string::npos) {
  std::string part = bytes.substr(offset, size);
  return uint32_t(::crc32(0, reinterpret_cast<const Bytef *>(part.data()), uInt(part.size())));
}
inline std::string padded(std::string bytes, size_t alignment) {
  // Rounds the size up: with an alignment of 4, 5 bytes become 8, and 8 stay 8. Empty strings stay
  // empty, so an absent part takes no space.
  bytes.resize((bytes.size() + alignment - 1) / alignment * alignment);
  return bytes;
}

constexpr size_t kLegacyHeader = 64;

// Updates the header's checksum. To be called after every change of a legacy header.
inline void seal_legacy_header(std::string &image) {
  // The checksum is computed with its own field at zero, so the old value must go first.
  put_big_endian(image, 4, 0);
  put_big_endian(image, 4, crc_of(image, 0, kLegacyHeader));
}

struct LegacyImage {
  uint8_t type = 2, os = 5, arch = 22, compression = 0;
  uint32_t load = 0, entry = 0;
  std::string name = "test image";

  std::string with(const std::string &payload) const {
    std::string image(kLegacyHeader, '\0');
    put_big_endian(image, 0, 0x27051956);
    put_big_endian(image, 8, 1000000000);
    put_big_endian(image, 12, uint32_t(payload.size()));
    put_big_endian(image, 16, load);
    put_big_endian(image, 20, entry);
    // The checksum of the payload is itself part of the header, so it must be in place before the
    // header is sealed.
    put_big_endian(image, 24, crc_of(payload));
    image[28] = char(os), image[29] = char(arch), image[30] = char(type), image[31] = char(compression);
    // Takes at most 32 bytes and replaces as many as it inserts, so the header keeps its length. A
    // name of 32 bytes has no zero at its end.
    image.replace(32, std::min<size_t>(name.size(), 32), name, 0, 32);
    seal_legacy_header(image);
    return image + payload;
  }
};

// Returns the payload of an image with several files, or with a script.
inline std::string several_files(const std::vector<std::string> &files) {
  // One size for each file, then a zero that ends the list.
  std::string payload(4 * (files.size() + 1), '\0');
  for (size_t i = 0; i < files.size(); i++) put_big_endian(payload, 4 * i, uint32_t(files[i].size()));
  // Padding goes before each file, not after the last. Files of 5 and 3 bytes have a list of 12
  // bytes, lie at 12 and 20, and make a payload of 23 bytes.
  for (const std::string &file : files) payload = padded(payload, 4) + file;
  return payload;
}

// An Android boot image with a header of version 0 to 2.
struct AndroidImage {
  uint32_t version = 2, page = 2048;
  std::string kernel, ramdisk, second, recovery_trees, trees;
  std::string command_line, more_command_line, name;
  uint32_t kernel_address = 0x10008000;  // the default of packaging tools, which lets the loader choose

  std::string bytes() const {
    std::string image(1660, '\0');
    image.replace(0, 8, "ANDROID!");
    auto put = [&](size_t offset, uint32_t value) { put_little_endian(image, offset, value); };
    put(8, uint32_t(kernel.size())), put(12, kernel_address);
    put(16, uint32_t(ramdisk.size())), put(20, 0x11000000);
    put(24, uint32_t(second.size()));
    put(36, page), put(40, version);
    put(44, 12u << 25 | 1u << 18 | 3u << 11 | 23u << 4 | 10);
    // Each text replaces as many bytes as it has, so later offsets don't move. Nothing is cut: the
    // name must fit into the 16 bytes before the command line.
    image.replace(48, name.size(), name);
    image.replace(64, command_line.size(), command_line);
    image.replace(608, more_command_line.size(), more_command_line);
    std::vector<std::string> areas = {kernel, ramdisk, second};
    if (version >= 1) {
      put(1632, uint32_t(recovery_trees.size())), put(1644, 1660);
      areas.push_back(recovery_trees);
    }
    if (version >= 2) {
      put(1648, uint32_t(trees.size()));
      areas.push_back(trees);
    }
    image = padded(image, page);
    // The header has sizes but no offsets for these areas, so their order and the rounding to
    // pages decide where they are found. With pages of 2048 bytes and a kernel of 3000, the RAM
    // disk begins at 2048 + 4096 = 6144.
    for (const std::string &area : areas) image += padded(area, page);
    return image;
  }
};

// Makes a table of device trees in Android's format.
inline std::string tree_table(const std::vector<std::string> &trees) {
  constexpr uint32_t kSize = 32;
  std::string table(kSize * (trees.size() + 1), '\0');
  for (size_t i = 0; i < trees.size(); i++) {
    size_t entry = kSize * (i + 1);
    put_big_endian(table, entry, uint32_t(trees[i].size()));
    // The current end of the table is where this tree will begin, so the entry must be written
    // before the tree is appended. Two trees of 10 bytes lie at 96 and 108, while their entries
    // give the size without padding.
    put_big_endian(table, entry + 4, uint32_t(table.size()));
    put_big_endian(table, entry + 8, uint32_t(0x100 + i));
    table += padded(trees[i], 4);
  }
  // Comes last because it contains the total size.
  const uint32_t header[] = {0xd7b7ab1e, uint32_t(table.size()), kSize, kSize, uint32_t(trees.size()), kSize, 2048, 0};
  for (size_t i = 0; i < 8; i++) put_big_endian(table, 4 * i, header[i]);
  return table;
}

}  // namespace tarn
