// The file that a new one replaces.
#pragma once

#include "ext4_allocation.h"
#include "ext4_block_map.h"

namespace tarn {

class OldFile {
 public:
  explicit OldFile(ext_filesystem &fs) : fs_{fs} {}

  // Prints why the file can't be replaced.
  [[nodiscard]] bool open(Allocation &allocation, u32 ino);

  bool has_one_name() const { return ino_ && inode_.nlinks == 1; }
  // How many blocks become free with the file.
  u64 blocks() const { return has_one_name() ? blocks_ : 0; }

  // Gives up the old contents, after the name was assigned to a new file. If the old file has other names, only its
  // link count changes; otherwise, the new file uses its inode.
  [[nodiscard]] bool replace(Transaction &transaction, Allocation &allocation);
  // The same, after the name was deleted: if there is no other name, the inode is released, too.
  [[nodiscard]] bool remove(Transaction &transaction, Allocation &allocation);

 private:
  template <class Visit>
  [[nodiscard]] bool for_each_block_range(Visit visit);
  [[nodiscard]] bool release_attributes(Transaction &transaction, Allocation &allocation);
  [[nodiscard]] bool leave_orphans(Transaction &transaction);

  ext_filesystem &fs_;
  u32 ino_ = 0;
  ext2_inode inode_{};
  u64 blocks_ = 0;
};

}  // namespace tarn
