// The raw NAND chips that can be simulated, and their parameter pages.
#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>
#include <string>

#include "simboard/media/flash/raw_nand.h"

namespace tarn::simboard {

namespace {

using Parameters = RawNandShape::ParameterPage;

// If several chips have the size of an image, the first one is used.
constexpr RawNandShape kShapes[] = {
    {"ONFI-1G-X8", {0x2c, 0xf1, 0x80, 0x95, 0x02}, 2048, 64, 64, 1024, 8, 4, Parameters::kOnfi, 5},
    {"ONFI-1G-X8-ECC", {0x2c, 0xf1, 0x80, 0x95, 0x82}, 2048, 64, 64, 1024, 8, 4, Parameters::kOnfi, 5},
    {"ONFI-2G-X8", {0x2c, 0xda, 0x90, 0x95, 0x06}, 2048, 64, 64, 2048, 8, 4, Parameters::kOnfi, 5},
    {"ONFI-4G-X8", {0x2c, 0xdc, 0x90, 0xa6, 0x54}, 4096, 224, 64, 2048, 8, 8, Parameters::kOnfi, 5},
    {"ONFI-2G-X16", {0x2c, 0xca, 0x90, 0xd5, 0x06}, 2048, 64, 64, 2048, 16, 4, Parameters::kOnfi, 5},
    {"PLAIN-1G-X8", {0xec, 0xf1, 0x00, 0x95, 0x40}, 2048, 64, 64, 1024, 8, 1, Parameters::kNone, 4},
    {"TC58NVG0S3E", {0x98, 0xd1, 0x90, 0x15, 0x76, 0x14, 0x01}, 2048, 64, 64, 1024, 8, 1, Parameters::kNone, 4},
};

// A parameter page under construction. Its bytes start as zeros, so fields that are not set read
// as 0. three_times() must come last, because the checksum covers all the fields.
class Record {
 public:
  explicit Record(size_t size) : bytes_(size) {}
  // Stores the lowest byte first: put(80, 2048, 4) writes 00 08 00 00. The field must lie within
  // the record, as nothing checks this.
  void put(size_t offset, uint64_t value, unsigned size) {
    for (unsigned i = 0; i < size; i++) bytes_[offset + i] = std::byte(uint8_t(value >> 8 * i));
  }
  // Fills up with spaces and cuts longer texts, without a terminating zero.
  void put(size_t offset, std::string_view text, size_t size) {
    for (size_t i = 0; i < size; i++) bytes_[offset + i] = std::byte(i < text.size() ? text[i] : ' ');
  }
  // Returns three copies of the record, with the checksum in its last two bytes.
  std::vector<std::byte> three_times() {
    uint16_t sum = 0x4f4e;
    for (size_t i = 0; i < bytes_.size() - 2; i++)
      for (int bit = 7; bit >= 0; bit--) {
        // A CRC that takes the highest bit of each byte first. For 0x4f, the letter O, that bit is
        // 0 like the top bit of 0x4f4e, so the sum is just shifted to 0x9e9c. When the two bits
        // differ, 0x8005 is mixed in as well.
        bool carry = (sum >> 15) ^ (uint8_t(bytes_[i]) >> bit & 1);
        sum = uint16_t(sum << 1 ^ (carry ? 0x8005 : 0));
      }
    put(bytes_.size() - 2, sum, 2);
    std::vector<std::byte> copies;
    for (int copy = 0; copy < 3; copy++) copies.insert(copies.end(), bytes_.begin(), bytes_.end());
    return copies;
  }

 private:
  std::vector<std::byte> bytes_;
};

// Writes the fields that have the same place in both kinds of parameter page.
void describe_geometry(Record &record, const RawNandShape &shape) {
  record.put(32, shape.id[0] == 0x2c ? "MICRON" : "NAND", 12);
  record.put(44, shape.name, 20);
  record.put(80, shape.page, 4);
  record.put(84, shape.spare, 2);
  record.put(92, shape.pages_per_block, 4);
  record.put(96, shape.blocks, 4);
  record.put(100, 1, 1);  // one logical unit
  record.put(102, 1, 1);  // bits per cell
}

std::vector<std::byte> onfi_pages(const RawNandShape &shape) {
  Record record(256);
  record.put(0, "ONFI", 4);
  record.put(4, 1 << 1, 2);  // revision 1.0
  record.put(6, shape.lines == 16, 2);
  record.put(8, 1 << 2, 2);  // features can be set
  describe_geometry(record, shape);
  record.put(64, shape.id[0], 1);
  record.put(101, 0x23, 1);  // address bytes of columns and rows
  // The most blocks that may be bad, 2 percent rounded down: 1024 / 50 is 20.
  record.put(103, shape.blocks / 50, 2);
  // Must agree with kProgramsOfPage in raw_nand.cpp.
  record.put(110, 4, 1);  // how often a page can be programmed
  record.put(112, shape.ecc_bits, 1);
  // One bit for each timing mode up to the fastest: mode 5 gives (2 << 5) - 1 = 0x3f, bits 0 to 5.
  record.put(129, (2u << shape.fastest_mode) - 1, 2);
  // This and the next two are the longest program, erase and read times in microseconds. The busy
  // times in raw_nand.cpp must stay within them.
  record.put(133, 600, 2);
  record.put(135, 3000, 2);
  record.put(137, 25, 2);
  record.put(139, 100, 2);
  return record.three_times();
}

std::vector<std::byte> jedec_pages(const RawNandShape &shape) {
  Record record(512);
  record.put(0, "JESD", 4);
  record.put(4, 1 << 2, 2);  // revision 1.0
  record.put(6, shape.lines == 16, 2);
  describe_geometry(record, shape);
  record.put(211, shape.ecc_bits, 1);
  record.put(212, 9, 1);  // per 2^9 bytes
  return record.three_times();
}

}  // namespace

const RawNandShape &raw_nand_shape(std::string_view name) {
  // The name must match exactly. The reference stays valid, because the table is static.
  auto found = std::ranges::find(kShapes, name, &RawNandShape::name);
  if (found == std::end(kShapes)) throw std::runtime_error("there is no NAND chip " + std::string(name));
  return *found;
}

const RawNandShape &raw_nand_shape(uint64_t image_size) {
  auto found = std::ranges::find(kShapes, image_size, &RawNandShape::size);
  if (found != std::end(kShapes)) return *found;
  std::string sizes;
  // Lists each size once: a shape counts if the lookup by its size returns that shape itself and
  // not an earlier one. This lookup can't throw, because the size comes from the table.
  for (auto &shape : kShapes)
    if (&raw_nand_shape(shape.size()) == &shape) sizes += (sizes.empty() ? "" : ", ") + std::to_string(shape.size());
  throw std::runtime_error("an image of a NAND chip must have one of these sizes, with the spare areas: " + sizes);
}

std::vector<std::byte> parameter_pages(const RawNandShape &shape) {
  switch (shape.parameters) {
    case Parameters::kOnfi: return onfi_pages(shape);
    case Parameters::kJedec: return jedec_pages(shape);
    case Parameters::kNone: break;
  }
  // Without a parameter page, RawNand::read() finds no bytes and answers 0xff.
  return {};
}

}  // namespace tarn::simboard
