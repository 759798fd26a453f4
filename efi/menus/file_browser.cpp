/*
 * Lets the user pick a file in two nested steps: a menu of volumes, then a menu for each directory
 * entered, until an entry that is not a directory is chosen. The path grows in a Path object and
 * is opened afresh from the volume's root for each menu. EFI_ABORTED from the inner step leads
 * back to the volumes, while from the volume menu it goes to the caller. The caller's structure is
 * written only when both steps have succeeded.
 */
#include "efi/menus/file_browser.h"

#include <algorithm>
#include <cstring>

#include "common/text/charset.h"
#include "efi/api/block_io.h"
#include "efi/api/file_system.h"
#include "efi/core/bracket.h"
#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/menus/menu.h"

namespace tarn {
namespace {

// Also the lowest bit of an entry's value in the menu, so it has to stay 1.
constexpr u32 kDirectory = 1;

class OpenFile {
 public:
  OpenFile() = default;
  OpenFile(const OpenFile &) = delete;
  // A null `file` means there is nothing to close, so whoever opens a file must reset it to null
  // on failure.
  ~OpenFile() {
    if (file) efi_call(file->close, file);
  }
  efi_file_handle *file = nullptr;
};

struct Name {
  char *text;
  u32 kind;
};
// Owns the texts: they are freed with the list, whether or not the directory could be read to its
// end.
struct Names {
  GrowingArray<Name> list;
  ~Names() {
    for (Name &name : list) free(name.text);
  }
};

// Converts the name to UTF-8, and appends a backslash if it is a directory's.
char *display_name(const efi_file_info &info, bool directory) {
  char *text = utf16_utf8_strdup(info.file_name, 1);
  // strcat writes one byte more than the name itself takes, so the copy needs that byte to spare.
  if (text && directory) strcat(text, "\\");
  return text;
}

efi_status_t read_directory(efi_file_handle *directory, Names *names) {
  // An entry has a fixed part followed by its name, for which the 1024 extra bytes are meant.
  alignas(efi_file_info) u8 buffer[sizeof(efi_file_info) + 1024];
  while (true) {
    // The read call replaces the size with the number of bytes it delivered, so it is set again
    // for each entry. Success with size 0 marks the end of the directory.
    size_t size = sizeof buffer;
    efi_status_t status = efi_call(directory->read, directory, &size, static_cast<void *>(buffer));
    if (status != EFI_SUCCESS || !size) return status;
    const auto &info = *reinterpret_cast<const efi_file_info *>(buffer);
    if (!u16_strcmp(info.file_name, u".")) continue;
    bool is_directory = info.attribute & EFI_FILE_DIRECTORY;
    char *text = display_name(info, is_directory);
    // The list owns the text only after add() has succeeded. Until then it must be freed here, and
    // free() accepts null.
    if (!text || !names->list.add({text, is_directory ? kDirectory : 0})) {
      free(text);
      return EFI_OUT_OF_RESOURCES;
    }
  }
}

// The current path, in which each directory ends with a backslash.
class Path {
 public:
  const char16_t *text() const { return text_; }
  bool enter(const char *name) {
    if (!strcmp(name, "..\\")) return leave(), true;
    size_t length = u16_strlen(text_);
    // ">=" leaves room for the terminator: after 500 units, a name of 11 still fits (511), but one
    // of 12 is refused.
    if (length + utf8_utf16_strnlen(name, SIZE_MAX) >= EFICONFIG_FILE_PATH_MAX) return false;
    char16_t *end = text_ + length;
    utf8_utf16_strcpy(&end, name);
    return true;
  }

