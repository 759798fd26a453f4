// Reading and writing files, and listing directories.
#include <algorithm>
#include <cstring>

#include "common/dma/dma.h"
#include "common/text/charset.h"
#include "efi/file_system/file.h"

namespace tarn {
namespace {

efi_status_t file_read(file_handle *file, size_t *buffer_size, void *buffer) {
  if (!buffer) return EFI_INVALID_PARAMETER;
  loff_t size, done;
  if (!*buffer_size) return EFI_SUCCESS;
  if (file->size(&size) != EFI_SUCCESS || file->offset > size) return EFI_DEVICE_ERROR;
  loff_t wanted = std::min<loff_t>(s64(std::min<size_t>(*buffer_size, INT64_MAX)), size - file->offset);
  done = 0;  // a length of 0 would read the whole file
  if (wanted &&
      (!file->fs->select() || fs_read(file->path.get(), reinterpret_cast<ulong>(buffer), file->offset, wanted, &done)))
    return EFI_DEVICE_ERROR;
  *buffer_size = size_t(done);
  file->offset += done;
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

// The next entry; null at the end.
efi_status_t next_entry(file_handle *directory) {
  if (!directory->dirs) {
    const char *path = *directory->path.get() ? directory->path.get() : "/";
    if (directory->fs->select()) directory->dirs = fs_opendir(path);
    if (!directory->dirs) return EFI_DEVICE_ERROR;
  }
  if (!directory->dent) directory->dent = fs_readdir(directory->dirs);
  return EFI_SUCCESS;
}

efi_status_t dir_read(file_handle *directory, size_t *buffer_size, void *buffer) {
  if (efi_status_t status = next_entry(directory)) return status;
  const fs_dirent *entry = directory->dent;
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
  directory->dent = nullptr;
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

// The file systems leave no holes, and end a file where a write ends. So zeros up to the new data, and what lies behind
// them, are written along: all in one go, after which the file has changed as a whole or not at all.
struct WholeChange {
  HeapPtr<std::byte> data;  // null: the new data alone
  loff_t start;
  size_t size;
};
efi_status_t add_surroundings(file_handle *file, const void *buffer, WholeChange *change) {
  loff_t old_size, done, end = change->start + loff_t(change->size);
  if (file->size(&old_size) != EFI_SUCCESS) return EFI_DEVICE_ERROR;
  const size_t gap = size_t(std::max<loff_t>(change->start - old_size, 0)), behind = gap + change->size;
  const size_t tail = size_t(std::max<loff_t>(old_size - end, 0));
  if (!gap && !tail) return EFI_SUCCESS;
  change->data = dma_buffer<std::byte>(behind + tail);
  std::byte *data = change->data.get();
  if (!data) return EFI_OUT_OF_RESOURCES;
  memset(data, 0, gap);
  memcpy(data + gap, buffer, change->size);
  if (tail && (!file->fs->select() ||
               fs_read(file->path.get(), reinterpret_cast<ulong>(data + behind), end, loff_t(tail), &done) ||
               size_t(done) != tail))
    return EFI_DEVICE_ERROR;
  change->start -= loff_t(gap);
  change->size = behind + tail;
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t file_handle::size(loff_t *size) const {
  return fs->select() && !fs_size(path.get(), size) ? EFI_SUCCESS : EFI_DEVICE_ERROR;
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
  WholeChange change = {{}, file->offset, *buffer_size};
  if (efi_status_t status = add_surroundings(file, buffer, &change)) return status;
  const void *source = change.data ? change.data.get() : buffer;
  loff_t done;
  if (!file->fs->select() ||
      fs_write(file->path.get(), reinterpret_cast<ulong>(source), change.start, loff_t(change.size), &done) ||
      size_t(done) != change.size)
    return EFI_DEVICE_ERROR;
  file->offset += s64(*buffer_size);
  return EFI_SUCCESS;
}

}  // namespace tarn
