// Volumes and files for applications: opening and closing them, positions, and the protocol's table of functions.
#include "efi/file_system/file.h"

#include <cstring>

#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/file_system/file_system.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Offers a volume's files to applications through the UEFI file protocols. Opening a volume yields
// a handle for its root, and each further handle is opened relative to an existing one, with a
// resolved path of its own. Handles share their volume's file_system, which counts them, so its
// memory is freed only when none is open. The volume is reached anew through that structure for
// each lookup or deletion. The loader's own helpers at the end call the same protocol tables as
// applications do.
extern const efi_file_handle efi_file_handle_protocol;

// Takes over `path`. A null path, as from a failed allocation, gives a null handle, so callers
// need only one check. The volume's count rises only once the handle exists.
ObjectPtr<file_handle> new_handle_for(file_system *fs, HeapPtr<char> path) {
  auto file = path ? ObjectPtr<file_handle>::create() : ObjectPtr<file_handle>{};
  if (!file) return file;
  file->base = efi_file_handle_protocol;
  file->fs = fs;
  fs->open_files++;
  file->path = std::move(path);
  return file;
}

bool create(fs::Volume &volume, const char *path, u64 attributes) {
  // Both functions return 0 on success, hence the negation. Writing no data creates an empty file.
  return !(attributes & EFI_FILE_DIRECTORY ? volume.make_directory(path) : volume.write(path, {}));
}

// Whether the file or directory exists. Creates it if the open mode says so.
bool find_or_create(file_handle *file, u64 attributes) {
  const char *path = file->path.get();
  // An empty path is the root, which always exists and needs no access to the medium.
  file->isdir = !*path;
  if (file->isdir) return true;
  auto volume = file->fs->open();
  if (!volume) return false;
  file->isdir = volume->open_directory(path).has_value();  // in some file systems, size() fails for directories
  if (file->isdir) return true;
  auto size = volume->size(path);
  if (size) return true;
  // Only a definite "not found" may lead to creation, because writing the empty file could
  // otherwise wipe one that exists.
  if (size.error() != -ENOENT) return false;  // the file may exist, but be unreadable
  // An existing entry keeps its own kind; the attributes decide only for a new one. Opening an
  // existing directory with a create mode but without EFI_FILE_DIRECTORY therefore still gives a
  // directory.
  file->isdir = attributes & EFI_FILE_DIRECTORY;
  return file->open_mode & EFI_FILE_MODE_CREATE && create(*volume, path, attributes);
}

efi_file_handle *file_open(file_handle *parent, const char16_t *name, u64 open_mode, u64 attributes) {
  auto file = new_handle_for(parent->fs, resolve_path(parent->path.get(), name, parent->fs->names));
  if (!file) return nullptr;
  // Must be set before find_or_create, which looks in it for the permission to create.
  file->open_mode = open_mode;
  // Releases the handle to the application only on success. Otherwise the ObjectPtr still owns it
  // and disposes of it here.
  return find_or_create(file.get(), attributes) ? &file.release()->base : nullptr;
}

efi_status_t efi_file_open_int(efi_file_handle *self, efi_file_handle **new_handle, const char16_t *name, u64 open_mode,
                               u64 attributes) {
  constexpr u64 kReadWrite = EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE, kCreate = kReadWrite | EFI_FILE_MODE_CREATE;
  constexpr u64 kForNewFiles = EFI_FILE_HIDDEN | EFI_FILE_SYSTEM | EFI_FILE_DIRECTORY | EFI_FILE_ARCHIVE;
  if (!self || !new_handle || !name) return EFI_INVALID_PARAMETER;
  // Just these three combinations are valid: writing without reading is refused, and so is
  // creating without both.
  if (open_mode != EFI_FILE_MODE_READ && open_mode != kReadWrite && open_mode != kCreate) return EFI_INVALID_PARAMETER;
  // Attributes matter only for new files, so the other modes ignore them, even unknown bits.
  if (open_mode == kCreate && attributes & ~kForNewFiles) return EFI_INVALID_PARAMETER;
  *new_handle = file_open(to_fh(self), name, open_mode, attributes);
  return *new_handle ? EFI_SUCCESS : EFI_NOT_FOUND;
}

efi_status_t efi_file_close(efi_file_handle *self) {
  // The temporary owner ends with this statement and takes the handle with it, so `self` is
  // invalid afterwards.
  ObjectPtr<file_handle>{to_fh(self)};
  return EFI_SUCCESS;
}

efi_status_t efi_file_delete(efi_file_handle *self) {
  // The handle is closed on every way out, as UEFI demands for deletion. That is why a failure is
  // only a warning: the caller must not use or close the handle again in either case.
  ObjectPtr<file_handle> file{to_fh(self)};
  file->rewind();
  auto volume = file->fs->open();
  return volume && !volume->remove(file->path.get()) ? EFI_SUCCESS : EFI_WARN_DELETE_FAILURE;
}

