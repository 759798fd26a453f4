// The parts of an executable file that a signature covers: all except the checksum, the certificates and their
// directory entry.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "efi/api/signature.h"
#include "efi/image/pe.h"
#include "lib/pe_headers.h"

namespace tarn {
namespace {

// Adds parts of one file, and remembers whether all of them were inside it.
class RegionWriter {
 public:
  RegionWriter(ByteView file, efi_image_regions *regions) : file_{file}, regions_{regions} {}

  void add(u64 begin, u64 end) {
    if (begin == end) return;
    if (begin > end || end > file_.size() ||
        efi_image_region_add(regions_, file_.data() + begin, file_.data() + end, 0) != EFI_SUCCESS)
      complete_ = false;
  }
  bool complete() const { return complete_; }

 private:
  ByteView file_;
  efi_image_regions *regions_;
  bool complete_ = true;
};

void add_headers(RegionWriter &regions, const PeHeaders &headers) {
  constexpr size_t kChecksumSize = 4;
  regions.add(0, headers.checksum);
  u64 position = headers.checksum + kChecksumSize;
  if (auto entry = headers.directory_entry(PeHeaders::kCertificates)) {
    regions.add(position, *entry);
    position = *entry + sizeof(PeDirectory);
  }
  regions.add(position, headers.headers_size);
}

// Adds the sections in the order of their addresses in memory. `end` is the end of the signed part of the file. Returns
// the total size of the sections, or nothing if memory runs out.
std::optional<u64> add_sections(RegionWriter &regions, ByteView file, const PeHeaders &headers, u64 end) {
  auto table = pe_sections(file, headers);
  auto sorted = HeapPtr<PeSection>::zeroed(table.size() + 1);
  if (!sorted) return std::nullopt;
  std::span sections{sorted.get(), table.size()};
  std::ranges::copy(table, sections.begin());
  std::ranges::sort(sections, {}, [](const PeSection &section) { return u32(section.virtual_address); });
  u64 bytes = 0;
  for (const PeSection &section : sections) {
    if (!section.raw_size) continue;
    u64 size = align_up<u64>(section.raw_size, headers.file_alignment), position = section.raw_position;
    if (position <= end && section.raw_size <= end - position)
      size = std::min(size, end - position);  // the last one may lack its padding
    regions.add(position, position + size);
    bytes += size;
  }
  return bytes;
}

bool parse(ByteView file, const PeHeaders &headers, efi_image_regions *list, ByteView *certificates) {
  PeDirectory directory = read_pe_directory(file, headers, PeHeaders::kCertificates).value_or(PeDirectory{});
  RegionWriter regions{file, list};
  add_headers(regions, headers);
  auto bytes = add_sections(regions, file, headers, directory.size ? u64(directory.position) : file.size());
  if (!bytes) return false;
  const u64 hashed = *bytes + headers.headers_size;
  if (!regions.complete()) return false;
  // Signing tools also include data after the sections, but assume that these have no gaps between them. If there are
  // gaps, the end of the last sections is included twice.
  if (hashed + directory.size < file.size() &&
      efi_image_region_add(list, file.data() + hashed, file.data() + file.size() - directory.size, 1) != EFI_SUCCESS)
    return false;

  if (!directory.size) return true;
  auto table = part_of(file, directory.position, directory.size);
  if (!table) {
    log_err(LOGC_EFI, "%s: Size for auth too large: %u >= %zu\n", "efi_image_parse", uint(directory.size), file.size());
    return false;
  }
  if (table->size() < sizeof(win_certificate)) {
    log_err(LOGC_EFI, "%s: Size for auth too small: %u < %zu\n", "efi_image_parse", uint(directory.size),
            sizeof(win_certificate));
    return false;
  }
  *certificates = *table;
  return true;
}

}  // namespace

efi_status_t efi_image_region_add(efi_image_regions *regions, const void *start, const void *end, int nocheck) {
  if (regions->num >= regions->max) {
    log_err(LOGC_EFI, "%s: no more room for regions\n", __func__);
    return EFI_OUT_OF_RESOURCES;
  }
  auto *first = static_cast<const char *>(start), *last = static_cast<const char *>(end);
  if (first > last) return EFI_INVALID_PARAMETER;
  int position = regions->num;
  if (!nocheck) {
    auto end_of = [](const image_region &region) { return static_cast<const char *>(region.data) + region.size; };
    position = 0;
    while (position < regions->num && end_of(regions->reg[position]) <= first) ++position;
    if (position < regions->num && regions->reg[position].data < last) {
      log_err(LOGC_EFI, "%s: new region already part of another\n", __func__);
      return EFI_INVALID_PARAMETER;
    }
  }
  std::move_backward(regions->reg + position, regions->reg + regions->num, regions->reg + regions->num + 1);
  regions->reg[position] = {first, int(last - first)};
  ++regions->num;
  return EFI_SUCCESS;
}

bool efi_image_parse(const void *data, size_t length, efi_image_regions **regions, const void **certificates,
                     size_t *certificates_length) {
  ByteView file = bytes_at(data, length);
  auto headers = read_pe_headers(file);
  if (!headers) return false;
  if (!headers->has_known_magic()) {
    log_err(LOGC_EFI, "%s: Invalid optional header magic %x\n", __func__, headers->magic);
    return false;
  }
  // The section table decides what is loaded, so the signature must cover it, too.
  if (headers->end() > std::min<size_t>(length, headers->headers_size)) return false;
  if (!std::has_single_bit(headers->file_alignment)) return false;
  const int room = headers->section_count + 4;
  HeapPtr<efi_image_regions> list{
      static_cast<efi_image_regions *>(calloc(1, sizeof(efi_image_regions) + size_t(room) * sizeof(image_region)))};
  if (!list) return false;
  list->max = room;
  ByteView table;
  if (!parse(file, *headers, list.get(), &table)) return false;
  *regions = list.release();
  *certificates = table.data();
  *certificates_length = table.size();
  return true;
}

}  // namespace tarn
