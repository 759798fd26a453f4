// Finds and reads capsule files through the file protocol.
#include <algorithm>

#include "common/console/log.h"
#include "common/text/charset.h"
#include "drivers/core/device.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/capsule/on_disk.h"
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr char16_t kFolder[] = u"\\EFI\\UpdateCapsule\\";

// The first search asks whether any object on this path exists, the second whether one of them is
// marked as an EFI system partition. Capsules are only looked for on such a partition.
bool device_is_present_and_system_part(efi_device_path *dp) {
  efi_device_path *rest;
  return efi_dp_find_obj(dp, nullptr, nullptr) && efi_dp_find_obj(dp, &efi_system_partition_guid, &rest);
}

// The device of a boot option; null if there is no such active option, or if memory runs out.
PoolPtr<efi_device_path> get_dp_device(u16 option) {
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", option);
  StoredOption stored = efi_read_boot_option(name);
  PoolPtr<efi_device_path> device, file;
  if (stored.status == EFI_SUCCESS && stored.option.attributes & LOAD_OPTION_ACTIVE)
    (void)efi_dp_split_file_path(stored.option.file_path, device.out(), file.out());
  return device;
}

// Follows the order in which the boot manager tries options: BootNext first, then BootOrder. A
// BootNext whose device is missing, or isn't a system partition, doesn't end the search.
PoolPtr<efi_device_path> find_boot_device() {
  efi_status_t status;
  if (auto next = efi_read_boot_number(u"BootNext", &status)) {
    auto device = get_dp_device(*next);
    if (device && device_is_present_and_system_part(device.get())) return device;
  } else if (status != EFI_NOT_FOUND) {
    log_err(LOGC_EFI, "BootNext must be 16-bit integer\n");
  }
  size_t size;
  HeapPtr<u16> order{static_cast<u16 *>(efi_get_var(u"BootOrder", &efi_global_variable_guid, &size))};
  // The division drops an odd last byte: 5 bytes give two entries.
  for (size_t i = 0; i < size / sizeof(u16); i++) {
    auto device = get_dp_device(order[i]);
    if (device && device_is_present_and_system_part(device.get())) return device;
  }
  return {};
}

void close(efi_file_handle *file) { efi_call(file->close, file); }

// Reads the next directory entry; null at the end.
efi_status_t read_entry(efi_file_handle *folder, PoolPtr<efi_file_info> *entry) {
  // A first guess that holds entries with names of usual length. If an entry needs 300 bytes, the
  // read fails, reports 300, and is repeated with a buffer of that size.
  size_t room = 256;
  for (;;) {
    entry->reset(static_cast<efi_file_info *>(efi_alloc(room)));
    size_t size = room;
    if (!*entry) return EFI_OUT_OF_RESOURCES;
    efi_status_t status = efi_call(folder->read, folder, &size, entry->get());
    // A directory read that succeeds with size 0 marks the end, so the unused buffer is dropped to
    // give the null result.
    if (status == EFI_SUCCESS && !size) entry->reset();
    // A driver that reports a buffer as too small without asking for more would otherwise keep
    // this loop running forever.
    if (status != EFI_BUFFER_TOO_SMALL || size <= room) return status;
    room = size;
  }
}

}  // namespace

// Success with a null volume means that there is no boot device to search. Callers must check
// both.
efi_status_t open_boot_volume(efi_file_handle **volume) {
  *volume = nullptr;
  auto device = find_boot_device();
  if (!device) return EFI_SUCCESS;
  efi_simple_file_system_protocol *file_system = efi_fs_from_path(device.get());
  if (!file_system || efi_call(file_system->open_volume, file_system, volume) != EFI_SUCCESS) return EFI_DEVICE_ERROR;
  return EFI_SUCCESS;
}

// The names are owned copies, and the volume was handed over open. It must not be null, since
// close() calls through it.
CapsuleFiles::~CapsuleFiles() {
  for (char16_t *name : names_) free(name);
  close(volume_);
}

bool CapsuleFiles::add(const char16_t *name) {
  HeapPtr<char16_t> copy{u16_strdup(name)};
  // The copy is released only once the array holds it, so it is freed if the array can't grow.
  if (!copy || !names_.add(copy.get())) return false;
  copy.release();
  return true;
}

// Fills the list that open(), read() and remove() index, so it has to run before them. Sorting
// without regard to case makes the order independent of how the directory stores its entries.
bool CapsuleFiles::list() {
  efi_file_handle *folder;
  if (efi_call(volume_->open, volume_, &folder, kFolder, EFI_FILE_MODE_READ, 0) != EFI_SUCCESS) return false;
  PoolPtr<efi_file_info> entry;
  efi_status_t status;
  while ((status = read_entry(folder, &entry)) == EFI_SUCCESS && entry) {
    const char16_t *name = entry->file_name;
    // Files whose names start with a dot are unfinished copies, as by rsync, or notes of macOS about another file.
    if (entry->attribute & EFI_FILE_DIRECTORY || *name == u'.') continue;
    if (!add(name)) {
      status = EFI_OUT_OF_RESOURCES;
      break;
    }
  }
  close(folder);
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "Reading the capsule folder failed\n");
  std::sort(names_.begin(), names_.end(),
            [](const char16_t *a, const char16_t *b) { return u16_strcasecmp(a, b) < 0; });
  return status == EFI_SUCCESS;
}

// Opens the folder anew for each file. It can be closed before the result is checked, because a
// file handle doesn't depend on the handle it was opened from.
efi_file_handle *CapsuleFiles::open(size_t index, u64 mode) {
  efi_file_handle *folder, *file;
  if (efi_call(volume_->open, volume_, &folder, kFolder, EFI_FILE_MODE_READ, 0) != EFI_SUCCESS) return nullptr;
  efi_status_t status = efi_call(folder->open, folder, &file, name(index), mode, 0);
  close(folder);
  return status == EFI_SUCCESS ? file : nullptr;
}

efi_status_t CapsuleFiles::read(size_t index, PoolPtr<efi_capsule_header> *capsule) {
  efi_file_handle *file = open(index, EFI_FILE_MODE_READ);
  if (!file) return EFI_NOT_FOUND;
  // Setting this position moves to the end of the file, which gives its size.
  u64 size = 0;
  efi_status_t status = efi_call(file->setpos, file, ~u64{0});
  if (status == EFI_SUCCESS) status = efi_call(file->getpos, file, &size);
  // Back to the start, or the read would begin at the end and return nothing.
  if (status == EFI_SUCCESS) status = efi_call(file->setpos, file, 0);
  size_t done = size;
  if (status == EFI_SUCCESS) {
    // The additional room keeps the request above zero even for an empty file.
    capsule->reset(static_cast<efi_capsule_header *>(efi_alloc(size + sizeof(efi_capsule_header))));
    status = *capsule ? efi_call(file->read, file, &done, capsule->get()) : EFI_OUT_OF_RESOURCES;
  }
  close(file);
  if (status != EFI_SUCCESS) return status;
  // Rejects truncated files: the capsule must not be larger than what was read.
  return done < sizeof(efi_capsule_header) || done < (*capsule)->capsule_image_size ? EFI_INVALID_PARAMETER
                                                                                    : EFI_SUCCESS;
}

// There is no close() here: by the UEFI specification, deleting closes the handle even if it
// fails. Deleting also needs a handle that was opened for writing.
efi_status_t CapsuleFiles::remove(size_t index) {
  efi_file_handle *file = open(index, EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE);
  return file ? efi_call(file->delete_, file) : EFI_NOT_FOUND;
}

}  // namespace tarn