efi_status_t efi_file_getpos(efi_file_handle *self, u64 *position) {
  if (!self || !position) return EFI_INVALID_PARAMETER;
  if (to_fh(self)->isdir) return EFI_UNSUPPORTED;
  *position = u64(to_fh(self)->offset);
  return EFI_SUCCESS;
}

efi_status_t efi_file_setpos_int(efi_file_handle *self, u64 position) {
  constexpr u64 kEnd = ~u64{0};
  if (!self) return EFI_INVALID_PARAMETER;
  file_handle *file = to_fh(self);
  if (file->isdir) {
    // Directories can only be rewound. The value for "end of file" is refused for them too,
    // because this comes before the check for it.
    if (position) return EFI_UNSUPPORTED;
    file->rewind();
    return EFI_SUCCESS;
  }
  if (position == kEnd) {
    auto size = file->size();
    // If the size can't be found, the old position stays.
    if (size) file->offset = *size;
    return size ? EFI_SUCCESS : size.error();
  }
  // Offsets are signed, so 2^63 and above don't fit. Positions beyond the end of the file are
  // accepted here.
  if (position > u64(INT64_MAX)) return EFI_UNSUPPORTED;
  file->offset = s64(position);
  return EFI_SUCCESS;
}

efi_status_t efi_file_flush(efi_file_handle *self) {
  if (!self) return EFI_INVALID_PARAMETER;
  return to_fh(self)->writable() ? EFI_SUCCESS : EFI_ACCESS_DENIED;  // every write has already reached the medium
}

// --- The asynchronous forms, which finish at once and signal the token's event ---

efi_status_t completed(efi_file_io_token *token, efi_status_t status) {
  // A failure is returned directly and its event isn't signalled, so callers must not wait for it.
  // Without an event, the call is simply synchronous.
  if (status != EFI_SUCCESS || !token->event) return status;
  // Set before the signal, because the event's notification function may read it.
  token->status = EFI_SUCCESS;
  efi_signal_event(token->event);
  return EFI_SUCCESS;
}

efi_status_t efi_file_open_ex(efi_file_handle *self, efi_file_handle **new_handle, const char16_t *name, u64 open_mode,
                              u64 attributes, efi_file_io_token *token) {
  if (!token) return EFI_INVALID_PARAMETER;
  return completed(token, efi_file_open_int(self, new_handle, name, open_mode, attributes));
}
efi_status_t efi_file_read_ex(efi_file_handle *self, efi_file_io_token *token) {
  if (!token) return EFI_INVALID_PARAMETER;
  // The count goes straight into the token, where the application finds the number of bytes after
  // the event.
  return completed(token, efi_file_read_int(self, &token->buffer_size, token->buffer));
}
efi_status_t efi_file_write_ex(efi_file_handle *self, efi_file_io_token *token) {
  if (!token) return EFI_INVALID_PARAMETER;
  return completed(token, efi_file_write_int(self, &token->buffer_size, token->buffer));
}
efi_status_t efi_file_flush_ex(efi_file_handle *self, efi_file_io_token *token) {
  if (!token) return EFI_INVALID_PARAMETER;
  return completed(token, efi_file_flush(self));
}

efi_status_t efi_file_write(efi_file_handle *self, size_t *buffer_size, void *buffer) {
  return efi_file_write_int(self, buffer_size, buffer);
}

// Copied into each handle by new_handle_for. Revision 2 tells applications that the asynchronous
// functions at the end are present.
constexpr efi_file_handle efi_file_handle_protocol = {
    .rev = EFI_FILE_PROTOCOL_REVISION2,
    .open = efi_service<efi_file_open_int>,
    .close = efi_service<efi_file_close>,
    .delete_ = efi_service<efi_file_delete>,
    .read = efi_service<efi_file_read_int>,
    .write = efi_service<efi_file_write>,
    .getpos = efi_service<efi_file_getpos>,
    .setpos = efi_service<efi_file_setpos_int>,
    .getinfo = efi_service<efi_file_getinfo>,
    .setinfo = efi_service<efi_file_setinfo>,
    .flush = efi_service<efi_file_flush>,
    .open_ex = efi_service<efi_file_open_ex>,
    .read_ex = efi_service<efi_file_read_ex>,
    .write_ex = efi_service<efi_file_write_ex>,
    .flush_ex = efi_service<efi_file_flush_ex>,
};

