// Directories: reading their entries with long and short names, and resolving paths.
#pragma once

#include "fs/fat/volume.h"

namespace tarn {

// The location of a record in a directory.
struct RecordPlace {
  u64 sector;
  u32 offset;
};

struct FatDirectoryEntry {
  dir_entry record;
  RecordPlace places[kMostSlots + 1];  // of the slots of the long name, then of the record itself
  uint place_count;
  char long_name[kLongestName + 1];  // empty when there is none
  char short_name[14];
  bool approximate;  // the long name has characters that `long_name` cannot hold

  const char *name() const { return *long_name ? long_name : short_name; }
  bool is_directory() const { return record.attr & ATTR_DIR; }
};

class DirectoryReader {
 public:
  // A `start` of 0 means the root directory.
  DirectoryReader(const FatVolume &volume, AllocationTable &table, u32 start);

  // Returns 0, -ENOENT at the end, or another error if the directory can't be read.
  [[nodiscard]] int next(FatDirectoryEntry &entry);
  // The same for single records, used or not, up to the end of the space allocated for the directory.
  [[nodiscard]] int next_record(const dir_entry *&record, RecordPlace &place);
  // Valid once next_record() has reached the end.
  u32 last_cluster() const { return last_cluster_; }
  bool is_longest() const { return records_ == kMostRecords; }

 private:
  class LongName;
  [[nodiscard]] int next_extent();
  [[nodiscard]] int next_piece();

  // Small, because most directories are, and because the block cache keeps pieces of this size.
  static constexpr u32 kPieceSize = 4096;
  // Longer directories are assumed to be an endless chain of clusters.
  static constexpr u32 kMostRecords = 65536;

  alignas(64) u8 piece_[kPieceSize];
  const FatVolume &volume_;
  AllocationTable &table_;
  u64 sector_ = 0;         // of the piece
  u32 size_ = 0, at_ = 0;  // size of the piece, position in it
  u64 next_sector_ = 0;    // after the piece, in the same run of clusters
  u32 sectors_left_ = 0;
  u32 next_cluster_, last_cluster_ = 0;
  u32 records_ = 0;
};

bool equal_names(std::string_view a, std::string_view b);  // ignores case
char lower_case(char c);

u32 first_cluster(const FatVolume &volume, const dir_entry &record);
bool is_root(const FatVolume &volume, const dir_entry &directory);

// Looks a name up in a directory. Approximate matches, which are found if a long name has characters that `long_name`
// can't hold, are good enough only for reading.
enum class Match { exactly, approximately };
[[nodiscard]] int find_entry(const FatVolume &volume, AllocationTable &table, const dir_entry &directory,
                             std::string_view name, Match match, FatDirectoryEntry &entry);
// Returns the record of a file or directory. The root directory has no record: it gets a made-up one.
[[nodiscard]] std::expected<dir_entry, int> resolve_path(const FatVolume &volume, AllocationTable &table,
                                                         std::string_view path);

}  // namespace tarn
