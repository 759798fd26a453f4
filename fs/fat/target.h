// The file or directory that is to be written, created or deleted.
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
  dir_entry directory;      // the one that contains it
  std::string_view name;    // points into the path
  FatDirectoryEntry entry;  // set by find()

  // Splits the path and finds the directory. open_for_new() also checks that the name is allowed for a new file.
  [[nodiscard]] int open(const char *path);
  [[nodiscard]] int open_for_new(const char *path);
  // Returns 0, -ENOENT if there is no such entry, or another error if the directory can't be read.
  [[nodiscard]] int find() { return find_entry(volume, table, directory, name, Match::exactly, entry); }
  u32 start() const { return first_cluster(volume, entry.record); }

  // If the chain is damaged, removes it from `entry` without releasing its clusters: they may belong to other files.
  [[nodiscard]] int drop_damaged_chain();
  // Adds an entry for clusters that are already written. If that fails, they are released, unless the entry may be on
  // the disk.
  [[nodiscard]] int add(dir_entry record, u32 start);
  // Releases clusters that no entry refers to any more.
  [[nodiscard]] int release(u32 start);
};

}  // namespace tarn
