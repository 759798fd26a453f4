// Reading and writing files, and listing directories.
#include <algorithm>
#include <cstring>

#include "common/dma/dma.h"
#include "common/text/charset.h"
#include "efi/file_system/file.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

efi_status_t file_read(file_handle *file, size_t *buffer_size, void *buffer) {
  if (!buffer) return EFI_INVALID_PARAMETER;
  if (!*buffer_size) return EFI_SUCCESS;
  auto volume = file->fs->open();
  if (!volume) return EFI_DEVICE_ERROR;
  auto size = volume->size(file->path.get());
  u64 offset = u64(file->offset);
  if (!size || offset > *size) return EFI_DEVICE_ERROR;
  size_t done = 0;
  if (offset < *size) {
    auto result = volume->read(file->path.get(), bytes_at(buffer, *buffer_size), offset);
    if (!result) return EFI_DEVICE_ERROR;
    done = *result;
  }
  *buffer_size = done;
  file->offset += s64(done);
  return EFI_SUCCESS;
}

efi_time rtc2efi(const rtc_time &time) {
  return {.year = u16(time.tm_year),
          .month = u8(time.tm_mon),
          .day = u8(time.tm_mday),
          .hour = u8(time.tm_hour),
          .minute = u8(time.tm_min),
          .second = u8(time.tm_sec)};
}

// Reads the next entry, unless the application hasn't received the last one yet. `directory->entry` is null at the end.
efi_status_t next_entry(file_handle *directory) {
  if (!directory->fs->desc) return EFI_DEVICE_ERROR;  // the disk is gone, so `entries` must not be used any more
  if (!directory->entries) {
    auto volume = directory->fs->open();
    if (!volume) return EFI_DEVICE_ERROR;
    auto entries = volume->open_directory(*directory->path.get() ? directory->path.get() : "/");
    if (!entries) return EFI_DEVICE_ERROR;
    directory->entries.emplace(std::move(*entries));
  }
  if (directory->entry) return EFI_SUCCESS;
  auto entry = directory->entries->next();
  if (!entry) return EFI_DEVICE_ERROR;
  directory->entry = *entry;
  return EFI_SUCCESS;
}

efi_status_t dir_read(file_handle *directory, size_t *buffer_size, void *buffer) {
  if (efi_status_t status = next_entry(directory)) return status;
  const fs_dirent *entry = directory->entry;
  if (!entry) {
    *buffer_size = 0;
    return EFI_SUCCESS;
  }
  size_t needed = sizeof(efi_file_info) + 2 * (utf16_length(entry->name, directory->fs->names) + 1);
  if (*buffer_size < needed) {
    *buffer_size = needed;
    return EFI_BUFFER_TOO_SMALL;
  }
  if (!buffer) return EFI_INVALID_PARAMETER;
  directory->entry = nullptr;
  *buffer_size = needed;
  memset(buffer, 0, needed);
  auto *info = static_cast<efi_file_info *>(buffer);
  info->size = needed;
  info->file_size = info->physical_size = u64(entry->size);
  info->attribute = entry->attr | (entry->type == FS_DT_DIR ? EFI_FILE_DIRECTORY : 0);
  info->create_time = rtc2efi(entry->create_time);
  info->last_access_time = rtc2efi(entry->access_time);
  info->modification_time = rtc2efi(entry->change_time);
  to_utf16(info->file_name, entry->name, directory->fs->names);
  directory->offset++;
  return EFI_SUCCESS;
}

// Overwrites or extends the file from `start` on. Any data after the written part is kept.
int write_into(fs::Volume &volume, const char *path, ByteView data, u64 start) {
  auto size = volume.size(path);
  if (!size) return size.error();
  // A whole small file is overwritten in place, too: systemd-boot does so at each start, and moving the file would
  // damage the volume if a hibernated system has it mounted. A larger one is replaced, so that a power cut can't damage
  // it.
  constexpr size_t kSmall = 512;
  const u64 end = start + data.size();
  if (end < *size) return volume.patch(path, data, start);
  if (end == *size && end <= kSmall && !volume.patch(path, data, start)) return 0;  // fails if its clusters are damaged
  if (start <= *size) return volume.write(path, data, start);
  // Writing can't leave holes, so the gap before the data is filled with zeros.
  const size_t gap = start - *size, length = gap + data.size();
  auto whole = dma_buffer<std::byte>(length);
  if (!whole) return -ENOMEM;
  memset(whole.get(), 0, gap);
  memcpy(&whole[gap], data.data(), data.size());
  return volume.write(path, {whole.get(), length}, *size);
}

}  // namespace

std::expected<s64, efi_status_t> file_handle::size() const {
  auto volume = fs->open();
  auto size = volume ? volume->size(path.get()) : std::unexpected{volume.error()};
  if (!size) return std::unexpected{EFI_DEVICE_ERROR};
  return s64(*size);
}

efi_status_t efi_file_read_int(efi_file_handle *self, size_t *buffer_size, void *buffer) {
  if (!self || !buffer_size) return EFI_INVALID_PARAMETER;
  file_handle *file = to_fh(self);
  return file->isdir ? dir_read(file, buffer_size, buffer) : file_read(file, buffer_size, buffer);
}

efi_status_t efi_file_write_int(efi_file_handle *self, size_t *buffer_size, const void *buffer) {
  if (!self || !buffer_size || !buffer) return EFI_INVALID_PARAMETER;
  file_handle *file = to_fh(self);
  if (file->isdir) return EFI_UNSUPPORTED;
  if (!file->writable()) return EFI_ACCESS_DENIED;
  if (!*buffer_size) return EFI_SUCCESS;
  if (*buffer_size > size_t(INT64_MAX - file->offset)) return EFI_DEVICE_ERROR;
  auto volume = file->fs->open();
  if (!volume) return EFI_DEVICE_ERROR;
  if (write_into(*volume, file->path.get(), bytes_at(buffer, *buffer_size), u64(file->offset))) return EFI_DEVICE_ERROR;
  file->offset += s64(*buffer_size);
  return EFI_SUCCESS;
}

}  // namespace tarn