efi_status_t efi_open_volume(efi_simple_file_system_protocol *self, efi_file_handle **root) {
  if (!self || !root) return EFI_INVALID_PARAMETER;
  auto *fs = reinterpret_cast<file_system *>(self);
  // efi_end_simple_file_system has cleared it: the disk is gone, but an application may still hold
  // the protocol.
  if (!fs->desc) return EFI_NO_MEDIA;
  auto volume = fs->open();
  // Must be settled before any file is opened, because file_open resolves names with it. If the
  // volume can't be opened, the root handle is still made, with UTF-8 names.
  fs->names = volume && volume->type() == FS_TYPE_FAT ? NameForm::latin1 : NameForm::utf8;
  // One zeroed character is the empty path, which stands for the root.
  auto file = new_handle_for(fs, HeapPtr<char>::zeroed());
  if (file) file->isdir = true;
  *root = file ? &file.release()->base : nullptr;
  return *root ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

// The name in a file path node, where it may be unterminated and unaligned.
HeapPtr<char16_t> name_of(const efi_device_path *node) {
  // The node's length includes its 4-byte header. A length of 11 leaves 7 bytes: 4 characters are
  // allocated, 6 bytes are copied as 3 characters, and the last one stays zero as the terminator.
  // The caller ensures that the length exceeds the header.
  size_t size = node->length - sizeof *node;
  auto name = HeapPtr<char16_t>::zeroed(size / sizeof(char16_t) + 1);
  if (name) memcpy(name.get(), node + 1, size & ~size_t{1});
  return name;
}

// Opens the next file or directory of a path, and closes `file`, which contains it.
efi_file_handle *open_next(efi_file_handle *file, const efi_device_path *node) {
  efi_file_handle *next = nullptr;
  if (!efi_dp_is(node, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH)) {
    printf("bad file path!\n");
  } else if (node->length > sizeof *node) {
    HeapPtr<char16_t> name = name_of(node);
    if (name && efi_call(file->open, file, &next, static_cast<const char16_t *>(name.get()), EFI_FILE_MODE_READ,
                         u64{0}) != EFI_SUCCESS)
      next = nullptr;
  }
  // Closed after success and failure alike, so the caller holds one handle at most. The next one
  // has its own full path and doesn't need its parent.
  efi_call(file->close, file);
  return next;
}

}  // namespace

efi_status_t efi_create_simple_file_system(blk_desc *desc, int part, efi_device_path *dp,
                                           efi_simple_file_system_protocol **fsp) {
  // Zeroed, so the count of open files starts at 0. The caller owns the result until
  // efi_free_simple_file_system returns true.
  auto fs = HeapPtr<file_system>::zeroed();
  if (!fs) return EFI_OUT_OF_RESOURCES;
  fs->base = {EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_REVISION, efi_service<efi_open_volume>};
  fs->dp = dp;
  fs->desc = desc;
  fs->part = part;
  *fsp = &fs.release()->base;
  return EFI_SUCCESS;
}

void efi_end_simple_file_system(efi_simple_file_system_protocol *volume) {
  reinterpret_cast<file_system *>(volume)->desc = nullptr;
}

bool efi_free_simple_file_system(efi_simple_file_system_protocol *volume) {
  // Open handles still point to the structure. On false nothing was freed, and the caller has to
  // try again after they are closed.
  if (reinterpret_cast<file_system *>(volume)->open_files) return false;
  free(volume);
  return true;
}

efi_file_handle *efi_file_from_path(efi_device_path *fp) {
  efi_simple_file_system_protocol *volume = efi_fs_from_path(fp);
  efi_file_handle *file;
  if (!volume || efi_call(volume->open_volume, volume, &file) != EFI_SUCCESS) return nullptr;
  // Skips the nodes that lead to the partition. For a path with the file nodes "\EFI" and
  // "boot.efi", the loop below opens the first from the root and the second from the first.
  // Without file nodes, the result is the root itself.
  const efi_device_path *node = fp;
  while (node && !efi_dp_is_end(node) &&
         !efi_dp_is(node, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH))
    node = efi_dp_next(node);
  for (; file && node && !efi_dp_is_end(node); node = efi_dp_next(node)) file = open_next(file, node);
  return file;
}

efi_status_t efi_file_size(efi_file_handle *fh, u64 *size) {
  *size = 0;
  size_t needed = 0;
  // The information ends with the file's name, so its size varies. A call without a buffer must
  // fail in just this way and put the size into `needed`; any other result, even success, counts
  // as an error.
  if (efi_call(fh->getinfo, fh, &efi_file_info_guid, &needed, static_cast<void *>(nullptr)) != EFI_BUFFER_TOO_SMALL)
    return EFI_DEVICE_ERROR;
  auto buffer = HeapPtr<u8>::zeroed(needed);
  if (!buffer) return EFI_OUT_OF_RESOURCES;
  void *info = buffer.get();
  efi_status_t status = efi_call(fh->getinfo, fh, &efi_file_info_guid, &needed, info);
  if (status == EFI_SUCCESS) *size = static_cast<efi_file_info *>(info)->file_size;
  return status;
}

}  // namespace tarn
