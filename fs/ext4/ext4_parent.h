// The directory that receives a file: finding it, and changing its entries.
#pragma once

#include "ext4_allocation.h"
#include "ext4_directory.h"

namespace tarn {

class ParentDirectory {
 public:
  explicit ParentDirectory(ext_filesystem &fs) : fs_{fs} {}

  // Finds the directory that `path` is in. Prints a message if no file can be written there.
  [[nodiscard]] bool find(const char *path);

  // The inode that has the name now; 0 if there is none.
  u32 existing() const { return existing_; }
  // Whether the directory needs another block for the new entry.
  bool must_grow() const { return !existing_ && !room_block_; }

  // Makes the name refer to inode `ino`, and adds the name if it doesn't exist.
  [[nodiscard]] bool ext4fs_update_parent_dentry(Transaction &transaction, Allocation &allocation, u32 ino, u8 type);
  [[nodiscard]] bool ext4fs_filename_unlink(Transaction &transaction);

 private:
  u8 stored_type(u8 type) const { return fs_.sb.feature_incompat & INCOMPAT_FILETYPE ? type : u8(FILETYPE_UNKNOWN); }
  void put_entry(u8 *place, u32 ino, u32 length, u8 type) const;
  [[nodiscard]] bool search_dir();
  [[nodiscard]] bool grow(Transaction &transaction, Allocation &allocation, u32 ino, u8 type);

  ext_filesystem &fs_;
  ext2fs_node node_;
  std::string_view name_;
  u32 existing_ = 0;
  u64 entry_block_ = 0;
  u32 entry_offset_ = 0, previous_offset_ = 0;
  u64 room_block_ = 0;
  u32 room_offset_ = 0;
};

}  // namespace tarn
