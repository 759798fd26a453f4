// The directory that receives a file: finding it, and changing its entries.
#pragma once

#include "ext4_allocation.h"
#include "ext4_directory.h"

namespace tarn {

class ParentDirectory {
 public:
  // Prints why the path can't name a new file.
  bool find(const char *path);

  // The file that has the name now; 0: none.
  u32 existing() const { return existing_; }
  // Whether adding the entry takes one more block for the directory.
  bool must_grow() const { return !existing_ && !room_block_; }

  // Lets the name lead to `ino`, whether it existed or not.
  bool ext4fs_update_parent_dentry(Transaction &transaction, Allocation &allocation, u32 ino, u8 type);
  bool ext4fs_filename_unlink(Transaction &transaction);

 private:
  bool search_dir();
  bool grow(Transaction &transaction, Allocation &allocation, u32 ino, u8 type);

  ext2fs_node node_;
  std::string_view name_;
  u32 existing_ = 0;
  u64 entry_block_ = 0;
  u32 entry_offset_ = 0, previous_offset_ = 0;
  u64 room_block_ = 0;
  u32 room_offset_ = 0;
};

}  // namespace tarn
