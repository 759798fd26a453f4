// Reading files and directories.
#include <algorithm>
#include <new>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "fs/fat/directory.h"
#include "fs/fat/fat.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// A stream outlives open_directory(), whose volume and table are locals, so it holds its own copy
// of the volume and its own table and reader. Each call of next() refills the same `dirent_`, so a
// returned entry keeps its contents only until the following call.
class FatDirectory final : public fs_dir_stream {
 public:
  FatDirectory(const FatVolume &volume, u32 start) : volume_{volume}, reader_{volume_, table_, start} {}
  std::expected<const fs_dirent *, int> next() override;

 private:
  fs_dirent dirent_{};
  // The order of these three matters, since members are initialised in the order of their
  // declaration: `table_` refers to `volume_`, and `reader_` is built from both.
  FatVolume volume_;
  AllocationTable table_{volume_};
  DirectoryReader reader_;
  FatDirectoryEntry entry_;
};

// The date holds the day in bits 0 to 4, the month in bits 5 to 8 and the years since 1980 above
// them: 0x5a21 gives day 1, month 1 and 45 + 1980 = 2025. The time counts in steps of two seconds,
// hence the factor.
void fat2rtc(u16 date, u16 time, rtc_time *tm) {
  *tm = {};
  tm->tm_mday = date & 0x1f;
  tm->tm_mon = date >> 5 & 0xf;
  tm->tm_year = (date >> 9) + 1980;
  tm->tm_sec = (time & 0x1f) * 2;
  tm->tm_min = time >> 5 & 0x3f;
  tm->tm_hour = time >> 11;
  rtc_calc_weekday(tm);
}

int invalid_chain(int error) {
  printf("Invalid FAT entry\n");
  return error;
}

// Consecutive clusters are read in one go, directly into the caller's buffer.
int read_chain(const FatVolume &volume, AllocationTable &table, u32 cluster, u64 offset, u64 size, u8 *to) {
  // `offset` counts from the start of `cluster`. With clusters of 4096 bytes, offset 5000 and size
  // 6000, `wanted` is 15095 / 4096 = 3. If the run has only 1 cluster, it is skipped, `offset`
  // drops to 904, and the next pass wants 2.
  while (size) {
    // `next` is 0 after the last cluster, so a chain that is too short for the requested range
    // fails here.
    if (!volume.is_cluster(cluster)) return invalid_chain(-EBADMSG);
    u64 wanted = (offset + size + volume.cluster_size - 1) / volume.cluster_size;
    auto run = table.run(cluster, u32(wanted));
    if (!run) return invalid_chain(run.error());
    cluster = run->next;
    u64 available = u64(run->length) * volume.cluster_size;
    if (offset >= available) {
      offset -= available;
      continue;
    }
    u64 part = std::min(size, available - offset);
    if (!volume.read(volume.sector_of(run->first), offset, part, to)) {
      printf("Error reading cluster\n");
      return -EIO;
    }
    offset = 0;
    size -= part;
    to += part;
  }
  return 0;
}

std::expected<const fs_dirent *, int> FatDirectory::next() {
  int error = reader_.next(entry_);
  if (error == -ENOENT) return nullptr;
  if (error) return std::unexpected{error};

  fs_dirent &out = dirent_;
  const dir_entry &record = entry_.record;
  strlcpy(out.name, entry_.approximate ? entry_.short_name : entry_.name(), sizeof out.name);
  out.attr = record.attr;
  fat2rtc(record.cdate, record.ctime, &out.create_time);
  fat2rtc(record.date, record.time, &out.change_time);
  // The record has no time of last access, only a date.
  fat2rtc(record.adate, 0, &out.access_time);
  out.type = entry_.is_directory() ? FS_DT_DIR : FS_DT_REG;
  out.size = entry_.is_directory() ? 0 : u32{record.size};
  return &out;
}

}  // namespace

OpenedFileSystem open_fat(blk_desc *device, const disk_partition &partition) {
  if (int error = fat_probe(device, partition)) return std::unexpected{error};
  ObjectPtr<FileSystem> volume{new FatFileSystem{device, partition}};
  if (!volume) return std::unexpected{-ENOMEM};
  return volume;
}

std::expected<u64, int> FatFileSystem::size(const char *path) {
  FatVolume volume{device_, partition_};
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, path);
  if (!entry) return std::unexpected{entry.error()};
  return entry->attr & ATTR_DIR ? 0 : u32{entry->size};
}

std::expected<size_t, int> FatFileSystem::read(const char *path, ByteSpan buffer, u64 offset) {
  FatVolume volume{device_, partition_};
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, path);
  if (!entry) return std::unexpected{entry.error()};
  if (entry->attr & ATTR_DIR) return std::unexpected{-ENOENT};

  // Reading at or past the end gives 0 bytes, not an error. The check also keeps the subtraction
  // below from wrapping round.
  if (offset >= entry->size) return 0;
  u64 size = std::min<u64>(buffer.size(), entry->size - offset);
  auto *to = reinterpret_cast<u8 *>(buffer.data());
  if (int error = read_chain(volume, table, first_cluster(volume, *entry), offset, size, to))
    return std::unexpected{error};
  return size;
}

std::expected<ObjectPtr<fs_dir_stream>, int> FatFileSystem::open_directory(const char *path) {
  FatVolume volume{device_, partition_};
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, path);
  if (!entry) return std::unexpected{entry.error()};
  if (!(entry->attr & ATTR_DIR)) return std::unexpected{-ENOTDIR};
  ObjectPtr<fs_dir_stream> stream{new FatDirectory{volume, first_cluster(volume, *entry)}};
  if (!stream) return std::unexpected{-ENOMEM};
  return stream;
}

int FatFileSystem::uuid(char *text) {
  FatVolume volume{device_, partition_};
  if (int error = read_bootsectandvi(volume)) return error;
  const u8 *id = volume.info.volume_id;
  // `text` needs room for 10 bytes, including the terminator. The ID is printed from its last byte
  // to its first: 78 56 34 12 gives "1234-5678".
  snprintf(text, 10, "%02X%02X-%02X%02X", id[3], id[2], id[1], id[0]);
  return 0;
}

int FatFileSystem::print_info() {
  printf("Interface:  %s\n", blk_get_uclass_name(device_->uclass_id));
  printf("  Device %d: ", device_->devnum);
  dev_print(device_);
  FatVolume volume{device_, partition_};
  // The geometry isn't checked here, so the label is shown even if open_volume() would refuse the
  // volume.
  if (int error = read_bootsectandvi(volume)) {
    printf("\nNo valid FAT fs found\n");
    return error;
  }
  printf("Filesystem: %.5s \"%.11s\"\n", volume.info.fs_type, volume.info.volume_label);
  return 0;
}

}  // namespace tarn
