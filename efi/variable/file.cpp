// Stores the non-volatile variables in a file. If its medium is replaced by another one, the variables that are saved
// on the old medium aren't copied to the new one.
#include "efi/variable/file.h"

#include "board/board.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "drivers/soc/soc.h"
#include "efi/variable/image.h"
#include "efi/variable/variable.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr char kFileName[] = "qtarnefi.var";
// Reserves space for a second copy of the file at its largest size, which is needed when the partition is full.
constexpr char kReserveFileName[] = "qtarnefi.rsv";

// --- Files on a partition ---

// Here and below, failed reads are tried again, so that a single read error has no effect.
std::expected<fs::Volume, int> open_partition(const udevice &partition) {
  auto *disk = uclass_plat<blk_desc>(dev_get_parent(&partition));
  const int number = plat<disk_part>(&partition)->partnum;
  auto volume = fs::open(disk, number);
  if (volume) return volume;
  blk_forget(disk);
  auto again = fs::open(disk, number);
  if (!again) log_err(LOGC_EFI, "Cannot read EFI system partition\n");
  return again;
}

std::expected<size_t, int> read_file(fs::Volume &volume, ByteSpan buffer) {
  auto read = [&]() -> std::expected<size_t, int> {
    auto size = volume.size(kFileName);
    if (!size) return std::unexpected{size.error()};
    return *size ? volume.read(kFileName, buffer) : 0;
  };
  auto length = read();
  return length || length.error() == -ENOENT ? length : read();
}

// Creates the file that reserves space, if there is enough. It is only needed once the partition is full.
void create_reserve_file(fs::Volume &volume) {
  if (volume.exists(kReserveFileName) || !volume.has_room(EFI_VAR_BUF_SIZE)) return;
  auto nothing = HeapPtr<u8>::zeroed(EFI_VAR_BUF_SIZE);
  if (nothing)
    (void)volume.write(kReserveFileName, bytes_at(nothing.get(), EFI_VAR_BUF_SIZE));  // saving works without it
}

// --- Which partition ---

// A change of medium keeps the language: its default is only set at start.
bool is_language(const efi_var_entry &entry) {
  return entry.guid == efi_global_variable_guid && !u16_strcmp(entry.name, u"PlatformLang");
}
bool is_saved(const efi_var_entry &entry) { return efi_var_may_come_from_file(entry) && !is_language(entry); }

// Returns true also if this can't be determined: otherwise variables would be saved on another partition, and hide the
// ones on this partition from then on.
bool may_have_variables(const udevice &partition, ByteSpan buffer) {
  auto volume = open_partition(partition);
  if (!volume) return volume.error() != -ENODATA;
  auto length = read_file(*volume, buffer);
  if (!length) return length.error() != -ENOENT;
  // A file with only a language doesn't count: earlier versions of the loader have created one on every card.
  for (const efi_var_entry &entry : VariableEntries{efi_var_whole_image(buffer.first(*length))})
    if (is_saved(entry)) return true;
  return false;
}

// Returns false if the medium was exchanged while a program kept the partition's device in use.
bool is_there(const udevice &partition) {
  return device_active(&partition) && plat<disk_part>(&partition)->gpt_part_info.size;
}

// Returns the first EFI system partition that satisfies the condition, or null. This follows the order of the disks,
// because the order of the partitions' devices changes: they are created again whenever a disk is scanned again.
template <class Condition>
udevice *find_system_partition(Condition condition) {
  for (udevice &disk : devices(UCLASS_BLK)) {
    for (udevice &partition : children(&disk)) {
      if (device_get_uclass_id(&partition) != UCLASS_PARTITION || !is_there(partition)) continue;
      const bool is_one = plat<disk_part>(&partition)->gpt_part_info.bootable & PART_EFI_SYSTEM_PARTITION;
      if (is_one && condition(partition)) return &partition;
    }
  }
  return nullptr;
}

bool is_on_boot_medium(const udevice &partition) {
  const u32 origin = get_boot_device();
  const auto *disk = uclass_plat<blk_desc>(dev_get_parent(&partition));
  return (origin == BOOT_FLASH_SD || origin == BOOT_FLASH_EMMC) && disk->uclass_id == UCLASS_MMC &&
         disk->devnum == mmc_get_boot();
}

// If the board was started from a card or eMMC, the system partition there is used. Otherwise it is the first one with
// variables, or else the first one: a card that happens to be in the slot must not hide the boot entries on the board's
// own medium.
udevice *choose_partition(udevice *first, ByteSpan buffer) {
  if (!find_system_partition([&](const udevice &other) { return &other != first; })) return first;
  if (udevice *own = find_system_partition(is_on_boot_medium)) return own;
  udevice *saved = find_system_partition([&](const udevice &one) { return may_have_variables(one, buffer); });
  return saved ? saved : first;
}

// --- The file ---

// How the store relates to the file.
struct State {
  // The partition with the file. If it is null, the next access looks for a partition, and reads its file.
  udevice *partition;
  // Whether the store has everything that is in the file, so that the file may be replaced. A file that couldn't be
  // read is left unchanged.
  bool may_replace_file;
  bool lacks_last_change;
  // The checksum of the file whose variables are in the store, apart from changes that couldn't be saved; 0 if there is
  // none. The file may be on a partition that was removed.
  u32 saved_checksum;
};
constinit State state = {};

// Removes the variable with the same GUID and name from the store.
void remove_like(const efi_var_entry &entry) { efi_var_mem_del(efi_var_mem_find(&entry.guid, entry.name, nullptr)); }

// Removes the variables that are saved in another partition's file from the store.
void remove_saved_variables() {
  if (!std::exchange(state.saved_checksum, 0)) return;
  const VariableEntries store{efi_var_buf};
  for (auto entry = store.begin(); entry != store.end();) {
    if (is_saved(*entry)) remove_like(*entry);  // the next entry moves to this position
    else ++entry;
  }
}

