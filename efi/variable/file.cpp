// Keeps the lasting variables in a file. Any system can write there, so nothing in it is believed unseen.
// The file of the present system partition counts, and what is saved on another one stays there. A file that can't be
// read changes nothing, and is not written either.
#include "efi/variable/file.h"

#include <algorithm>
#include <expected>
#include <optional>
#include <utility>

#include "board/board.h"
#include "board/firmware_images.h"
#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "drivers/soc/soc.h"
#include "efi/api/capsule.h"
#include "efi/disk/disk.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/variable.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr char kFileName[] = "qtarnefi.var";
// Keeps room for a second copy of the largest file, for the day when the partition is full.
constexpr char kRoomName[] = "qtarnefi.rsv";
constexpr efi_guid_t shim_lock_guid = "605dab50-e046-4300-abb6-3dd810dd8b23"_guid;

// The checksum of the file that has the store's lasting variables, but for changes that couldn't be saved. 0: they are
// in none.
constinit u32 saved_as = 0;
constinit bool last_change_is_saved = true;

u32 contents_crc(const efi_var_file *image) {
  return crc32(0, reinterpret_cast<const u8 *>(image->var), image->length - sizeof(efi_var_file));
}

// The next entry; null at the end, an error when it isn't whole. The image is aligned like the store.
std::expected<const efi_var_entry *, efi_status_t> take_entry(Reader &in) {
  (void)in.skip(std::min(in.left(), align_up(in.position(), 8) - in.position()));  // no more than is left
  if (!in.left()) return nullptr;
  auto *entry = reinterpret_cast<const efi_var_entry *>(in.rest().data());
  if (!in.skip(sizeof(efi_var_entry))) return std::unexpected(EFI_INVALID_PARAMETER);
  for (;;) {
    auto unit = in.take<char16_t>();
    if (!unit) return std::unexpected(EFI_INVALID_PARAMETER);
    if (!*unit) break;
  }
  if (!in.skip(entry->length)) return std::unexpected(EFI_INVALID_PARAMETER);
  return entry;
}

bool is_whole(ByteView image) {
  auto *header = reinterpret_cast<const efi_var_file *>(image.data());
  if (image.size() < sizeof *header || header->length != image.size() || header->reserved ||
      header->magic != EFI_VAR_FILE_MAGIC || header->crc32 != contents_crc(header))
    return false;
  Reader in{image};
  (void)in.skip(sizeof *header);  // the size was checked above
  for (;;) {
    auto entry = take_entry(in);
    if (!entry || !*entry) return entry.has_value();
  }
}

// What the firmware itself says at each start.
struct OwnVariable {
  const char16_t *name;
  efi_guid_t guid;
};
constexpr OwnVariable own_variables[] = {
    {u"SecureBoot", efi_global_variable_guid},       {u"SetupMode", efi_global_variable_guid},
    {u"VendorKeys", efi_global_variable_guid},       {u"PlatformLangCodes", efi_global_variable_guid},
    {u"SignatureSupport", efi_global_variable_guid}, {u"OsIndicationsSupported", efi_global_variable_guid},
    {u"BootCurrent", efi_global_variable_guid},      {u"CapsuleMax", efi_guid_capsule_report},
};

// Keys and modes come from the one who holds the board, and only last until the reset.
bool may_come_from_file(const efi_var_entry &entry) {
  return entry.attr & EFI_VARIABLE_NON_VOLATILE && entry.guid != shim_lock_guid &&
         efi_auth_var_get_type(entry.name, &entry.guid) == EFI_AUTH_VAR_NONE &&
         std::ranges::none_of(own_variables, [&](const OwnVariable &own) {
           return own.guid == entry.guid && !u16_strcmp(own.name, entry.name);
         });
}

