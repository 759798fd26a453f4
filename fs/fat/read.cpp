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

struct fs_dir_stream {
  fs_dirent dirent{};
  Volume volume;
  AllocationTable table{volume};
  DirectoryReader reader;
  DirectoryEntry entry;

  fs_dir_stream(const Volume &volume, u32 start) : volume{volume}, reader{this->volume, table, start} {}
};

namespace {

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

// The entry behind a path on the selected volume.
std::expected<dir_entry, int> find_on_volume(const char *path) {
  Volume volume;
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  return resolve_path(volume, table, path);
}

int invalid_chain() {
  printf("Invalid FAT entry\n");
  return -EIO;
}

// Consecutive clusters are read at once, straight to where the data belongs.
int read_chain(const Volume &volume, AllocationTable &table, u32 cluster, u64 offset, u64 size, u8 *to) {
  while (size) {
    if (!volume.is_cluster(cluster)) return invalid_chain();
    u64 wanted = (offset + size + volume.cluster_size - 1) / volume.cluster_size;
    auto run = table.run(cluster, u32(wanted));
    if (!run) return invalid_chain();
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

}  // namespace

bool fat_exists(const char *filename) { return find_on_volume(filename).has_value(); }

std::expected<u64, int> fat_size(const char *filename) {
  auto entry = find_on_volume(filename);
  if (!entry) return std::unexpected{entry.error()};
  return entry->attr & ATTR_DIR ? 0 : u32{entry->size};
}

std::expected<size_t, int> fat_read_file(const char *filename, ByteSpan buffer, u64 offset) {
  Volume volume;
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, filename);
  if (!entry) return std::unexpected{entry.error()};
  if (entry->attr & ATTR_DIR) return std::unexpected{-ENOENT};

  if (offset >= entry->size) return 0;
  u64 size = std::min<u64>(buffer.size(), entry->size - offset);
  auto *to = reinterpret_cast<u8 *>(buffer.data());
  if (int error = read_chain(volume, table, first_cluster(volume, *entry), offset, size, to))
    return std::unexpected{error};
  return size;
}

std::expected<fs_dir_stream *, int> fat_opendir(const char *filename) {
  Volume volume;
  if (int error = open_volume(volume)) return std::unexpected{error};
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, filename);
  if (!entry) return std::unexpected{entry.error()};
  if (!(entry->attr & ATTR_DIR)) return std::unexpected{-ENOTDIR};

  void *memory = memalign(alignof(fs_dir_stream), sizeof(fs_dir_stream));
  if (!memory) return std::unexpected{-ENOMEM};
  return new (memory) fs_dir_stream{volume, first_cluster(volume, *entry)};
}

std::expected<const fs_dirent *, int> fat_readdir(fs_dir_stream *stream) {
  DirectoryEntry &entry = stream->entry;
  int error = stream->reader.next(entry);
  if (error == -ENOENT) return nullptr;
  if (error) return std::unexpected{error};

  fs_dirent &out = stream->dirent;
  const dir_entry &record = entry.record;
  strlcpy(out.name, entry.approximate ? entry.short_name : entry.name(), sizeof out.name);
  out.attr = record.attr;
  fat2rtc(record.cdate, record.ctime, &out.create_time);
  fat2rtc(record.date, record.time, &out.change_time);
  fat2rtc(record.adate, 0, &out.access_time);
  out.type = entry.is_directory() ? FS_DT_DIR : FS_DT_REG;
  out.size = entry.is_directory() ? 0 : u32{record.size};
  return &out;
}

void fat_closedir(fs_dir_stream *stream) {
  stream->~fs_dir_stream();
  free(stream);
}

int fat_uuid(char *uuid_str) {
  Volume volume;
  if (int error = read_bootsectandvi(volume)) return error;
  const u8 *id = volume.info.volume_id;
  snprintf(uuid_str, 10, "%02X%02X-%02X%02X", id[3], id[2], id[1], id[0]);
  return 0;
}

int file_fat_detectfs() {
  Volume volume;
  int error = read_bootsectandvi(volume);
  if (!volume.device) {
    printf("No current device\n");
    return -ENODEV;
  }
  printf("Interface:  %s\n", blk_get_uclass_name(volume.device->uclass_id));
  printf("  Device %d: ", volume.device->devnum);
  dev_print(volume.device);
  if (error) {
    printf("\nNo valid FAT fs found\n");
    return error;
  }
  printf("Filesystem: %.5s \"%.11s\"\n", volume.info.fs_type, volume.info.volume_label);
  return 0;
}

}  // namespace tarn
