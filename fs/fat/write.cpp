// Writing and deleting. Whatever happens in between, the volume holds a file as it was before or as it is afterwards:
// new contents go to free clusters, the writing of one directory sector makes them the file's, and only then are the
// old clusters given back. Only where old and new don't fit side by side the old ones go first, if the caller allows
// it.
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
constexpr u64 kCopyChunk = 65536;

// --- Contents ---

// What a file is to become: `kept` bytes of the old contents, then the new data.
struct Contents {
  u32 old_start;
  u64 kept;
  const u8 *data;
  u64 size;
  bool old_may_go_first = false;

  u64 total() const { return kept + size; }
};

// Only the last piece of a file may end within a sector, which is then filled with zeros.
int write_bytes(const Volume &volume, ChainCursor &to, const u8 *data, u64 size) {
  while (size) {
    auto extent = to.take(size);
    if (!extent) return extent.error();
    u64 sector = extent->sector + extent->offset / volume.sector_size;
    u64 whole = extent->size / volume.sector_size, tail = extent->size % volume.sector_size;
    if (whole && !volume.write(sector, whole, data)) return -EIO;
    if (tail) {
      HeapPtr<u8> last = allocate_blocks(volume.device, 1);
      if (!last) return -ENOMEM;
      memset(last.get(), 0, volume.sector_size);
      memcpy(last.get(), data + whole * volume.sector_size, tail);
      if (!volume.write(sector + whole, 1, last.get())) return -EIO;
    }
    data += extent->size;
    size -= extent->size;
  }
  return 0;
}

int read_bytes(const Volume &volume, ChainCursor &from, u8 *data, u64 size) {
  while (size) {
    auto extent = from.take(size);
    if (!extent) return extent.error();
    if (!volume.read(extent->sector, extent->offset, extent->size, data)) return -EIO;
    data += extent->size;
    size -= extent->size;
  }
  return 0;
}

// Writes the contents from byte `start` on, the beginning of a sector; `from` and `to` stand there.
int write_contents(const Volume &volume, Contents contents, u64 start, ChainCursor from, ChainCursor to) {
  HeapPtr<u8> chunk;
  while (start < contents.kept) {
    if (!chunk) chunk = allocate_blocks(volume.device, kCopyChunk / volume.sector_size);
    if (!chunk) return -ENOMEM;
    u64 size = std::min(kCopyChunk, contents.kept - start);
    if (int error = read_bytes(volume, from, chunk.get(), size)) return error;
    // The new data begins in the sector where the old ends.
    u64 fill = std::min<u64>(-size % volume.sector_size, contents.size);
    memcpy(&chunk[size], contents.data, fill);
    contents.data += fill;
    contents.size -= fill;
    if (int error = write_bytes(volume, to, chunk.get(), size + fill)) return error;
    start += size;
  }
  return write_bytes(volume, to, contents.data, contents.size);
}

int no_space(u64 size) {
  printf("Error: no space left: %llu\n", size);
  return -ENOSPC;
}

int writing_failed() { return print_error(-EIO, "writing contents"); }

int new_chain_failed(int error, const Contents &contents) {
  if (error == -ENOSPC) no_space(contents.total());
  return writing_failed();
}

u64 clusters_for(const Volume &volume, u64 size) { return (size + volume.cluster_size - 1) / volume.cluster_size; }

// Writes the whole contents to clusters of their own.
std::expected<u32, int> write_new_chain(const Volume &volume, AllocationTable &table, const Contents &contents) {
  auto start = allocate_chain(volume, table, clusters_for(volume, contents.total()));
  if (!start) return start;
  ChainCursor from{volume, table, contents.old_start}, to{volume, table, *start};
  if (int error = write_contents(volume, contents, 0, from, to)) {
    (void)release_chain(volume, table, *start);  // the error is told; lost clusters harm nobody
    return std::unexpected{error};
  }
  return start;
}

int relink(AllocationTable &table, u32 last, u32 next) {
  if (int error = table.set(last, next ? next : kEndOfChain)) return error;
  return table.flush();
}

