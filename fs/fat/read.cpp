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

struct Stream {
  fs_dir_stream parent{};  // comes first: the caller's pointer is the record's
  fs_dirent dirent{};
  Volume volume;
  AllocationTable table{volume};
  DirectoryReader reader;
  DirectoryEntry entry;

  Stream(const Volume &volume, u32 start) : volume{volume}, reader{this->volume, table, start} {}
};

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
  return -1;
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
      return -1;
    }
    offset = 0;
    size -= part;
    to += part;
  }
  return 0;
}

}  // namespace

int fat_exists(const char *filename) { return find_on_volume(filename).has_value(); }

int fat_size(const char *filename, loff_t *size) {
  auto entry = find_on_volume(filename);
  if (!entry) return entry.error();
  *size = entry->attr & ATTR_DIR ? 0 : u32{entry->size};
  return 0;
}

int fat_read_file(const char *filename, void *buf, loff_t offset, loff_t len, loff_t *actread) {
  *actread = 0;
  Volume volume;
  if (int error = open_volume(volume)) return error;
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, filename);
  if (!entry) return entry.error();
  if (entry->attr & ATTR_DIR) return -ENOENT;

  loff_t left = loff_t{entry->size} - offset;
  if (left <= 0) return 0;
  if (len > 0 && len < left) left = len;
  int error = read_chain(volume, table, first_cluster(volume, *entry), u64(offset), u64(left), static_cast<u8 *>(buf));
  if (!error) *actread = left;
  return error;
}

int fat_opendir(const char *filename, fs_dir_stream **dirsp) {
  Volume volume;
  if (int error = open_volume(volume)) return error;
  AllocationTable table{volume};
  auto entry = resolve_path(volume, table, filename);
  if (!entry) return entry.error();
  if (!(entry->attr & ATTR_DIR)) return -ENOTDIR;

  void *memory = memalign(alignof(Stream), sizeof(Stream));
  if (!memory) return -ENOMEM;
  *dirsp = &(new (memory) Stream{volume, first_cluster(volume, *entry)})->parent;
  return 0;
}

int fat_readdir(fs_dir_stream *dirs, fs_dirent **dentp) {
  auto *stream = reinterpret_cast<Stream *>(dirs);
  DirectoryEntry &entry = stream->entry;
  if (int error = stream->reader.next(entry)) return error;

  fs_dirent &out = stream->dirent;
  const dir_entry &record = entry.record;
  strlcpy(out.name, entry.approximate ? entry.short_name : entry.name(), sizeof out.name);
  out.attr = record.attr;
  fat2rtc(record.cdate, record.ctime, &out.create_time);
  fat2rtc(record.date, record.time, &out.change_time);
  fat2rtc(record.adate, 0, &out.access_time);
  out.type = entry.is_directory() ? FS_DT_DIR : FS_DT_REG;
  out.size = entry.is_directory() ? 0 : u32{record.size};
  *dentp = &out;
  return 0;
}

void fat_closedir(fs_dir_stream *dirs) {
  auto *stream = reinterpret_cast<Stream *>(dirs);
  stream->~Stream();
  free(stream);
}

int fat_uuid(char *uuid_str) {
  Volume volume;
  if (read_bootsectandvi(volume)) return -1;
  const u8 *id = volume.info.volume_id;
  return snprintf(uuid_str, 10, "%02X%02X-%02X%02X", id[3], id[2], id[1], id[0]) == 9 ? 0 : -1;
}

int file_fat_detectfs() {
  Volume volume;
  int error = read_bootsectandvi(volume);
  if (!volume.device) {
    printf("No current device\n");
    return 1;
  }
  printf("Interface:  %s\n", blk_get_uclass_name(volume.device->uclass_id));
  printf("  Device %d: ", volume.device->devnum);
  dev_print(volume.device);
  if (error) {
    printf("\nNo valid FAT fs found\n");
    return 1;
  }
  printf("Filesystem: %.5s \"%.11s\"\n", volume.info.fs_type, volume.info.volume_label);
  return 0;
}

}  // namespace tarn