 private:
  void leave() {
    // For "a\b\", the length goes from 4 to 3, then the loop stops at 2, behind the backslash of
    // "a\". An empty path stays empty.
    size_t length = u16_strlen(text_);
    if (length) length--;  // the backslash of the directory itself
    while (length && text_[length - 1] != '\\') length--;
    text_[length] = 0;
  }
  char16_t text_[EFICONFIG_FILE_PATH_MAX] = {};
};

efi_status_t list_directory(efi_file_handle *root, const Path &path, Menu *menu) {
  OpenFile directory;
  // Path represents the root by an empty text, but opening it takes a name.
  const char16_t *name = *path.text() ? path.text() : u"\\";
  Names names;
  efi_status_t status = efi_call(root->open, root, &directory.file, name, EFI_FILE_MODE_READ, u64{0});
  if (status != EFI_SUCCESS) directory.file = nullptr;
  else status = read_directory(directory.file, &names);
  if (status != EFI_SUCCESS) {
    eficonfig_print_msg("Reading volume failed!");
    return EFI_ABORTED;
  }
  // Must come before the menu is filled, because the values below contain positions in the sorted
  // list.
  std::sort(names.list.begin(), names.list.end(),
            [](const Name &a, const Name &b) { return strcasecmp(a.text, b.text) < 0; });
  // A value is the position shifted left by one, plus the directory bit: a directory at position 2
  // gets 2 << 1 | 1 = 5. The caller gets the position back with 5 >> 1 and the kind with 5 & 1.
  for (const Name &entry : names.list)
    if (!menu->add(entry.text, u32(&entry - names.list.begin()) << 1 | entry.kind)) return EFI_OUT_OF_RESOURCES;
  return menu->add("Quit") ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

// Returns EFI_ABORTED for going back to the list of volumes.
efi_status_t eficonfig_select_file(efi_simple_file_system_protocol *volume, Path *path) {
  OpenFile root;
  if (efi_status_t status = efi_call(volume->open_volume, volume, &root.file)) {
    root.file = nullptr;
    return status;
  }
  while (true) {
    Menu menu{"  ** Select File **"};
    if (efi_status_t status = list_directory(root.file, *path, &menu)) return status;
    std::optional<u32> chosen = menu.choose();
    if (!chosen) return EFI_ABORTED;
    // The title doubles as the path's next component, since directories already carry their
    // backslash. It is appended before the kind is tested, so the path is complete when a file
    // ends the loop.
    if (!path->enter(menu.entries()[*chosen >> 1].title)) {
      eficonfig_print_msg("File path is too long!");
      return EFI_INVALID_PARAMETER;
    }
    if (!(*chosen & kDirectory)) return EFI_SUCCESS;
  }
}

efi_status_t eficonfig_select_volume(efi_handle_t *volume) {
  PoolPtr<efi_handle_t> handles;
  size_t count;
  if (efi_status_t status = efi_locate_handle_buffer_int(BY_PROTOCOL, &efi_simple_file_system_protocol_guid, nullptr,
                                                         &count, handles.out())) {
    eficonfig_print_msg("No block device found!");
    return status;
  }
  Menu menu{"  ** Select Volume **"};
  for (size_t i = 0; i < count; i++) {
    char name[16];
    // Handles lacking one of these are left out, so the value is the index in `handles`, not the
    // row: if handle 0 is skipped, the first entry has value 1.
    if (!efi_interface<efi_device_path>(handles[i], efi_guid_device_path) ||
        !efi_interface<efi_block_io>(handles[i], efi_block_io_guid) ||
        efi_disk_get_device_name(handles[i], name, sizeof name) != EFI_SUCCESS)
      continue;
    if (!menu.add(name, u32(i))) return EFI_OUT_OF_RESOURCES;
  }
  if (!menu.add("Quit")) return EFI_OUT_OF_RESOURCES;
  std::optional<u32> chosen = menu.choose();
  if (!chosen) return EFI_ABORTED;
  *volume = handles[*chosen];
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t eficonfig_process_select_file(eficonfig_select_file_info *file) {
  while (true) {
    efi_handle_t volume;
    if (efi_status_t status = eficonfig_select_volume(&volume)) return status;
    Path path;
    auto *files = efi_interface<efi_simple_file_system_protocol>(volume, efi_simple_file_system_protocol_guid);
    efi_status_t status = eficonfig_select_file(files, &path);
    // Also reached when a directory could not be read, after its message was shown.
    if (status == EFI_ABORTED) continue;
    if (status != EFI_SUCCESS) return status;
    // A copy, because the result frees the path it owns, while the original still belongs to the
    // volume's handle.
    PoolPtr<efi_device_path> dp{efi_dp_dup(efi_interface<efi_device_path>(volume, efi_guid_device_path))};
    if (!dp) return EFI_OUT_OF_RESOURCES;
    file->dp_volume = std::move(dp);
    u16_strcpy(file->current_path, path.text());
    return EFI_SUCCESS;
  }
}

}  // namespace tarn
