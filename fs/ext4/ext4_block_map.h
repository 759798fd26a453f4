// Which blocks of the volume a file consists of. Extents and the older tables of block numbers look the same from here.
#pragma once

#include "ext4_volume.h"

namespace tarn {

struct BlockRun {
  enum Kind : u8 {
    DATA,
    UNWRITTEN,  // reserved for the file, but it reads as zeros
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

// Visits the file's blocks from `first` up to `end` in order, in runs as long as they are contiguous. The result of the
// visitor that ended the walk, a negative error after a message when the map is damaged, or 0.
[[nodiscard]] int walk_blocks(const ext_filesystem &fs, const ext2_inode &inode, u64 first, u64 end,
                              RunVisitor &visitor);

template <class Function>
[[nodiscard]] int for_each_run(const ext_filesystem &fs, const ext2_inode &inode, u64 first, u64 end,
                               Function function) {
  RunFunction visitor{function};
  return walk_blocks(fs, inode, first, end, visitor);
}

// Behind the last block that any file can have.
constexpr u64 ALL_BLOCKS = u64(1) << 32;

// The block behind one of the file's; 0 for a hole, negative after a message.
[[nodiscard]] s64 read_allocated_block(const ext_filesystem &fs, const ext2_inode &inode, u64 fileblock);

}  // namespace tarn
