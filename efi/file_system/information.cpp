// Information about files and volumes for applications, which can't change it.
#include <cstring>

#include "common/text/charset.h"
#include "efi/file_system/file.h"

namespace tarn {
namespace {

// Clears the buffer. If it is too small, returns false and stores the needed size in `*buffer_size`.
bool take_room(size_t needed, size_t *buffer_size, void *buffer) {
  // On success `*buffer_size` is left as it was. A caller may probe with a size of 0 and a null
  // buffer, because each needed size here is above 0, so the buffer isn't touched.
  if (*buffer_size < needed) {
    *buffer_size = needed;
    return false;
  }
  memset(buffer, 0, needed);
  return true;
}

efi_status_t file_information(file_handle *file, size_t *buffer_size, void *buffer) {
  // The root's path is the empty string, so its name is empty and takes only the terminator.
  const char *name = path_basename(file->path.get());
  // The name's length is in UTF-16 units, so "boot" adds 2 * (4 + 1) = 10 bytes to the structure.
  size_t needed = sizeof(efi_file_info) + 2 * (utf16_length(name, file->fs->names) + 1);
  if (!take_room(needed, buffer_size, buffer)) return EFI_BUFFER_TOO_SMALL;
  // This opens the volume, so it comes after the check of the buffer: a mere probe for the size
  // needs no access to the disk.
  auto size = file->isdir ? 0 : file->size();  // directories have none
  if (!size) return size.error();
  auto *info = static_cast<efi_file_info *>(buffer);
  info->size = needed;
  info->file_size = info->physical_size = u64(*size);
  info->attribute = file->isdir ? EFI_FILE_DIRECTORY : 0;
  to_utf16(info->file_name, name, file->fs->names);
  return EFI_SUCCESS;
}

efi_status_t volume_information(const file_system &fs, size_t *buffer_size, void *buffer) {
  // `desc` is null once the disk is gone, and both lookups below depend on it.
  if (!fs.desc) return EFI_NO_MEDIA;
  disk_partition part;
  int found = fs.part > 0 ? part_get_info(fs.desc, fs.part, &part) : part_get_info_whole_disk(fs.desc, &part);
  if (found < 0) return EFI_DEVICE_ERROR;
  constexpr size_t kNeeded = 42;  // with an empty label
  if (!take_room(kNeeded, buffer_size, buffer)) return EFI_BUFFER_TOO_SMALL;
  auto *info = static_cast<efi_file_system_info *>(buffer);
  info->size = kNeeded;
  // In bytes: a partition of 2048 blocks of 512 bytes gives 1048576.
  info->volume_size = info->free_space = part.size * part.blksz;
  info->block_size = u32(part.blksz);
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t efi_file_getinfo(efi_file_handle *self, const efi_guid_t *info_type, size_t *buffer_size, void *buffer) {
  // A null buffer is accepted only together with a size of 0, which asks for the needed size.
  if (!self || !info_type || !buffer_size || (*buffer_size && !buffer)) return EFI_INVALID_PARAMETER;
  file_handle *file = to_fh(self);
  if (*info_type == efi_file_info_guid) return file_information(file, buffer_size, buffer);
  if (*info_type == efi_file_system_info_guid) return volume_information(*file->fs, buffer_size, buffer);
  if (*info_type != efi_system_volume_label_id) return EFI_UNSUPPORTED;
  // The label is reported as empty. Its terminator is the zero that take_room() has already
  // written.
  return take_room(sizeof(char16_t), buffer_size, buffer) ? EFI_SUCCESS : EFI_BUFFER_TOO_SMALL;
}

// Nothing is stored. The call succeeds only if the name, the directory flag and the size that are
// passed in match the file as it is, so an application that writes back what it has read gets no
// error.
efi_status_t efi_file_setinfo(efi_file_handle *self, const efi_guid_t *info_type, size_t buffer_size, void *buffer) {
  if (!self || !info_type || !buffer) return EFI_INVALID_PARAMETER;
  if (*info_type != efi_file_info_guid) return EFI_UNSUPPORTED;
  const auto *info = static_cast<const efi_file_info *>(buffer);
  constexpr size_t kSmallest = sizeof(efi_file_info) + sizeof(char16_t);
  // The first comparison must come first: it ensures that `info->size` lies within the buffer
  // before it is read.
  if (buffer_size < kSmallest || buffer_size < info->size) return EFI_BAD_BUFFER_SIZE;
  file_handle *file = to_fh(self);
  // The units that fit after the fixed part, including the terminator. With 8 bytes left, `room`
  // is 4 and the name may have 3 units.
  size_t room = (buffer_size - sizeof(efi_file_info)) / sizeof(char16_t);
  // No terminator was found within the buffer. The conversions below run without a limit, so they
  // depend on this check.
  if (u16_strnlen(info->file_name, room) == room) return EFI_BAD_BUFFER_SIZE;
  // Sized for UTF-8, which is also enough for Latin-1, where a character never takes more bytes
  // than in UTF-8.
  auto name = HeapPtr<char>::zeroed(utf16_utf8_strnlen(info->file_name, SIZE_MAX) + 1);
  if (!name) return EFI_OUT_OF_RESOURCES;
  // from_utf16() moves the pointer it is given, so it gets a copy and `name` keeps the start.
  char *end = name.get();
  from_utf16(&end, info->file_name, file->fs->names);
  bool directory = info->attribute & EFI_FILE_DIRECTORY;
  if (directory != file->isdir || strcmp(name.get(), path_basename(file->path.get()))) return EFI_ACCESS_DENIED;
  // A directory counts as 0 bytes, as in file_information(), so a size read there compares equal
  // here.
  auto size = file->isdir ? 0 : file->size();
  if (!size) return size.error();
  return info->file_size == u64(*size) ? EFI_SUCCESS : EFI_ACCESS_DENIED;
}

}  // namespace tarn