// Who reads a variable believes that its attributes are possible. Those that even a user can't change are the
// firmware's.
std::optional<u32> believable_attributes(const efi_var_entry &entry) {
  constexpr u32 kPossible =
      kLastingVariable | EFI_VARIABLE_HARDWARE_ERROR_RECORD | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS;
  u32 attributes = entry.attr & ~EFI_VARIABLE_READ_ONLY;
  if (attributes & ~kPossible || efi_check_variable_attributes(attributes) != EFI_SUCCESS) return std::nullopt;
  std::span images{update_info.images, size_t(update_info.num_images)};
  bool of_firmware =
      entry.guid == efi_guid_capsule_report ||
      std::ranges::any_of(images, [&](const efi_fw_image &image) { return image.image_type_id == entry.guid; });
  return of_firmware ? entry.attr : attributes;
}

bool restore(const efi_var_entry &entry) {
  auto attributes = believable_attributes(entry);
  return attributes && efi_var_mem_ins(entry.name, &entry.guid, *attributes, entry.length, efi_var_data(&entry), 0,
                                       nullptr, entry.time, kOwnVariablesEnd) == EFI_SUCCESS;
}

std::expected<fs::Volume, int> open_partition(const SystemPartition &partition) {
  char name[32];
  snprintf(name, sizeof name, "%x:%x", partition.devnum, partition.part);
  const char *interface = blk_get_uclass_name(partition.uclass_id);
  if (auto volume = fs::open(interface, name)) return volume;
  return fs::open(interface, name);  // a single error need not cost anything
}

std::expected<fs::Volume, int> open_system_partition() {
  if (efi_system_partition.uclass_id == UCLASS_INVALID) {
    log_err(LOGC_EFI, "No EFI system partition\n");
    return std::unexpected{-ENODEV};
  }
  auto volume = open_partition(efi_system_partition);
  if (!volume) log_err(LOGC_EFI, "Cannot read EFI system partition\n");
  return volume;
}

// Tried once, and not where there is no room: nobody misses it until the partition is full.
void keep_room(fs::Volume &volume) {
  if (std::exchange(efi_system_partition.room_was_kept, true) || volume.exists(kRoomName) ||
      !volume.has_room(EFI_VAR_BUF_SIZE))
    return;
  auto nothing = HeapPtr<u8>::zeroed(EFI_VAR_BUF_SIZE);
  if (nothing) (void)volume.write(kRoomName, bytes_at(nothing.get(), EFI_VAR_BUF_SIZE));  // it does without, too
}

// For what would go on for ever if it were forgotten: a boot that is meant once, a trial, an update.
int replace_on_full_partition(fs::Volume &volume, ByteView contents) {
  if (volume.exists(kRoomName) && !volume.remove(kRoomName)) {
    efi_system_partition.room_was_kept = false;
    if (!volume.replace(kFileName, contents)) return 0;
  }
  int error = volume.write(kFileName, contents);
  if (!error) return 0;
  // This may have cost the old file, too.
  const auto left = volume.size(kFileName);
  if (left ? !*left : left.error() == -ENOENT) saved_as = 0;
  return error;
}

efi_status_t write_file(ByteView contents, bool must_last) {
  auto volume = open_system_partition();
  if (!volume) return EFI_DEVICE_ERROR;
  if (efi_system_partition.variables != SystemPartition::READ) {
    log_err(LOGC_EFI, "The file with the EFI variables could not be read, so it is left as it is\n");
    return EFI_DEVICE_ERROR;
  }
  int error = must_last && !volume->has_room(contents.size()) ? -ENOSPC : volume->replace(kFileName, contents);
  if (error && must_last) error = replace_on_full_partition(*volume, contents);
  if (error) return EFI_DEVICE_ERROR;
  saved_as = reinterpret_cast<const efi_var_file *>(contents.data())->crc32;
  keep_room(*volume);
  return EFI_SUCCESS;
}

std::expected<size_t, int> try_to_read_file(fs::Volume &volume, ByteSpan buffer) {
  auto size = volume.size(kFileName);
  if (!size) return std::unexpected{size.error()};
  return *size ? volume.read(kFileName, buffer) : 0;
}

std::expected<size_t, int> read_file(fs::Volume &volume, ByteSpan buffer) {
  auto length = try_to_read_file(volume, buffer);
  return length || length.error() == -ENOENT ? length : try_to_read_file(volume, buffer);
}

