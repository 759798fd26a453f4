// Loads an executable file: copies its sections to newly allocated memory, and relocates them to that address.
#include <algorithm>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "efi/image/pe.h"
#include "efi/memory/memory.h"
#include "efi/security/signature.h"
#include "lib/pe_headers.h"

namespace tarn {
namespace {

constexpr u16 kApplication = 10, kBootServiceDriver = 11, kRuntimeDriver = 12, kRom = 13;

// The size of a section in memory, and how many bytes of that come from the file. The rest is filled with zeros.
u64 memory_size(const PeSection &section) { return section.virtual_size ? section.virtual_size : section.raw_size; }
u64 file_size(const PeSection &section) { return std::min<u64>(section.raw_size, memory_size(section)); }

// Returns 0 if a section refers to data outside the file, or if there are no sections.
u64 image_size(ByteView file, std::span<const PeSection> sections) {
  u64 size = 0;
  for (const PeSection &section : sections) {
    if (!part_of(file, section.raw_position, file_size(section)) && file_size(section)) return 0;
    size = std::max(size, section.virtual_address + memory_size(section));
  }
  return size;
}

void efi_set_code_and_data_type(efi_loaded_image *info, u16 subsystem) {
  switch (subsystem) {
    case kBootServiceDriver:
      info->image_code_type = EFI_BOOT_SERVICES_CODE;
      info->image_data_type = EFI_BOOT_SERVICES_DATA;
      break;
    case kRuntimeDriver:
    case kRom:
      info->image_code_type = EFI_RUNTIME_SERVICES_CODE;
      info->image_data_type = EFI_RUNTIME_SERVICES_DATA;
      break;
    default: log_err(LOGC_EFI, "invalid image type: %u\n", subsystem); [[fallthrough]];
    case kApplication: info->image_code_type = EFI_LOADER_CODE; info->image_data_type = EFI_LOADER_DATA;
  }
}

size_t size_of_headers(const PeHeaders &headers) { return std::max<size_t>(headers.headers_size, headers.end()); }

void copy_headers(ByteView file, const PeHeaders &headers, ByteSpan image) {
  memcpy(image.data(), file.data(), std::min({size_of_headers(headers), file.size(), image.size()}));
}

// Copies the last section first, so that the first one takes precedence where they overlap.
void copy_sections(ByteView file, std::span<const PeSection> sections, ByteSpan image) {
  for (size_t i = sections.size(); i--;) {
    const PeSection &section = sections[i];
    ByteSpan place = image.subspan(section.virtual_address, memory_size(section));
    size_t from_file = file_size(section);
    if (from_file) memcpy(place.data(), file.data() + section.raw_position, from_file);
    memset(place.data() + from_file, 0, place.size() - from_file);
  }
}

bool malformed() {
  log_err(LOGC_EFI, "Not a PE-COFF file\n");
  return false;
}

enum RelocationType : u16 { kAbsolute, kHigh, kLow, kHighLow, kDir64 = 10 };

template <class T>
bool add(ByteSpan image, u64 position, T difference) {
  if (!part_of(image, position, sizeof(T))) return malformed();
  T value;
  memcpy(&value, image.data() + position, sizeof value);
  value = T(value + difference);
  memcpy(image.data() + position, &value, sizeof value);
  return true;
}

bool relocate(ByteSpan image, u64 position, u16 type, u64 delta) {
  switch (type) {
    case kAbsolute: return true;
    case kHigh: return add(image, position, u16(delta >> 16));
    case kLow: return add(image, position, u16(delta));
    case kHighLow: return add(image, position, u32(delta));
    case kDir64: return add(image, position, delta);
    default: log_err(LOGC_EFI, "Unknown Relocation off %x type %x\n", uint(position), type); return false;
  }
}

// The relocation table has a block for each page: the page's address, the size of the block, and a 16-bit entry for
// each location to be relocated.
bool efi_loader_relocate(ByteSpan image, ByteView table, u64 delta) {
  constexpr size_t kHeaderSize = 8;
  for (Reader blocks{table}; blocks.left() >= kHeaderSize;) {
    u32 page = *blocks.take<le32>(), size = *blocks.take<le32>();
    if (!size) return true;
    auto entries = size < kHeaderSize ? std::nullopt : blocks.take(size - kHeaderSize);
    if (!entries) return malformed();
    for (Reader reader{*entries}; auto entry = reader.take<le16>();) {
      if (!relocate(image, u64(page) + (*entry & 0xfff), *entry >> 12, delta)) return false;
    }
  }
  return true;
}

// Relocates the image. The relocation table is part of the loaded image. An image without one isn't changed.
bool adapt_to_address(ByteView file, const PeHeaders &headers, ByteSpan image) {
  u64 delta = reinterpret_cast<u64>(image.data()) - headers.image_base;
  auto directory = read_pe_directory(file, headers, PeHeaders::kRelocations);
  if (!delta || !directory || !directory->size) return true;
  auto table = part_of(image, directory->position, directory->size);
  return table ? efi_loader_relocate(image, *table, delta) : malformed();
}

efi_status_t place_image(efi_loaded_image_obj *handle, ByteView file, const PeHeaders &headers,
                         efi_loaded_image *info) {
  auto sections = pe_sections(file, headers);
  const u64 size = image_size(file, sections);
  if (!headers.has_known_magic()) {
    log_err(LOGC_EFI, "Invalid optional header magic %x\n", headers.magic);
    return EFI_LOAD_ERROR;
  }
  if (headers.entry_point >= size) {  // also if image_size() has failed
    malformed();
    return EFI_LOAD_ERROR;
  }
  efi_set_code_and_data_type(info, headers.subsystem);
  handle->image_type = headers.subsystem;
  void *memory = efi_alloc_aligned_pages(size, info->image_code_type, headers.section_alignment);
  if (!memory) {
    log_err(LOGC_EFI, "Out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  ByteSpan image = bytes_at(memory, size);
  copy_headers(file, headers, image);
  copy_sections(file, sections, image);
  if (!adapt_to_address(file, headers, image)) {
    efi_free_pages(reinterpret_cast<u64>(memory), efi_size_in_pages(size));
    return EFI_LOAD_ERROR;
  }
  flush_cache(reinterpret_cast<ulong>(memory), align_up(size, kCacheLine));
  invalidate_icache_all();
  handle->entry = reinterpret_cast<efi_image_entry>(static_cast<char *>(memory) + headers.entry_point);
  info->image_base = memory;
  info->image_size = size;
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t efi_check_pe(const void *buffer, size_t size, void **nt_header) {
  auto headers = read_pe_headers(bytes_at(buffer, size));
  if (!headers) return EFI_INVALID_PARAMETER;
  if (nt_header) *nt_header = static_cast<char *>(const_cast<void *>(buffer)) + headers->position;
  return EFI_SUCCESS;
}

size_t efi_pe_needed_size(const void *data, size_t size) {
  const ByteView file = bytes_at(data, size);
  const auto headers = read_pe_headers(file);
  if (!headers || efi_secure_boot_enabled()) return size;  // a signature covers the whole file
  u64 end = size_of_headers(*headers);
  for (const PeSection &section : pe_sections(file, *headers))
    end = std::max(end, section.raw_position + file_size(section));
  return std::min<u64>(end, size);
}

efi_status_t efi_load_pe(efi_loaded_image_obj *handle, void *data, size_t size, efi_loaded_image *info) {
  ByteView file = bytes_at(data, size);
  auto headers = read_pe_headers(file);
  if (!headers) {
    malformed();
    return EFI_LOAD_ERROR;
  }
  if (headers->machine != PeHeaders::kArm64) {
    log_err(LOGC_EFI, "Machine type 0x%04x is not supported\n", headers->machine);
    return EFI_LOAD_ERROR;
  }
  if (headers->end() > file.size()) {
    log_err(LOGC_EFI, "Invalid number of sections: %d\n", headers->section_count);
    return EFI_LOAD_ERROR;
  }
  handle->auth_status = EFI_IMAGE_AUTH_PASSED;
  if (efi_secure_boot_enabled() && !efi_image_authenticate(data, size)) {
    handle->auth_status = EFI_IMAGE_AUTH_FAILED;
    log_err(LOGC_EFI, "Image not authenticated\n");
  }
  if (efi_status_t status = place_image(handle, file, *headers, info)) return status;
  return handle->auth_status == EFI_IMAGE_AUTH_PASSED ? EFI_SUCCESS : EFI_SECURITY_VIOLATION;
}

}  // namespace tarn
