// Finds, checks and replays the journal, and writes the loader's own transaction to it.
#include "ext4_journal.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "ext4_journal_replay.h"
#include "fs/ext4/ext4_block_map.h"

namespace tarn {

// A write of this size fits into one block of any device, so that a power cut leaves either the old or the new content.
constexpr u32 SMALLEST_DEVICE_BLOCK = 512;

bool set_needs_recovery(const ext_filesystem &fs, bool needed) {
  alignas(64) ext2_sblock sb;
  // With 1024-byte blocks this is block 1, offset 0; with 4096-byte blocks it is block 0, offset
  // 1024.
  u64 block = EXT2_SUPERBLOCK_OFFSET / fs.blksz, offset = EXT2_SUPERBLOCK_OFFSET % fs.blksz;
  // The copy on the disk is changed, not fs.sb, so that no other field is written with a value
  // from memory.
  if (!fs.read_blocks(block, offset, sizeof sb, &sb)) return false;
  sb.feature_incompat = needed ? sb.feature_incompat | INCOMPAT_RECOVER : sb.feature_incompat & ~INCOMPAT_RECOVER;
  return put_ext4(fs, EXT2_SUPERBLOCK_OFFSET, &sb, SMALLEST_DEVICE_BLOCK);
}

bool Journal::load() {
  // Set before anything can fail, because open() must tell a missing journal from a damaged one.
  exists_ = fs_.sb.feature_compatibility & COMPAT_HAS_JOURNAL;
  if (!exists_ || fs_.sb.journal_dev || !fs_.read_inode(fs_.sb.journal_inode, &inode_)) return false;
  alignas(64) u8 superblock[sizeof sb_];
  s64 first = read_allocated_block(fs_, inode_, 0);
  if (first <= 0 || !fs_.read_blocks(u64(first), 0, sizeof superblock, superblock)) return false;
  memcpy(static_cast<void *>(&sb_), superblock, sizeof sb_);
  // Version 1 doesn't define these fields, so their bytes must not be taken for features.
  if (sb_.s_header.h_blocktype == JBD2_SUPERBLOCK_V1) sb_.s_feature_compat = sb_.s_feature_incompat = 0;
  return is_sound();
}

bool Journal::open() {
  bool sound = load();
  // Checksums are refused because keep() writes tags without them, and fast commits because
  // replay() would lose them. Reading needs neither check and calls load() directly.
  if (!exists_ || (sound && !has_checksums() && !has_fast_commits())) return true;
  puts("The journal is damaged, unsupported or on another device, not writing.\n");
  return false;
}

bool Journal::is_sound() const {
  constexpr u32 understood = JBD2_INCOMPAT_REVOKE | JBD2_INCOMPAT_64BIT | JBD2_INCOMPAT_ASYNC_COMMIT |
                             JBD2_INCOMPAT_CSUM_V3 | JBD2_INCOMPAT_FAST_COMMIT;
  const journal_superblock_t &sb = sb_;
  u32 type = sb.s_header.h_blocktype;
  if (sb.s_header.h_magic != JBD2_MAGIC || (type != JBD2_SUPERBLOCK_V1 && type != JBD2_SUPERBLOCK_V2)) return false;
  if (sb.s_feature_incompat & ~understood || sb.s_blocksize != fs_.blksz) return false;
  // In this format, asynchronous commits would require verifying the checksum of each block.
  if (has_checksums() && sb.s_feature_incompat & JBD2_INCOMPAT_ASYNC_COMMIT) return false;
  // Block 0 of the journal holds its superblock, so the log can't begin there.
  if (!sb.s_first || sb.s_first >= sb.s_maxlen) return false;
  if (sb.s_start && (sb.s_start < sb.s_first || sb.s_start >= sb.s_maxlen)) return false;
  u64 mapped = 0;
  int result = for_each_run(fs_, inode_, 0, sb.s_maxlen, [&](const BlockRun &run) {
    if (run.kind == BlockRun::DATA) mapped += run.count;
    return 0;
  });
  // A hole makes the sum too small, so place() can rely on each journal block having a place on
  // the volume.
  return !result && mapped == sb.s_maxlen;
}

// Returns the volume's block that holds block `index` of the journal, or 0 if the map can't be read.
u64 Journal::place(u32 index) {
  // An index before the run wraps around to a huge number and also counts as a miss. For a run of
  // 50 blocks from 100 on, 120 gives 20 and is found, while 99 isn't.
  if (index - run_first_ >= run_length_) {
    // If the search fails, the empty run makes the last line return 0 instead of a block of the
    // former run.
    run_length_ = 0;
    (void)for_each_run(fs_, inode_, index, sb_.s_maxlen, [&](const BlockRun &run) {
      if (run.kind != BlockRun::DATA) return 0;
      run_first_ = run.file_block;
      run_length_ = run.count;
      run_block_ = run.block;
      return 1;
    });
  }
  return index - run_first_ < run_length_ ? run_block_ + (index - run_first_) : 0;
}

bool Journal::read(u32 index, void *buffer) {
  u64 block = place(index);
  return block && fs_.read_block(block, buffer);
}

bool Journal::write(u32 index, const void *buffer) {
  u64 block = place(index);
  return block && put_block(fs_, block, buffer);
}

bool Journal::write_superblock() {
  u64 block = place(0);
  // s_sequence and s_start lie in the first 512 bytes, so they change together.
  return block && put_ext4(fs_, block * fs_.blksz, &sb_, SMALLEST_DEVICE_BLOCK);
}

u32 Journal::after(u32 index, u32 steps) const {
  constexpr u32 kUsualFastBlocks = 256;
  u32 length = sb_.s_maxlen - sb_.s_first, fast = sb_.s_num_fc_blocks ? u32(sb_.s_num_fc_blocks) : kUsualFastBlocks;
  if (has_fast_commits() && fast < length) length -= fast;
  // The log is a ring that leaves out the superblock and the fast-commit area. With s_first 1 and
  // s_maxlen 1024, block 1023 is followed by 1; with 256 fast-commit blocks, 767 is.
  return sb_.s_first + u32((u64(index) - sb_.s_first + steps) % length);
}

bool Journal::replay() {
  if (!exists_) return true;
  if (!(fs_.sb.feature_incompat & INCOMPAT_RECOVER)) {
    puts("File System is consistent\n");
    return true;
  }
  puts("Recovery required\n");
  if (sb_.s_start) {
    JournalReplay replay{*this};
    if (!replay.scan()) {
      puts("The journal is damaged or unsupported, not writing.\n");
      return false;
    }
    puts("Journal Scan Completed\n");
    if (!replay.run()) return false;
    // Blocks of the replayed transactions stay in the log, but their older numbers keep them from
    // being taken for new ones.
    sb_.s_sequence = replay.next_sequence();
    sb_.s_start = 0;
    if (!write_superblock()) return false;
  }
  // Cleared last: if an earlier step is interrupted, the flag is still set and the next start
  // tries again.
  if (!set_needs_recovery(fs_, false)) return false;
  puts("Journal Recovery Completed\n");
  return true;
}

// With 4096-byte blocks and 8-byte tags, (4096 - 12) / 8 gives 510. No UUID needs room, because
// keep() sets TAG_SAME_UUID in each tag.
u32 Journal::tags_per_block() const { return (fs_.blksz - sizeof(journal_header_t)) / tag_size(); }

u64 Journal::capacity() const {
  u64 length = sb_.s_maxlen - sb_.s_first - 1;  // without the commit block
  // Each full group of tags costs one descriptor block. With 510 tags and a length of 1022, 1020
  // blocks fit, beside two descriptors.
  return length * tags_per_block() / (tags_per_block() + 1);
}

// Writes from s_first on without wrapping around, so `count` must not exceed capacity().
bool Journal::keep(const u64 *blocks, size_t count) {
  u32 size = fs_.blksz, index = sb_.s_first;
  u32 sequence = sb_.s_sequence + 1;
  BlockBuffer content{size}, descriptor{size};
  if (!content || !descriptor) return false;
  // Before the superblock is saved: restoring that copy must not make an unfinished recovery look complete.
  if (!set_needs_recovery(fs_, true)) return false;
  auto begin_block = [&](journal_block_type type) {
    memset(descriptor.data, 0, size);
    journal_header_t header{JBD2_MAGIC, type, sequence};
    memcpy(descriptor.data, &header, sizeof header);
  };

  while (count) {
    begin_block(JBD2_DESCRIPTOR_BLOCK);
    u32 tags = u32(count < tags_per_block() ? count : tags_per_block());
    for (u32 i = 0; i < tags; i++) {
      if (!fs_.read_block(blocks[i], content.data)) return false;
      u16 flags = i + 1 < tags ? TAG_SAME_UUID : TAG_SAME_UUID | TAG_LAST;
      be32 magic = JBD2_MAGIC;
      // A block that begins like a control block could be mistaken for one, so its magic number is
      // blanked out and the flag tells the replay to put it back.
      if (!memcmp(content.data, &magic, sizeof magic)) {
        flags |= TAG_ESCAPED;
        memset(content.data, 0, sizeof magic);
      }
      // An 8-byte tag has no field for the upper half, and a truncated number would restore the
      // wrong block.
      if (tag_size() == 8 && blocks[i] >> 32) return false;
      ext3_journal_block_tag tag{u32(blocks[i]), 0, flags, u32(blocks[i] >> 32), 0};
      memcpy(descriptor.data + sizeof(journal_header_t) + i * tag_size(), &tag, tag_size());
      if (!write(index + 1 + i, content.data)) return false;
    }
    if (!write(index, descriptor.data)) return false;
    // With s_first 1 and 510 tags, 600 blocks give descriptors at 1 and 512 and the commit block
    // at 603.
    index += 1 + tags;
    blocks += tags;
    count -= tags;
  }
  begin_block(JBD2_COMMIT_BLOCK);
  if (!write(index, descriptor.data)) return false;

  sb_.s_sequence = sequence;
  // Only this makes the saved blocks count: replay() ignores the log while s_start is 0.
  sb_.s_start = sb_.s_first;
  if (!write_superblock()) return false;
  puts("update journal finished\n");
  return true;
}

bool Journal::finish() {
  sb_.s_sequence += 1;
  // From here on the new contents stand, as nothing is left to restore. The flag that keep() set
  // isn't cleared here.
  sb_.s_start = 0;
  return write_superblock();
}

}  // namespace tarn