// There always is a language.
bool is_needed(const efi_var_entry &entry) {
  return entry.guid == efi_global_variable_guid && !u16_strcmp(entry.name, u"PlatformLang");
}

// Takes the variables out of the store that are in the file of another partition, and stay there.
void leave_behind_saved_variables() {
  if (!std::exchange(saved_as, 0)) return;
  for (u32 offset = sizeof(efi_var_file); offset < efi_var_buf->length;) {
    auto *entry = reinterpret_cast<efi_var_entry *>(reinterpret_cast<u8 *>(efi_var_buf) + offset);
    if (may_come_from_file(*entry) && !is_needed(*entry)) {
      efi_var_mem_del(entry);
    } else {
      auto *end = static_cast<const u8 *>(efi_var_data(entry)) + entry->length;
      offset = align_up(u32(end - reinterpret_cast<u8 *>(efi_var_buf)), 8);
    }
  }
}

// Makes the file's variables the lasting ones. An image without a header is no file. False when there is no room.
bool take_over(ByteView image) {
  const auto *header = is_whole(image) ? reinterpret_cast<const efi_var_file *>(image.data()) : nullptr;
  // The partition was only away, and the store may have later changes.
  if (header && saved_as && header->crc32 == saved_as) return true;
  leave_behind_saved_variables();
  Reader in{image};
  if (!in.skip(sizeof(efi_var_file))) return true;
  if (header) {
    if (efi_var_buf->length + in.left() > kOwnVariablesEnd) return false;
    while (const efi_var_entry *entry = take_entry(in).value_or(nullptr)) {
      if (may_come_from_file(*entry)) efi_var_mem_del(efi_var_mem_find(&entry->guid, entry->name, nullptr));
    }
    saved_as = header->crc32;
  }
  (void)efi_var_restore(image, false);  // it reports a damaged file itself
  return true;
}

// A language alone says nothing: earlier versions of the loader left it on each card that they met.
bool has_variables(ByteView image) {
  Reader in{image};
  if (!is_whole(image) || !in.skip(sizeof(efi_var_file))) return false;
  while (const efi_var_entry *entry = take_entry(in).value_or(nullptr)) {
    if (may_come_from_file(*entry) && !is_needed(*entry)) return true;
  }
  return false;
}

// Where nobody can tell, too: what is saved elsewhere instead would hide them from then on.
bool may_have_variables(const SystemPartition &partition, ByteSpan buffer) {
  auto volume = open_partition(partition);
  if (!volume) return volume.error() != -ENODATA;
  auto length = read_file(*volume, buffer);
  return length ? has_variables(buffer.first(*length)) : length.error() != -ENOENT;
}

bool loader_came_from(const SystemPartition &partition) {
  const u32 origin = get_boot_device();
  return (origin == BOOT_FLASH_SD || origin == BOOT_FLASH_EMMC) && partition.uclass_id == UCLASS_MMC &&
         partition.devnum == mmc_get_boot();
}

// Of several system partitions the first that has variables counts, else the first: a card that is in the slot by
// chance must not hide the boot entries on the board's own medium. But who starts the board from a card wants the
// system there.
void choose_system_partition(ByteSpan buffer) {
  const SystemPartition first = efi_system_partition;
  if (!efi_system_partition_at(1) || loader_came_from(first) || may_have_variables(first, buffer)) return;
  for (uint i = 0; auto other = efi_system_partition_at(i); i++) {
    if (other->is(first) || !may_have_variables(*other, buffer)) continue;
    efi_system_partition = *other;
    return;
  }
}

