// Volumes and directories. A file system serves one volume at a time: whoever takes his turn after another is mounted
// again.
#include "fs/fs.h"

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "fs/fs_types.h"

namespace tarn::fs {
namespace {

u32 opened;  // how many volumes until now
struct {
  u32 volume;  // 0: none
  void (*close)();
} mounted;

void unmount() {
  if (std::exchange(mounted.volume, 0)) mounted.close();
}

int print_entries(Directory &directory) {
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
  Volume volume;
  volume.device_ = device;
  int error = partition < 1 ? part_get_info_whole_disk(device, &volume.partition_)
                            : part_get_info(device, partition, &volume.partition_);
  if (error) return std::unexpected{error};
  return volume.find_type(FS_TYPE_ANY);
}

std::expected<Volume, int> Volume::find_type(int type) {
  number_ = ++opened;
  for (const fstype_info &row : fs_types()) {
    if (type != FS_TYPE_ANY && row.fstype != type) continue;
    if (!device_ && !row.null_dev_desc_ok) continue;
    type_ = &row;
    if (!mount()) return std::move(*this);
  }
  return std::unexpected{-ENODATA};
}

int Volume::mount() {
  if (mounted.volume == number_) return 0;
  unmount();
  if (int error = type_->probe(device_, &partition_)) return error;
  mounted = {number_, type_->close};
  return 0;
}

Volume::~Volume() {
  if (number_ && mounted.volume == number_) unmount();
}

int Volume::type() const { return type_->fstype; }
const char *Volume::type_name() const { return type_->name; }

int Volume::list(const char *path) {
  if (int error = mount()) return error;
  if (type_->ls) return type_->ls(path);
  auto directory = open_directory(path);
  return directory ? print_entries(*directory) : directory.error();
}

bool Volume::exists(const char *path) { return !mount() && type_->exists(path); }

std::expected<u64, int> Volume::size(const char *path) {
  if (int error = mount()) return std::unexpected{error};
  return type_->size(path);
}

std::expected<size_t, int> Volume::read(const char *path, ByteSpan buffer, u64 offset) {
  if (int error = mount()) return std::unexpected{error};
  return type_->read(path, buffer, offset);
}

std::expected<Directory, int> Volume::open_directory(const char *path) {
  if (int error = mount()) return std::unexpected{error};
  auto stream = type_->opendir(path);
  if (!stream) return std::unexpected{stream.error()};
  return Directory{type_, *stream, device_};
}

int Volume::write(const char *path, ByteView data, u64 offset) {
  int error = mount();
  if (!error) error = type_->write(path, data, offset);
  if (error) log_err(LOGC_CORE, "** Unable to write file %s **\n", path);
  return error;
}

int Volume::replace(const char *path, ByteView contents) {
  int error = mount();
  if (!error) error = type_->replace(path, contents);
  if (error) log_err(LOGC_CORE, "** Unable to write file %s **\n", path);
  return error;
}

int Volume::remove(const char *path) {
  int error = mount();
  return error ? error : type_->unlink(path);
}

int Volume::make_directory(const char *path) {
  int error = mount();
  return error ? error : type_->mkdir(path);
}

int Volume::make_link(const char *path, const char *target) {
  int error = mount();
  if (!error) error = type_->ln(target, path);
  if (error) log_err(LOGC_CORE, "** Unable to create link %s -> %s **\n", target, path);
  return error;
}

Directory::Directory(const fstype_info *type, fs_dir_stream *stream, const blk_desc *device)
    : type_{type}, stream_{stream}, device_{device} {
  if (!device) return;
  interface_ = device->uclass_id;
  number_ = device->devnum;
}

Directory::~Directory() {
  if (stream_) type_->closedir(stream_);
}

std::expected<const fs_dirent *, int> Directory::next() {
  // It stays open while commands and applications run, which can take a disk away.
  udevice *dev;
  bool present = !device_ || (!blk_find_device(interface_, number_, &dev) && device_active(dev) &&
                              uclass_plat<blk_desc>(dev) == device_);
  if (!present) return std::unexpected{-ENODEV};
  return type_->readdir(stream_);
}

}  // namespace tarn::fs
