// Uses the files of its own volume as boot loaders do. Returns the number of the first step that fails.
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/file_system.h"
#include "efi/api/image.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

constexpr u64 kRead = EFI_FILE_MODE_READ, kWrite = kRead | EFI_FILE_MODE_WRITE, kCreate = kWrite | EFI_FILE_MODE_CREATE;
constexpr size_t kLarge = 300000;

efi_system_table *system;
efi_file_handle *root;

template <class Interface>
Interface *open_protocol(efi_handle_t handle, const efi_guid_t &guid) {
  void *interface = nullptr;
  system->boottime->handle_protocol(handle, &guid, &interface);
  return static_cast<Interface *>(interface);
}

efi_file_handle *open(efi_file_handle *from, const char16_t *name, u64 mode, u64 attributes = 0) {
  efi_file_handle *file = nullptr;
  return from->open(from, &file, name, mode, attributes) ? nullptr : file;
}

bool write(efi_file_handle *file, const void *data, size_t size) {
  size_t done = size;
  return !file->write(file, &done, const_cast<void *>(data)) && done == size;
}

// Makes a directory with a file, which is written in pieces, then changed in the middle and extended.
bool write_large_file() {
  efi_file_handle *folder = open(root, u"EFI\\New Folder", kCreate, EFI_FILE_DIRECTORY);
  if (!folder) return false;
  efi_file_handle *file = open(folder, u"..\\.\\New Folder\\large file.bin", kCreate);
  void *buffer;
  if (!file || system->boottime->allocate_pool(EFI_LOADER_DATA, kLarge, &buffer)) return false;
  auto *bytes = static_cast<u8 *>(buffer);
  for (size_t i = 0; i < kLarge; ++i) bytes[i] = u8('a' + i % 26);
  if (!write(file, bytes, 100000) || !write(file, bytes + 100000, kLarge - 100000)) return false;
  if (file->setpos(file, 150000) || !write(file, "IN THE MIDDLE", 13)) return false;
  if (file->setpos(file, ~u64{0}) || !write(file, "at the end", 10)) return false;
  return !file->flush(file) && !file->close(file) && !folder->close(folder);
}

bool read_it_back() {
  efi_file_handle *file = open(root, u"\\EFI\\NEW FOLDER\\LARGE FILE.BIN", kRead);
  char text[16];
  size_t size = sizeof text;
  if (!file || file->setpos(file, 149999) || file->read(file, &size, text) || size != sizeof text) return false;
  constexpr char expected[] = "fIN THE MIDDLEtu";
  for (size_t i = 0; i < sizeof text; ++i) {
    if (text[i] != expected[i]) return false;
  }
  size = sizeof text;
  if (file->setpos(file, kLarge + 10) || file->read(file, &size, text) || size) return false;
  size = 1;
  return file->write(file, &size, text) == EFI_ACCESS_DENIED && !file->close(file);
}

bool delete_file() {
  efi_file_handle *file = open(root, u"old.txt", kWrite);
  return file && file->delete_(file) == EFI_SUCCESS && !open(root, u"old.txt", kRead);
}

// Files must be found by the names that the directory lists, whatever characters these have.
bool delete_foreign_names() {
  efi_file_handle *folder = open(root, u"foreign", kRead);
  for (int deleted = 0; folder;) {
    alignas(8) u8 buffer[512];
    size_t size = sizeof buffer;
    if (folder->read(folder, &size, buffer)) return false;
    if (!size) return deleted == 2;
    auto *info = reinterpret_cast<efi_file_info *>(buffer);
    if (info->attribute & EFI_FILE_DIRECTORY) continue;
    efi_file_handle *file = open(folder, info->file_name, kWrite);
    if (!file || file->delete_(file) != EFI_SUCCESS) return false;
    ++deleted;
  }
  return false;
}

// Blanks and dots at the end of a name are ignored.
bool write_behind_the_end() {
  efi_file_handle *file = open(root, u"\u00dcbung. . ", kCreate);
  // Writing at 1 TiB must fail, without filling the volume up to there.
  return file && write(file, "ab", 2) && !file->setpos(file, 1ull << 40) && !write(file, "c", 1) &&
         !file->setpos(file, 100000) && write(file, "c", 1) && !file->close(file);
}

bool refuse_what_is_not_there() {
  return !open(root, u"..\\a.txt", kRead) && !open(root, u"missing\\file.txt", kCreate) &&
         !open(root, u"missing.txt", kWrite);
}

// Prints the names in the root directory.
bool list() {
  for (;;) {
    alignas(8) u8 buffer[512];
    size_t size = 8;
    efi_status_t status = root->read(root, &size, buffer);  // too small: the entry must not be skipped
    if (!status) return size == 0;
    if (status != EFI_BUFFER_TOO_SMALL || size > sizeof buffer || root->read(root, &size, buffer)) return false;
    auto *info = reinterpret_cast<efi_file_info *>(buffer);
    system->con_out->output_string(system->con_out, info->attribute & EFI_FILE_DIRECTORY ? u"folder " : u"file ");
    system->con_out->output_string(system->con_out, info->file_name);
    system->con_out->output_string(system->con_out, u"\r\n");
  }
}

// Runs the steps until one fails, and adds the number of those that succeed to `number`.
template <auto... steps>
bool pass_all(efi_status_t &number) {
  return ((steps() && ++number) && ...);
}

}  // namespace

extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system_table) {
  system = system_table;
  auto *info = open_protocol<efi_loaded_image>(image, efi_guid_loaded_image);
  auto *volume =
      open_protocol<efi_simple_file_system_protocol>(info->device_handle, efi_simple_file_system_protocol_guid);
  if (!volume || volume->open_volume(volume, &root)) return EFI_ERROR_BIT | 1;
  efi_status_t number = EFI_ERROR_BIT | 2;
  return pass_all<write_large_file, read_it_back, delete_file, delete_foreign_names, write_behind_the_end,
                  refuse_what_is_not_there, list>(number)
             ? root->close(root)
             : number;
}
