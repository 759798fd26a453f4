// Deleting files and directories, and making directories.
#include <algorithm>

#include "common/console/log.h"
#include "common/text/format.h"
#include "fs/fat/chain.h"
#include "fs/fat/directory_change.h"
#include "fs/fat/fat.h"
#include "fs/fat/target.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Every directory but the root lists itself and its parent.
constexpr int kOwnEntries = 2;

int check_empty(Target &target) {
  if (is_root(target.volume, target.entry.record)) return -EIO;  // only a damaged volume has an entry for the root
  DirectoryReader reader{target.volume, target.table, target.start()};
  FatDirectoryEntry entry;
  int entries = 0, error;
  while (!(error = reader.next(entry))) ++entries;
  // The reader reports the end of the directory as -ENOENT. After another error the count is
  // incomplete and proves nothing.
  if (error != -ENOENT) return error;
  if (entries <= kOwnEntries) return 0;
  printf("Error: directory is not empty: %d\n", entries);
  return -EINVAL;
}

// `name` may have at most 8 bytes, the size of the field that it is copied to; the rest stays
// blank.
dir_entry directory_record(std::string_view name, u32 cluster) {
  dir_entry record{};
  memset(&record.nameext, ' ', sizeof record.nameext);
  memcpy(record.nameext.name, name.data(), name.size());
  record.attr = ATTR_DIR | ATTR_ARCH;
  set_first_cluster(record, cluster);
  return record;
}

int write_empty_directory(Target &target, u32 cluster) {
  const FatVolume &volume = target.volume;
  HeapPtr<u8> contents = allocate_blocks(volume.device, volume.cluster_sectors);
  if (!contents) return -ENOMEM;
  // The zeros after the two entries matter: a name that starts with 0 marks the end of the
  // directory.
  memset(contents.get(), 0, volume.cluster_size);
  // ".." refers to the root as cluster 0, even on FAT32, where the root has a cluster number of
  // its own.
  u32 parent = is_root(volume, target.directory) ? 0 : first_cluster(volume, target.directory);
  const dir_entry own[kOwnEntries] = {directory_record(".", cluster), directory_record("..", parent)};
  memcpy(contents.get(), own, sizeof own);
  if (volume.write(volume.sector_of(cluster), volume.cluster_sectors, contents.get())) return 0;
  return print_error(-EIO, "writing contents");
}

}  // namespace

int FatFileSystem::remove(const char *path) {
  Target target{device_, partition_};
  if (int error = target.open(path)) return error;
  if (target.name.empty()) return print_error(-EINVAL, "cannot remove root");
  // The chain of "." is that of the directory itself, to which its parent would still refer after
  // the release.
  if (target.name == "." || target.name == "..") return -EINVAL;
  if (int error = target.find()) {
    log_err(LOGC_FS, "%.*s: doesn't exist (%d)\n", int(target.name.size()), target.name.data(), error);
    return error;
  }

  if (target.entry.is_directory()) {
    if (int error = check_empty(target)) return error;
  }
  // If the chain is damaged, this sets the start to 0, so that release() below doesn't follow it.
  // The entry goes before the clusters do: an interruption in between only loses clusters, and
  // leaves no entry that refers to free ones.
  if (int error = target.drop_damaged_chain()) return error;
  if (int error = remove_entry(target.volume, target.entry)) return error;
  return target.release(target.start());
}

int FatFileSystem::make_directory(const char *path) {
  Target target{device_, partition_};
  if (int error = target.open_for_new(path)) return error;
  int missing = target.find();
  if (!missing) {
    char shown[kLongestName + 1]{};
    std::ranges::transform(target.name, shown, lower_case);
    printf("%s: already exists\n", shown);
    return -EEXIST;
  }
  // Only -ENOENT shows that the name is unused.
  if (missing != -ENOENT) return missing;

  auto cluster = allocate_chain(target.volume, target.table, 1);
  if (!cluster) return cluster.error();
  // The cluster gets its contents before an entry refers to it, so the new directory never shows
  // what the cluster held before.
  if (int error = write_empty_directory(target, *cluster)) {
    (void)target.release(*cluster);  // the first error counts; lost clusters are harmless
    return error;
  }
  // The name and cluster given here are placeholders: add() sets the cluster and passes on the
  // target's name.
  return target.add(directory_record("", 0), *cluster);
}

}  // namespace tarn
