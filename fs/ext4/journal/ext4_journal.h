// The volume's journal: replaying what another system left in it, and keeping the old contents of the blocks that the
// loader is about to change.
#pragma once

#include "ext4_journal_format.h"
#include "fs/ext4/ext4_volume.h"

namespace tarn {

class Journal {
 public:
  explicit Journal(ext_filesystem &fs) : fs_{fs} {}

  // Prepares for writing. Returns true also if the volume has no journal; prints a message on failure.
  [[nodiscard]] bool open();
  // Prepares for reading, without printing messages. Returns false also if the volume has no journal.
  [[nodiscard]] bool load();
  bool exists() const { return exists_; }
  bool needs_replay() const { return sb_.s_start; }
  // Small changes since the last transaction may be stored as fast commits. The loader doesn't replay them: it reads
  // the state before them, and doesn't write.
  bool has_fast_commits() const { return sb_.s_feature_incompat & JBD2_INCOMPAT_FAST_COMMIT; }

  // Completes the transactions of an interrupted system. The volume must be mounted again afterwards.
  [[nodiscard]] bool replay();

  // How many blocks keep() can save.
  u64 capacity() const;

  // Saves the current contents of the blocks with these numbers in the journal. If the loader is interrupted before
  // finish(), replaying the journal restores them.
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
  // Whether commit blocks were written without waiting for the blocks before them. A checksum in the commit block then
  // tells whether those are complete.
  bool checks_commits() const {
    return sb_.s_feature_incompat & JBD2_INCOMPAT_ASYNC_COMMIT && sb_.s_feature_compat & JBD2_COMPAT_CHECKSUM;
  }

  ext_filesystem &fs_;
  ext2_inode inode_{};
  journal_superblock_t sb_{};
  bool exists_ = false;
  u64 run_first_ = 0, run_length_ = 0, run_block_ = 0;  // the run that place() found last
};

// Writes bytes at a byte offset in the partition.
[[nodiscard]] bool put_ext4(const ext_filesystem &fs, u64 off, const void *buf, u64 size);
[[nodiscard]] inline bool put_block(const ext_filesystem &fs, u64 block, const void *buffer) {
  return put_ext4(fs, block * fs.blksz, buffer, fs.blksz);
}

// Sets or clears the superblock's flag that the journal must be replayed before the volume is used.
[[nodiscard]] bool set_needs_recovery(const ext_filesystem &fs, bool needed);

}  // namespace tarn