// Lengthens the file: the new data goes behind the old, where nobody looks until the entry tells the new size.
int append(const Volume &volume, AllocationTable &table, const Contents &contents) {
  u64 start = align_down(contents.kept, volume.sector_size);
  u64 clusters = (contents.kept - 1) / volume.cluster_size, room = (clusters + 1) * volume.cluster_size;
  u32 last = contents.old_start;
  for (u64 i = 0; i < clusters; ++i) {
    auto following = table.next(last);
    if (!following) return following.error();
    if (!*following) return -EIO;  // shorter than the entry says
    last = *following;
  }
  u64 more = contents.total() > room ? contents.total() - room : 0;
  auto added = allocate_chain(volume, table, (more + volume.cluster_size - 1) / volume.cluster_size, last);
  if (!added) return added.error() == -ENOSPC ? no_space(contents.size) : added.error();
  // Clusters behind the end of the file, which some systems reserve, make room for the new ones.
  auto surplus = table.next(last);
  if (!surplus) return surplus.error();
  // A link to clusters that hold no data yet does no harm, since the size is still the old one.
  if (*added || *surplus) {
    if (int error = relink(table, last, *added)) return error;
    if (int error = release_chain(volume, table, *surplus)) return error;
  }
  ChainCursor from{volume, table, contents.old_start};
  int error = from.skip(start);
  if (!error) error = write_contents(volume, contents, start, from, from);
  if (error && !relink(table, last, 0)) (void)release_chain(volume, table, *added);  // as above
  return error;
}

// --- The file ---

// Whether new contents that need nothing of the old ones fit when those are given up.
bool fits_without_old(Target &target, const Contents &contents) {
  if (!contents.old_may_go_first || contents.kept || !contents.old_start) return false;
  u64 missing = clusters_for(target.volume, contents.total());
  for (u32 cluster = contents.old_start; missing && cluster; --missing) {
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

int replace_contents(Target &target, Contents contents) {
  auto start = write_new_chain(target.volume, target.table, contents);
  // The only case in which a power cut costs the old file: there is no room for both.
  if (!start && start.error() == -ENOSPC && fits_without_old(target, contents)) {
    if (int error = make_empty(target)) return error;
    contents.old_start = 0;
    start = write_new_chain(target.volume, target.table, contents);
  }
  if (!start) return new_chain_failed(start.error(), contents);
  dir_entry &record = target.entry.record;
  set_first_cluster(record, *start);
  record.size = u32(contents.total());
  if (int error = update_entry(target.volume, target.entry)) return error;
  return target.release(contents.old_start);
}

int overwrite(Target &target, Contents contents) {
  dir_entry &record = target.entry.record;
  u64 position = contents.kept;
  bool has_clusters = contents.old_start || record.size;
  if (has_clusters && check_chain(target.volume, target.table, contents.old_start)) return writing_failed();
  if (!position || position < record.size) return replace_contents(target, contents);
  if (!contents.size) return 0;
  if (append(target.volume, target.table, contents)) return writing_failed();
  record.size = u32(contents.total());
  return update_entry(target.volume, target.entry);
}

int create(Target &target, const u8 *data, u64 size) {
  const Contents contents{.old_start = 0, .kept = 0, .data = data, .size = size};
  auto start = write_new_chain(target.volume, target.table, contents);
  if (!start) return new_chain_failed(start.error(), contents);
  dir_entry record{};
  record.attr = ATTR_ARCH;
  record.size = u32(size);
  return target.add(record, *start);
}

int write_file(Target &&target, const char *path, loff_t pos, ByteView contents, bool old_may_go_first) {
  if (int error = target.open_for_new(path)) return error;
  int missing = target.find();
  if (missing && missing != -ENOENT) return missing;
  if (!missing && target.entry.is_directory()) return -EISDIR;
  if (!missing && target.is_protected()) return -EACCES;

  loff_t old_size = missing ? 0 : loff_t{target.entry.record.size};
  if (pos == -1 && !missing) pos = old_size;
  if (pos < 0 || pos > old_size || contents.size() > u64(kLargestFile - pos)) return -EINVAL;
  auto *data = reinterpret_cast<const u8 *>(contents.data());
  if (missing) return create(target, data, contents.size());
  return overwrite(target, {target.start(), u64(pos), data, contents.size(), old_may_go_first});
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

bool FatFileSystem::has_room(u64 size) {
  Volume volume{device_, partition_};
  if (open_volume(volume)) return false;
  AllocationTable table{volume, AllocationTable::kWriterSectors};
  return has_free_clusters(volume, table, clusters_for(volume, size));
}

}  // namespace tarn
