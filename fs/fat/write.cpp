// Writes files. If this is interrupted, the volume holds either the old or the new version: new contents are written to
// free clusters, then a single directory sector is changed to refer to them, and only then are the old clusters
// released.
// There are two exceptions. If there isn't enough space for both versions, the old one is released first, provided that
// the caller allows it. And changes to a part of a file are made in place, so that only some of them may take effect.
#include <algorithm>

#include "common/text/format.h"
#include "fs/fat/chain.h"
#include "fs/fat/directory_change.h"
#include "fs/fat/fat.h"
#include "fs/fat/target.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr loff_t kLargestFile = 0xffffffff;

// --- Contents ---

// If a sector is only partly written, `keeps_rest` tells whether its other bytes are kept or set to zero.
int write_bytes(const FatVolume &volume, ChainCursor &to, ByteView data, bool keeps_rest) {
  const u64 sector_size = volume.sector_size;
  HeapPtr<u8> edge;
  while (!data.empty()) {
    auto extent = to.take(data.size());
    if (!extent) return extent.error();
    for (u64 at = extent->offset, end = at + extent->size, size; at < end; at += size, data = data.subspan(size)) {
      auto *bytes = reinterpret_cast<const u8 *>(data.data());
      u64 sector = extent->sector + at / sector_size, within = at % sector_size, count = 1;
      size = std::min(end - at, sector_size - within);
      if (size == sector_size) {
        count = (end - at) / sector_size;
        size = count * sector_size;
      } else {
        if (!edge) edge = allocate_blocks(volume.device, 1);
        if (!edge) return -ENOMEM;
        memset(edge.get(), 0, sector_size);
        if (keeps_rest && !volume.read(sector, 0, sector_size, edge.get())) return -EIO;
        memcpy(&edge[within], bytes, size);
        bytes = edge.get();
      }
      if (!volume.write(sector, count, bytes)) return -EIO;
    }
  }
  return 0;
}

int no_space(u64 size) {
  printf("Error: no space left: %llu\n", size);
  return -ENOSPC;
}

int writing_failed() { return print_error(-EIO, "writing contents"); }

u64 clusters_for(const FatVolume &volume, u64 size) { return (size + volume.cluster_size - 1) / volume.cluster_size; }

// Writes the whole contents to newly allocated clusters, and returns the first one.
std::expected<u32, int> write_new_chain(const FatVolume &volume, AllocationTable &table, ByteView data) {
  auto start = allocate_chain(volume, table, clusters_for(volume, data.size()));
  if (!start) return start;
  ChainCursor to{volume, table, *start};
  if (int error = write_bytes(volume, to, data, false)) {
    (void)release_chain(volume, table, *start);  // the first error counts; lost clusters are harmless
    return std::unexpected{error};
  }
  return start;
}

int new_chain_failed(int error, ByteView data) {
  if (error == -ENOSPC) no_space(data.size());
  return writing_failed();
}

// Changes the length of a file's chain from what `old_size` bytes need to what `size` bytes need. Also releases
// clusters that another system has preallocated after the end of the file.
int fit_chain(const FatVolume &volume, AllocationTable &table, u32 start, u64 old_size, u64 size) {
  const u64 kept = clusters_for(volume, std::min(old_size, size));
  u32 last = start;
  for (u64 i = 1; i < kept; ++i) {
    auto following = table.next(last);
    if (!following) return following.error();
    if (!*following) return -EIO;  // shorter than the entry says
    last = *following;
  }
  auto added = allocate_chain(volume, table, clusters_for(volume, size) - kept, last);
  if (!added) return added.error() == -ENOSPC ? no_space(size - old_size) : added.error();
  auto surplus = table.next(last);
  if (!surplus) return surplus.error();
  if (!*added && !*surplus) return 0;
  if (int error = table.set(last, *added ? *added : kEndOfChain)) return error;
  if (int error = table.flush()) return error;
  return release_chain(volume, table, *surplus);
}

// --- The file ---

// Whether new contents fit if the old ones are released first.
bool fits_without_old(Target &target, u64 size) {
  u64 missing = clusters_for(target.volume, size);
  for (u32 cluster = target.start(); missing && target.volume.is_cluster(cluster); --missing) {
    auto following = target.table.next(cluster);
    if (!following) return false;
    cluster = *following;
  }
  return has_free_clusters(target.volume, target.table, missing);
}

int make_empty(Target &target) {
  u32 old_start = target.start();
  set_first_cluster(target.entry.record, 0);
  target.entry.record.size = 0;
  if (int error = update_entry(target.volume, target.entry)) return error;
  return target.release(old_start);
}