// Replaces the non-volatile variables in the store by those of the file. An image that is too short for a header means
// that there is no file. Returns false if there isn't enough space.
bool replace_saved_variables(ByteView image) {
  const efi_var_file *file = efi_var_whole_image(image);
  // It is the same file as before: the partition was only removed for a while, and the store may have later changes.
  if (file && state.saved_checksum && file->crc32 == state.saved_checksum) return true;
  remove_saved_variables();
  if (image.size() < sizeof *file) return true;
  if (file) {
    if (efi_var_buf->length + image.size() - sizeof *file > kOwnVariablesEnd) return false;
    for (const efi_var_entry &entry : VariableEntries{file})
      if (efi_var_may_come_from_file(entry)) remove_like(entry);
    state.saved_checksum = file->crc32;
  }
  (void)efi_var_restore(image, false);  // it reports damaged files itself
  return true;
}

efi_status_t read_system_partition() {
  udevice *first = find_system_partition([](const udevice &) { return true; });
  if (!first) return EFI_SUCCESS;
  auto image = HeapPtr<u8>::zeroed(EFI_VAR_BUF_SIZE);
  if (!image) {
    log_err(LOGC_EFI, "Out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  const ByteSpan buffer = bytes_at(image.get(), EFI_VAR_BUF_SIZE);
  state.may_replace_file = false;
  state.partition = choose_partition(first, buffer);
  auto volume = open_partition(*state.partition);
  if (!volume) return EFI_SUCCESS;
  auto length = read_file(*volume, buffer);
  const bool missing = !length && length.error() == -ENOENT, damaged = !length && length.error() == -EBADMSG;
  const size_t size = length.value_or(0);
  state.may_replace_file = (length || missing || damaged) && replace_saved_variables(buffer.first(size));
  if (!state.may_replace_file || (size < sizeof(efi_var_file) && !missing))
    log_err(LOGC_EFI, "Failed to load EFI variables\n");
  return EFI_SUCCESS;
}

// Whether the file has these contents already. Programs such as shim set the same variables at each start. Writing the
// file each time would damage the partition if a hibernated system has it mounted.
bool is_unchanged(fs::Volume &volume, ByteView contents) {
  if (volume.size(kFileName) != contents.size()) return false;
  auto saved = HeapPtr<std::byte>::zeroed(contents.size());
  return saved && volume.read(kFileName, {saved.get(), contents.size()}) &&
         !memcmp(saved.get(), contents.data(), contents.size());
}

// Saves on a full partition, by using the reserved space. This is for changes that must not get lost: otherwise a
// one-time boot, a firmware trial or an update would be repeated forever.
int replace_on_full_partition(fs::Volume &volume, ByteView contents) {
  if (volume.exists(kReserveFileName) && !volume.remove(kReserveFileName) && !volume.replace(kFileName, contents))
    return 0;
  int error = volume.write(kFileName, contents);
  if (!error) return 0;
  // The failed write may have destroyed the old file, too.
  const auto left = volume.size(kFileName);
  if (left ? !*left : left.error() == -ENOENT) state.saved_checksum = 0;
  return error;
}

efi_status_t write_file(const efi_var_file &image, bool even_if_full) {
  if (!state.partition) {
    log_err(LOGC_EFI, "No EFI system partition\n");
    return EFI_DEVICE_ERROR;
  }
  auto volume = open_partition(*state.partition);
  if (!volume) return EFI_DEVICE_ERROR;
  if (!state.may_replace_file) {
    log_err(LOGC_EFI, "EFI variables not saved: their file could not be read, so it is not overwritten\n");
    return EFI_DEVICE_ERROR;
  }
  const ByteView contents = bytes_at(&image, image.length);
  if (is_unchanged(*volume, contents)) return EFI_SUCCESS;
  int error = even_if_full && !volume->has_room(contents.size()) ? -ENOSPC : volume->replace(kFileName, contents);
  if (error && even_if_full) error = replace_on_full_partition(*volume, contents);
  if (error) return EFI_DEVICE_ERROR;
  state.saved_checksum = image.crc32;
  create_reserve_file(*volume);
  return EFI_SUCCESS;
}

int lose_partition(void *, event *event) {
  if (event->data.dm.dev == state.partition) state.partition = nullptr;
  return 0;
}
EVENT_LISTENER(EVT_DM_PRE_REMOVE, lose_partition);

}  // namespace

efi_status_t efi_var_from_file() {
  state = {};
  return read_system_partition();
}

void efi_var_catch_up(bool before_change) {
  // This detects whether the medium was exchanged. If so, the change is saved on the new one.
  if (before_change && state.partition) (void)blk_probe(dev_get_parent(state.partition));
  if (state.partition && !is_there(*state.partition)) state.partition = nullptr;
  if (!state.partition) (void)read_system_partition();  // it reports errors itself
}

efi_status_t efi_var_to_file(bool even_if_full) {
  efi_var_file *image = nullptr;
  size_t length;
  efi_status_t status = efi_var_collect(&image, &length, EFI_VARIABLE_NON_VOLATILE);
  HeapPtr owner{image};
  if (status == EFI_SUCCESS) status = write_file(*image, even_if_full);
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "Failed to persist EFI variables\n");
  state.lacks_last_change = status != EFI_SUCCESS;
  return status;
}

bool efi_var_change_got_lost() { return state.partition && state.lacks_last_change; }

bool efi_shares_disk_with_variables(const udevice *device) {
  return device && state.partition && device_get_uclass_id(device) == UCLASS_PARTITION &&
         dev_get_parent(device) == dev_get_parent(state.partition);
}

}  // namespace tarn
