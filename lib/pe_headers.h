// The headers of an executable file, checked against its length. All numbers in them are untrusted.
#pragma once

#include <optional>
#include <span>

#include "lib/bytes.h"

namespace tarn {

struct PeSection {
  u8 name[8];
  le32 virtual_size, virtual_address, raw_size, raw_position;
  u8 rest[16];
};
static_assert(sizeof(PeSection) == 40);

struct PeDirectory {
  le32 position, size;
};

struct PeHeaders {
  static constexpr u16 kMagic32 = 0x10b, kMagic64 = 0x20b;
  static constexpr u16 kArm64 = 0xaa64;
  static constexpr uint kCertificates = 4, kRelocations = 5;  // indices of directories

  u16 machine, section_count, optional_header_size;
  u16 magic;
  u32 entry_point;
  u64 image_base;
  u32 section_alignment, file_alignment, headers_size;
  u16 subsystem;
  u32 directory_count;
  size_t position;  // offset of these headers in the file
  size_t optional_header, checksum, directories, section_table;

  bool has_known_magic() const { return magic == kMagic32 || magic == kMagic64; }
  size_t end() const { return section_table + section_count * sizeof(PeSection); }
  // The offset of a directory's entry in the file; nothing if the file doesn't have that many directories.
  std::optional<size_t> directory_entry(uint index) const {
    if (index >= directory_count) return std::nullopt;
    return directories + index * sizeof(PeDirectory);
  }
};

// Returns nothing unless the file is an executable with complete headers. The section table isn't checked, and may be
// outside the file.
std::optional<PeHeaders> read_pe_headers(ByteView file);

// A part of a file or image; nothing if it isn't completely inside.
inline std::optional<ByteView> part_of(ByteView whole, u64 position, u64 size) {
  if (position > whole.size() || size > whole.size() - position) return std::nullopt;
  return whole.subspan(position, size);
}

std::optional<PeDirectory> read_pe_directory(ByteView file, const PeHeaders &headers, uint index);
// Empty if the table isn't completely inside the file.
std::span<const PeSection> pe_sections(ByteView file, const PeHeaders &headers);

}  // namespace tarn