int replace_contents(Target &target, ByteView data, bool old_may_go_first) {
  auto start = write_new_chain(target.volume, target.table, data);
  // There isn't enough space for both versions. Only in this case can a power cut cost the old one.
  if (!start && start.error() == -ENOSPC && old_may_go_first && fits_without_old(target, data.size())) {
    if (int error = make_empty(target)) return error;
    start = write_new_chain(target.volume, target.table, data);
  }
  if (!start) return new_chain_failed(start.error(), data);
  u32 old_start = target.start();
  set_first_cluster(target.entry.record, *start);
  target.entry.record.size = u32(data.size());
  if (int error = update_entry(target.volume, target.entry)) return error;
  return target.release(old_start);
}

// Keeps the other bytes of sectors that are part of the file already. New sectors are padded with zeros.
int write_in_place(Target &target, u64 position, ByteView data) {
  const u64 old_end = align_up(u64{target.entry.record.size}, u64{target.volume.sector_size});
  const size_t there = std::min(data.size(), size_t(old_end - position));
  ChainCursor to{target.volume, target.table, target.start()};
  int error = to.skip(position);
  if (!error) error = write_bytes(target.volume, to, data.first(there), true);
  if (error) printf("Error get-and-setting cluster\n");
  else error = write_bytes(target.volume, to, data.subspan(there), false);
  return error;
}

// Writes data from `position` on. The file then ends after the data. Added clusters have no effect until the entry has
// the new size.
int write_from(Target &target, u64 position, ByteView data) {
  const FatVolume &volume = target.volume;
  const u64 old_size = target.entry.record.size, size = position + data.size();
  const u32 start = target.start();
  if (size > old_size && fit_chain(volume, target.table, start, old_size, size)) return writing_failed();
  if (write_in_place(target, position, data)) {
    if (size > old_size) (void)fit_chain(volume, target.table, start, size, old_size);  // the first error counts
    return writing_failed();
  }
  target.entry.record.size = u32(size);
  if (int error = update_entry(volume, target.entry)) return error;
  return size < old_size ? fit_chain(volume, target.table, start, old_size, size) : 0;
}

int create(Target &target, ByteView data) {
  auto start = write_new_chain(target.volume, target.table, data);
  if (!start) return new_chain_failed(start.error(), data);
  dir_entry record{};
  record.attr = ATTR_ARCH;
  record.size = u32(data.size());
  return target.add(record, *start);
}

int write_file(Target &&target, const char *path, loff_t pos, ByteView data, bool old_may_go_first) {
  if (int error = target.open_for_new(path)) return error;
  int missing = target.find();
  if (missing && missing != -ENOENT) return missing;
  if (!missing && target.entry.is_directory()) return -EISDIR;

  loff_t old_size = missing ? 0 : loff_t{target.entry.record.size};
  if (pos == -1 && !missing) pos = old_size;
  if (pos < 0 || pos > old_size || data.size() > u64(kLargestFile - pos)) return -EINVAL;
  if (missing) return create(target, data);
  if (target.drop_damaged_chain() || (pos && !target.start())) return writing_failed();
  return pos ? write_from(target, u64(pos), data) : replace_contents(target, data, old_may_go_first);
}

}  // namespace

int FatFileSystem::write_at(const char *path, loff_t position, ByteView data) {
  return write_file({device_, partition_}, path, position, data, true);
}

int FatFileSystem::replace(const char *path, ByteView contents) {
  return write_file({device_, partition_}, path, 0, contents, false);
}

int FatFileSystem::write(const char *path, ByteView data, u64 offset) {
  return offset > u64(kLargestFile) ? -EINVAL : write_at(path, loff_t(offset), data);
}

int FatFileSystem::patch(const char *path, ByteView data, u64 offset) {
  Target target{device_, partition_};
  if (int error = target.open(path)) return error;
  if (int error = target.find()) return error;
  const u64 size = target.entry.record.size;
  if (target.entry.is_directory() || offset > size || data.size() > size - offset) return -EINVAL;
  return write_in_place(target, offset, data) ? writing_failed() : 0;
}

bool FatFileSystem::has_room(u64 size) {
  FatVolume volume{device_, partition_};
  if (open_volume(volume)) return false;
  AllocationTable table{volume, AllocationTable::kWriterSectors};
  return has_free_clusters(volume, table, clusters_for(volume, size));
}

}  // namespace tarn
