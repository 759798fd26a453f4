// The file that a new one replaces.
#pragma once

#include "ext4_allocation.h"
#include "ext4_block_map.h"

namespace tarn {

class OldFile {
 public:
  // Prints why the file can't be replaced.
  bool open(Allocation &allocation, u32 ino);

  bool has_one_name() const { return ino_ && inode_.nlinks == 1; }
  // How many become free with it.
  u64 blocks() const { return has_one_name() ? blocks_ : 0; }

  // The name leads to another file now; if it was the only one, to a new file in the same inode.
  bool replace(Transaction &transaction, Allocation &allocation);
  // The name is gone.
  bool remove(Transaction &transaction, Allocation &allocation);

 private:
  template <class Visit>
  bool for_each_block_range(Visit visit);
  bool release_attributes(Transaction &transaction, Allocation &allocation);
  bool leave_orphans(Transaction &transaction);

  u32 ino_ = 0;
  ext2_inode inode_{};
  u64 blocks_ = 0;
};

}  // namespace tarn
