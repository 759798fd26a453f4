// The volume's journal: replaying what another system left in it, and keeping the old contents of the blocks that the
// loader is about to change.
#pragma once

#include "ext4_journal_format.h"
#include "fs/ext4/ext4_volume.h"

namespace tarn {

class Journal {
 public:
  explicit Journal(ext_filesystem &fs) : fs_{fs} {}

  // For writing. True also when the volume has none. Prints why not.
  [[nodiscard]] bool open();
  // For reading, without messages; false also when there is none.
  [[nodiscard]] bool load();
  bool exists() const { return exists_; }
  bool needs_replay() const { return sb_.s_start; }

  // Finishes what was interrupted. The volume must be read anew afterwards.
  [[nodiscard]] bool replay();

  // How many blocks one transaction can keep.
  u64 capacity() const;

  // From the return of keep() until finish(), a restart brings back the blocks as they are now. `blocks` are their
  // numbers.
  [[nodiscard]] bool keep(const u64 *blocks, size_t count);
  [[nodiscard]] bool finish();

 private:
  friend class JournalReplay;

  bool is_sound() const;
  [[nodiscard]] bool read(u32 index, void *buffer);
  [[nodiscard]] bool write(u32 index, const void *buffer);
  [[nodiscard]] bool write_superblock();
  u64 place(u32 index);
  u32 after(u32 index, u32 steps = 1) const;
  bool has_checksums() const { return sb_.s_feature_incompat & JBD2_INCOMPAT_CSUM_V3; }
  bool has_wide_numbers() const { return sb_.s_feature_incompat & JBD2_INCOMPAT_64BIT; }
  u32 tag_size() const { return has_checksums() ? 16 : has_wide_numbers() ? 12 : 8; }
  u32 tags_per_block() const;
  // Commits did not wait for the blocks before them, and say by a checksum whether these must be there.
  bool checks_commits() const {
    return sb_.s_feature_incompat & JBD2_INCOMPAT_ASYNC_COMMIT && sb_.s_feature_compat & JBD2_COMPAT_CHECKSUM;
  }

  ext_filesystem &fs_;
  ext2_inode inode_{};
  journal_superblock_t sb_{};
  bool exists_ = false;
  u64 run_first_ = 0, run_length_ = 0, run_block_ = 0;  // the part of the journal that was mapped last
};

// Writes bytes at a byte offset of the partition.
[[nodiscard]] bool put_ext4(const ext_filesystem &fs, u64 off, const void *buf, u64 size);
[[nodiscard]] inline bool put_block(const ext_filesystem &fs, u64 block, const void *buffer) {
  return put_ext4(fs, block * fs.blksz, buffer, fs.blksz);
}

// The superblock's mark that the journal has to be looked at before the volume is used.
[[nodiscard]] bool set_needs_recovery(const ext_filesystem &fs, bool needed);

}  // namespace tarn