efi_status_t read_system_partition() {
  if (efi_system_partition.uclass_id == UCLASS_INVALID) return EFI_SUCCESS;
  auto image = HeapPtr<u8>::zeroed(EFI_VAR_BUF_SIZE);
  if (!image) {
    log_err(LOGC_EFI, "Out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  const ByteSpan buffer = bytes_at(image.get(), EFI_VAR_BUF_SIZE);
  choose_system_partition(buffer);
  // A file that can't be read is not none: nobody may write over it.
  efi_system_partition.variables = SystemPartition::UNREADABLE;
  auto volume = open_system_partition();
  if (!volume) return EFI_SUCCESS;
  auto length = read_file(*volume, buffer);
  const bool missing = !length && length.error() == -ENOENT, damaged = !length && length.error() == -EBADMSG;
  const size_t size = length.value_or(0);
  const bool known = (length || missing || damaged) && take_over(buffer.first(size));
  if (!known || (size < sizeof(efi_var_file) && !missing)) log_err(LOGC_EFI, "Failed to load EFI variables\n");
  if (known) efi_system_partition.variables = SystemPartition::READ;
  return EFI_SUCCESS;
}

}  // namespace

efi_status_t efi_var_collect(efi_var_file **bufp, size_t *lenp, u32 check_attr_mask) {
  HeapPtr<efi_var_file> image{static_cast<efi_var_file *>(calloc(1, EFI_VAR_BUF_SIZE))};
  if (!image) return EFI_OUT_OF_RESOURCES;
  u8 *end = reinterpret_cast<u8 *>(image->var);
  Reader in{bytes_at(efi_var_buf, efi_var_buf->length)};
  (void)in.skip(sizeof(efi_var_file));  // the store begins with it
  for (;;) {
    auto entry = take_entry(in);
    if (!entry) return entry.error();
    if (!*entry) break;
    if (((*entry)->attr & check_attr_mask) != check_attr_mask) continue;
    size_t size = size_t(reinterpret_cast<const u8 *>(in.rest().data()) - reinterpret_cast<const u8 *>(*entry));
    if (size > EFI_VAR_BUF_SIZE - size_t(end - reinterpret_cast<u8 *>(image.get()))) return EFI_BUFFER_TOO_SMALL;
    memcpy(end, *entry, size);
    end += align_up(size, 8);
  }
  image->magic = EFI_VAR_FILE_MAGIC;
  image->length = u32(end - reinterpret_cast<u8 *>(image.get()));
  image->crc32 = contents_crc(image.get());
  *lenp = image->length;
  *bufp = image.release();
  return EFI_SUCCESS;
}

efi_status_t efi_var_to_file(bool must_last) {
  efi_var_file *image = nullptr;
  size_t length;
  efi_status_t status = efi_var_collect(&image, &length, EFI_VARIABLE_NON_VOLATILE);
  HeapPtr owner{image};
  if (status == EFI_SUCCESS) status = write_file(bytes_at(image, length), must_last);
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "Failed to persist EFI variables\n");
  last_change_is_saved = status == EFI_SUCCESS;
  return status;
}

bool efi_var_change_got_lost() { return efi_system_partition.uclass_id != UCLASS_INVALID && !last_change_is_saved; }

efi_status_t efi_var_restore(ByteView image, bool safe) {
  if (!is_whole(image)) {
    log_err(LOGC_EFI, "Invalid EFI variables file\n");
    return EFI_INVALID_PARAMETER;
  }
  Reader in{image};
  (void)in.skip(sizeof(efi_var_file));  // a whole file begins with it
  while (const efi_var_entry *entry = take_entry(in).value_or(nullptr)) {
    if (!safe && !may_come_from_file(*entry)) continue;
    if (!entry->length || !*entry->name || efi_var_mem_find(&entry->guid, entry->name, nullptr)) continue;
    if (!restore(*entry)) log_err(LOGC_EFI, "Failed to set EFI variable %ls\n", entry->name);
  }
  return EFI_SUCCESS;
}

efi_status_t efi_var_from_file() {
  saved_as = 0;
  return read_system_partition();
}

void efi_var_catch_up(bool before_change) {
  // This notices that the medium was exchanged. The change belongs to the new one then.
  if (before_change && efi_system_partition.uclass_id != UCLASS_INVALID)
    (void)blk_get_devnum_by_uclass_id(efi_system_partition.uclass_id, efi_system_partition.devnum);
  if (efi_system_partition.variables == SystemPartition::NOT_READ)
    (void)read_system_partition();  // it says what it lacks
}

}  // namespace tarn
