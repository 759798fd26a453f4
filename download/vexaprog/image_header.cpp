// The headers that the SoC's boot chain expects before its images.
#include <algorithm>
#include <cstring>

#include "download/vexaprog/flash_layout.h"

namespace tarn {
namespace {

// Recognises the header in front of an image and returns its kind, its own length, and the image's
// length and checksum. vexaprog_header_check tries a FIP first, then the part that both VXA2
// versions share, then the full header of either version. The structs mirror the bytes in the
// file, so the order and size of their fields must not change. The checksum and image length are
// only passed on, not compared with the data.
struct vexa_header {
  char magic_number[4];
  u8 image_signature[64];
  le32 image_checksum, header_version, image_length, image_entry_point, reserved1, load_address, reserved2,
      version_number;
};
static_assert(sizeof(vexa_header) == 100);

struct vexa_header_v1 {
  vexa_header common;
  le32 option_flags, ecdsa_algorithm;
  u8 ecdsa_public_key[64], padding[83], binary_type;
};
static_assert(sizeof(vexa_header_v1) == 256);

struct vexa_header_v2 {
  vexa_header common;
  le32 extension_flags, extension_headers_length, binary_type;
  u8 padding[16];
  le32 extension_header_type, extension_header_length;
  u8 extension_padding[376];
};
static_assert(sizeof(vexa_header_v2) == kLongestHeader);

constexpr u32 kFipName = 0xaa640001, kVersion1 = 0x00010000, kVersion2 = 0x00020000;

bool all_zero(std::span<const u8> bytes) {
  return std::ranges::all_of(bytes, [](u8 byte) { return byte == 0; });
}

bool is_fip(ByteView file) {
  Reader words{file};
  auto name = words.take<le32>(), serial = words.take<le32>();
  // The second word can only be read if the first was, so testing `serial` covers both.
  return serial && *name == kFipName && *serial;
}

}  // namespace

image_header_s vexaprog_header_check(ByteView file) {
  if (is_fip(file)) return {.type = HEADER_FIP};
  auto common = Reader{file}.take<vexa_header>();
  if (!common || memcmp(common->magic_number, "VXA2", 4) || common->reserved1 || common->reserved2) return {};
  // Starts again from the beginning of the file, as the full header includes the common part.
  auto v1 = Reader{file}.take<vexa_header_v1>();
  if (common->header_version == kVersion1 && v1 && all_zero(v1->padding))
    return {HEADER_VEXA_V1, common->image_checksum, common->image_length, sizeof *v1};
  // All 512 bytes must be present, but the reported length is 256 plus that of the extensions: 512
  // for extensions of 256 bytes.
  auto v2 = Reader{file}.take<vexa_header_v2>();
  if (common->header_version == kVersion2 && v2 && all_zero(v2->padding))
    return {HEADER_VEXA_V2, common->image_checksum, common->image_length, 256 + u64{v2->extension_headers_length}};
  return {};
}

}  // namespace tarn
