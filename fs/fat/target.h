// What a path names that is to be written, made or deleted.
#pragma once

#include "fs/fat/directory.h"

namespace tarn {

// Prints "Error: ..." and returns the error.
int print_error(int error, const char *text);

void set_first_cluster(dir_entry &record, u32 cluster);

struct Target {
  Target(blk_desc *device, const disk_partition &partition) : volume{device, partition} {}

  FatVolume volume;
  AllocationTable table{volume, AllocationTable::kWriterSectors};
  dir_entry directory;      // in which it lies
  std::string_view name;    // points into the path
  FatDirectoryEntry entry;  // as find() has found it

  // Splits the path and goes to the directory. The second form is for names that may be new.
  [[nodiscard]] int open(const char *path);
  [[nodiscard]] int open_for_new(const char *path);
  // 0, -ENOENT, or why nobody can tell.
  [[nodiscard]] int find() { return find_entry(volume, table, directory, name, Match::exactly, entry); }
  u32 start() const { return first_cluster(volume, entry.record); }

  // A damaged chain may lead into other files: nobody uses it any more, and nothing of it is given back.
  [[nodiscard]] int drop_damaged_chain();
  // Adds the entry for clusters that are written already; they are given back when that fails.
  [[nodiscard]] int add(dir_entry record, u32 start);
  // Gives clusters back that no entry names any more.
  [[nodiscard]] int release(u32 start);
};

}  // namespace tarn
