// Volumes and directories.
#include "fs/fs.h"

#include <cstring>

#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "fs/fs_types.h"

namespace tarn::fs {
namespace {

// Counts and prints each entry before asking for the next one, because an entry is valid only
// until then. The loop ends on null after the last entry and also on an error. The totals are
// printed in both cases, and the error is returned afterwards.
int print_entries(fs_dir_stream &directory) {
  int files = 0, directories = 0;
  auto entry = directory.next();
  for (; entry && *entry; entry = directory.next()) {
    const fs_dirent &found = **entry;
    ++(found.type == FS_DT_DIR ? directories : files);
    if (found.type == FS_DT_DIR) printf("            %s/\n", found.name);
    else if (found.type == FS_DT_LNK) printf("    <SYM>   %s\n", found.name);
    else printf(" %8lld   %s\n", found.size, found.name);
  }
  printf("\n%d file(s), %d dir(s)\n\n", files, directories);
  return entry ? 0 : entry.error();
}

}  // namespace

std::expected<Volume, int> open(const char *interface, const char *device, int type) {
  Volume volume;
  if (part_get_info_by_dev_and_name_or_num(interface, device, &volume.device_, &volume.partition_, 1) < 0)
    return std::unexpected{-ENODEV};
  return volume.find_type(type);
}

std::expected<Volume, int> open(blk_desc *device, int partition) {
  device = blk_name_area(device, 0);  // partition numbers refer to the main area
  if (!device) return std::unexpected{-ENODEV};
  Volume volume;
  volume.device_ = device;
  // A number below 1 selects the whole disk instead of looking for a partition.
  int error = partition < 1 ? part_get_info_whole_disk(device, &volume.partition_)
                            : part_get_info(device, partition, &volume.partition_);
  if (error) return std::unexpected{error};
  return volume.find_type(FS_TYPE_ANY);
}

// Tries the types in table order and keeps the first one that opens. On success the volume moves
// itself into the result, so the object it was called on must not be used afterwards. An error
// other than -ENODATA is remembered: if one type fails with -EIO and the next one answers
// -ENODATA, the caller gets -EIO and doesn't take the partition for an unformatted one.
std::expected<Volume, int> Volume::find_type(int type) {
  int error = -ENODATA;
  for (const fstype_info &row : fs_types()) {
    if (type != FS_TYPE_ANY && row.fstype != type) continue;
    if (!device_ && !row.null_dev_desc_ok) continue;
    // Must be set before refresh(), which opens the volume through it.
    type_ = &row;
    int refused = refresh();
    if (!refused) return std::move(*this);
    if (refused != -ENODATA) error = refused;
  }
  return std::unexpected{error};
}

// Opens the volume again if it may have changed since the last operation, through other code or an exchanged medium.
int Volume::refresh() {
  // The counter is read before opening. If it changes while the file system is being opened, the
  // older number is stored, and the next operation opens the volume again.
  u32 generation = blkcache_generation();
  if (system_ && generation_ == generation) return 0;
  auto opened = type_->open(device_, partition_);
  // After a failure, the old number stays in `generation_`, so the next operation tries again
  // instead of using the outdated system.
  if (!opened) return opened.error();
  system_ = std::move(*opened);
  generation_ = generation;
  return 0;
}

// These are defined here because fs.h only declares FileSystem, while destroying the owned object
// needs the complete type.
Volume::Volume() = default;
Volume::Volume(Volume &&) = default;
Volume::~Volume() = default;

int Volume::type() const { return type_->fstype; }
const char *Volume::type_name() const { return type_->name; }

int Volume::list(const char *path) {
  int error = refresh();
  return error ? error : system_->list(path);
}

bool Volume::exists(const char *path) { return size(path).has_value(); }

std::expected<u64, int> Volume::size(const char *path) {
  if (int error = refresh()) return std::unexpected{error};
  return system_->size(path);
}

std::expected<size_t, int> Volume::read(const char *path, ByteSpan buffer, u64 offset) {
  if (int error = refresh()) return std::unexpected{error};
  return system_->read(path, buffer, offset);
}

std::expected<Directory, int> Volume::open_directory(const char *path) {
  if (int error = refresh()) return std::unexpected{error};
  auto stream = system_->open_directory(path);
  if (!stream) return std::unexpected{stream.error()};
  return Directory{std::move(*stream), device_};
}

// An error from refresh() is logged like one from writing, since the caller's data isn't stored in
// either case.
int Volume::write(const char *path, ByteView data, u64 offset) {
  int error = refresh();
  if (!error) error = system_->write(path, data, offset);
  if (error) log_err(LOGC_CORE, "** Unable to write file %s **\n", path);
  return error;
}

int Volume::patch(const char *path, ByteView data, u64 offset) {
  int error = refresh();
  return error ? error : system_->patch(path, data, offset);
}

int Volume::replace(const char *path, ByteView contents) {
  int error = refresh();
  if (!error) error = system_->replace(path, contents);
  if (error) log_err(LOGC_CORE, "** Unable to write file %s **\n", path);
  return error;
}

// A volume that can't be opened again counts as having no room.
bool Volume::has_room(u64 size) { return !refresh() && system_->has_room(size); }

int Volume::remove(const char *path) {
  int error = refresh();
  return error ? error : system_->remove(path);
}

int Volume::make_directory(const char *path) {
  int error = refresh();
  return error ? error : system_->make_directory(path);
}

int Volume::make_link(const char *path, const char *target) {
  int error = refresh();
  if (!error) error = system_->make_link(path, target);
  if (error) log_err(LOGC_CORE, "** Unable to create link %s -> %s **\n", target, path);
  return error;
}

// Copies the interface and number now, because the device may be gone when next() needs them.
// Without a device they stay unset, and next() doesn't look at them.
Directory::Directory(ObjectPtr<fs_dir_stream> stream, const blk_desc *device)
    : stream_{std::move(stream)}, device_{device} {
  if (!device) return;
  interface_ = device->uclass_id;
  number_ = device->devnum;
}

Directory::Directory(Directory &&) = default;
Directory::~Directory() = default;

std::expected<const fs_dirent *, int> Directory::next() {
  // The directory stays open while commands and applications run, which can remove its disk.
  udevice *dev;
  // `device_` is just compared, not followed, as it may point to a removed disk. Finding a device
  // by number isn't enough: another disk may have received the same number, and then its
  // descriptor differs. The lookup has to come first because it sets `dev`.
  bool present = !device_ || (!blk_find_device(interface_, number_, &dev) && device_active(dev) &&
                              uclass_plat<blk_desc>(dev) == device_);
  if (!present) return std::unexpected{-ENODEV};
  return stream_->next();
}

}  // namespace tarn::fs

// Since write() ends the file after its data, the bytes behind the change are read first and
// written along with it. For 10 bytes at offset 40 of a 100-byte file, `length` is 60 and `behind`
// is 50: 50 bytes are read from offset 50, then 60 are written at 40.
int tarn::FileSystem::patch(const char *path, ByteView data, u64 offset) {
  auto size = this->size(path);
  if (!size) return size.error();
  // Checking `offset` first keeps the subtraction from wrapping. A patch can't make the file
  // longer.
  if (offset > *size || data.size() > *size - offset) return -EINVAL;
  const size_t length = *size - offset, behind = length - data.size();
  auto rest = dma_buffer<std::byte>(length);
  if (!rest) return -ENOMEM;
  memcpy(rest.get(), data.data(), data.size());
  // A short read counts as an error too. It ends the call before anything is written, so the file
  // keeps its contents.
  if (behind && read(path, {&rest[data.size()], behind}, offset + data.size()) != behind) return -EIO;
  return write(path, {rest.get(), length}, offset);
}

int tarn::FileSystem::list(const char *path) {
  auto directory = open_directory(path);
  return directory ? fs::print_entries(**directory) : directory.error();
}
