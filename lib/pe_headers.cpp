// The headers of an executable file.
#include "lib/pe_headers.h"

namespace tarn {
namespace {

// Turns the headers of a PE file into plain numbers and file offsets. read_pe_headers checks the
// whole fixed part once, before its reads. The functions for directories and sections take its
// result and check again, because their positions depend on numbers from the file.
constexpr size_t kDosHeaderSize = 64, kHeaderPositionAt = 0x3c;
constexpr u32 kSignature = 0x4550;
constexpr size_t kFileHeaderSize = 24, kFullHeadersSize = 248;

struct FileHeader {
  le32 signature;
  le16 machine, section_count;
  u8 unused[12];
  le16 optional_header_size, characteristics;
};
static_assert(sizeof(FileHeader) == kFileHeaderSize);

// Offsets in the optional header that are the same in the 32-bit and the 64-bit form. `Form` has the others.
constexpr size_t kEntryPoint = 16, kSectionAlignment = 32, kFileAlignment = 36, kHeadersSize = 60, kChecksum = 64,
                 kSubsystem = 68;
// The 64-bit image base is 8 bytes long and starts 4 bytes earlier, so both end at 32, where the
// common fields go on.
struct Form {
  size_t image_base, directory_count, directories;
};
constexpr Form kForm32 = {28, 92, 96}, kForm64 = {24, 108, 112};

// Checks no bounds; callers must have done so. Copying allows any alignment.
template <class T>
T at(ByteView file, size_t position) {
  T value;
  memcpy(static_cast<void *>(&value), file.data() + position, sizeof value);
  return value;
}

}  // namespace

std::optional<PeHeaders> read_pe_headers(ByteView file) {
  if (file.size() < kDosHeaderSize || memcmp(file.data(), "MZ", 2)) return std::nullopt;
  PeHeaders headers{};
  headers.position = at<le32>(file, kHeaderPositionAt);
  // The furthest read below ends at 24 + 108 + 4 = 136, well inside these 248 bytes.
  if (!part_of(file, headers.position, kFullHeadersSize)) return std::nullopt;
  auto header = at<FileHeader>(file, headers.position);
  if (header.signature != kSignature) return std::nullopt;
  headers.machine = header.machine;
  headers.section_count = header.section_count;
  headers.optional_header_size = header.optional_header_size;

  const size_t start = headers.optional_header = headers.position + kFileHeaderSize;
  headers.magic = at<le16>(file, start);
  // Any other magic is read in the 32-bit form, not refused; callers have has_known_magic() for
  // that.
  const Form &form = headers.magic == PeHeaders::kMagic64 ? kForm64 : kForm32;
  headers.entry_point = at<le32>(file, start + kEntryPoint);
  headers.image_base = headers.magic == PeHeaders::kMagic64 ? at<le64>(file, start + form.image_base)
                                                            : at<le32>(file, start + form.image_base);
  headers.section_alignment = at<le32>(file, start + kSectionAlignment);
  headers.file_alignment = at<le32>(file, start + kFileAlignment);
  headers.headers_size = at<le32>(file, start + kHeadersSize);
  headers.subsystem = at<le16>(file, start + kSubsystem);
  headers.directory_count = at<le32>(file, start + form.directory_count);
  headers.checksum = start + kChecksum;
  headers.directories = start + form.directories;
  // Follows the declared size, not the form: headers at 128 with a size of 240 give 128 + 24 + 240
  // = 392.
  headers.section_table = start + headers.optional_header_size;
  return headers;
}

std::optional<PeDirectory> read_pe_directory(ByteView file, const PeHeaders &headers, uint index) {
  // The declared count may exceed what the file holds, so the entry's place is checked too.
  auto entry = headers.directory_entry(index);
  if (!entry || !part_of(file, *entry, sizeof(PeDirectory))) return std::nullopt;
  return at<PeDirectory>(file, *entry);
}

std::span<const PeSection> pe_sections(ByteView file, const PeHeaders &headers) {
  auto table = part_of(file, headers.section_table, headers.section_count * sizeof(PeSection));
  if (!table) return {};
  // The sections are not copied: the span points into `file` and lives no longer than its memory.
  return {reinterpret_cast<const PeSection *>(table->data()), headers.section_count};
}

}  // namespace tarn
