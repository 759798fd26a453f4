// Finds the directory and the entry of a file or directory that is to be changed.
#include "fs/fat/target.h"

#include "common/text/format.h"
#include "fs/fat/chain.h"
#include "fs/fat/directory_change.h"
#include "fs/fat/names.h"
#include "lib/error_codes.h"

namespace tarn {

int print_error(int error, const char *text) {
  printf("Error: %s\n", text);
  return error;
}

void set_first_cluster(dir_entry &record, u32 cluster) {
  record.start = u16(cluster);
  record.starthi = u16(cluster >> 16);
}

int Target::open(const char *path) {
  PathParts parts = split_path(path);
  name = parts.name;
  if (int error = open_volume(volume)) return error;
  auto found = resolve_path(volume, table, parts.directory);
  int error = !found ? found.error() : found->attr & ATTR_DIR ? 0 : -ENOTDIR;
  if (error) printf("%.*s: doesn't exist (%d)\n", int(parts.directory.size()), parts.directory.data(), error);
  else directory = *found;
  return error;
}

int Target::open_for_new(const char *path) {
  name = split_path(path).name;
  if (name.empty() || !is_legal_name(name)) return -EINVAL;
  return open(path);
}

int Target::drop_damaged_chain() {
  int error = check_chain(volume, table, start());
  if (error != -EBADMSG) return error;
  set_first_cluster(entry.record, 0);
  return 0;
}

int Target::add(dir_entry record, u32 start) {
  set_first_cluster(record, start);
  int error = add_entry(volume, table, directory, name, record);
  // After a failed transfer, the entry may or may not be on the disk: its clusters must not be reused.
  if (error && error != -EIO) (void)release(start);  // the first error counts; lost clusters are harmless
  return error;
}

int Target::release(u32 start) {
  return release_chain(volume, table, start) ? print_error(-EIO, "flush fat buffer") : 0;
}

}  // namespace tarn
