// Maps a file's blocks to those of the volume, no matter whether the file uses extents or the older tables of block
// numbers.
#pragma once

#include "ext4_volume.h"

namespace tarn {

struct BlockRun {
  enum Kind : u8 {
    DATA,
    UNWRITTEN,  // allocated, but reads as zeros
    HOLE,
    MAPPING,  // blocks of the map itself; their `file_block` means nothing
  };
  Kind kind;
  u64 file_block;
  u64 block;
  u64 count;
};

class RunVisitor {
 public:
  // Anything but 0 ends the walk.
  [[nodiscard]] virtual int visit(const BlockRun &run) = 0;

 protected:
  ~RunVisitor() = default;
};

template <class Function>
class RunFunction final : public RunVisitor {
 public:
  explicit RunFunction(Function function) : function_{function} {}
  [[nodiscard]] int visit(const BlockRun &run) override { return function_(run); }

 private:
  Function function_;
};

// Visits the file's blocks from `first` up to `end` in order, each contiguous run in one call. Returns 0, the visitor's
// result if that ended the walk, or a negative error if the map is damaged, which also prints a message.
[[nodiscard]] int walk_blocks(const ext_filesystem &fs, const ext2_inode &inode, u64 first, u64 end,
                              RunVisitor &visitor);

template <class Function>
[[nodiscard]] int for_each_run(const ext_filesystem &fs, const ext2_inode &inode, u64 first, u64 end,
                               Function function) {
  RunFunction visitor{function};
  return walk_blocks(fs, inode, first, end, visitor);
}

// The `end` that includes every block of any file.
constexpr u64 ALL_BLOCKS = u64(1) << 32;

// Returns the number of the volume's block that holds block `fileblock` of the file, 0 if that is a hole or was never
// written, or a negative error.
[[nodiscard]] s64 read_allocated_block(const ext_filesystem &fs, const ext2_inode &inode, u64 fileblock);

}  // namespace tarn
