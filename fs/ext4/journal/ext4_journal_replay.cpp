// Walks through the transactions in the journal and restores their blocks.
#include "ext4_journal_replay.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/time/cyclic.h"

namespace tarn {

namespace {

constexpr u32 CHECKSUM_SEED = ~0u;

// CRC-32 that starts with the most significant bit.
u32 crc32_be(u32 crc, const u8 *data, u32 length) {
  while (length--) {
    crc ^= u32(*data++) << 24;
    for (int bit = 0; bit < 8; bit++) crc = crc << 1 ^ (crc >> 31 ? 0x04c11db7 : 0);
  }
  return crc;
}

constexpr bool is_earlier(u32 a, u32 b) { return s32(a - b) < 0; }

// Calls visit(block, flags) for the tags of a descriptor block until it returns false.
template <class Visit>
bool for_each_tag(ByteView descriptor, u32 tag_size, Visit visit) {
  Reader in{descriptor};
  (void)in.skip(sizeof(journal_header_t));  // can't fail: a block is longer
  while (auto bytes = in.take(tag_size)) {
    ext3_journal_block_tag tag{};
    memcpy(static_cast<void *>(&tag), bytes->data(), tag_size);
    if (!visit(u64(tag.block_high) << 32 | tag.block, u16(tag.flags))) return false;
    if (tag.flags & TAG_LAST) break;
    if (!(tag.flags & TAG_SAME_UUID) && !in.skip(JOURNAL_UUID_SIZE)) break;
  }
  return true;
}

}  // namespace

bool JournalReplay::walk(Pass pass) {
  const journal_superblock_t &sb = journal_.sb_;
  u32 size = fs_.blksz, sequence = sb.s_sequence, index = sb.s_start;
  checksum_ = CHECKSUM_SEED;
  // `left` limits the number of blocks, in case the log contains a loop.
  for (u64 left = sb.s_maxlen; left && (pass == SCAN || sequence != end_); left--) {
    if (!journal_.read(index, control_.data)) return false;
    journal_header_t header;
    memcpy(static_cast<void *>(&header), control_.data, sizeof header);
    if (header.h_magic != JBD2_MAGIC || header.h_sequence != sequence) break;
    if (header.h_blocktype == JBD2_DESCRIPTOR_BLOCK) {
      if (pass == SCAN && journal_.checks_commits()) checksum_ = crc32_be(checksum_, control_.data, size);
      bool taken = for_each_tag(bytes_at(control_.data, size), journal_.tag_size(), [&](u64 target, u16 flags) {
        index = journal_.after(index);
        return --left && take_tag(pass, target, flags, index, sequence);
      });
      if (!taken) return false;
    } else if (header.h_blocktype == JBD2_COMMIT_BLOCK) {
      if (pass == SCAN && journal_.checks_commits() && !is_complete(control_.data)) break;
      checksum_ = CHECKSUM_SEED;
      sequence++;
    } else if (header.h_blocktype == JBD2_REVOKE_BLOCK) {
      if (pass == COLLECT_REVOKED && !collect_revoked(sequence)) return false;
    } else {
      break;
    }
    index = journal_.after(index);
    schedule();
  }
  if (pass == SCAN) end_ = sequence;
  return true;
}

// Handles one tag of a descriptor block. `index` is the position of the tagged block in the journal.
bool JournalReplay::take_tag(Pass pass, u64 target, u16 flags, u32 index, u32 sequence) {
  u8 *content = content_.data;
  if (pass == SCAN) {
    if (!journal_.checks_commits()) return true;
    if (!journal_.read(index, content)) return false;
    checksum_ = crc32_be(checksum_, content, fs_.blksz);
    return true;
  }
  // A growing volume may have blocks behind its former end.
  if (pass == COLLECT_REVOKED) return target < fs_.partition.size / fs_.sect_perblk;
  if (is_revoked(target, sequence)) return true;
  if (pass == LIST) {
    bool added = journaled_->add({target, journal_.place(index), bool(flags & TAG_ESCAPED), journaled_->size()});
    fs_.read_failed |= !added;
    return added;
  }
  if (!journal_.read(index, content)) return false;
  if (flags & TAG_ESCAPED) {
    be32 magic = JBD2_MAGIC;
    memcpy(content, &magic, sizeof magic);
  }
  return put_block(fs_, target, content);
}

bool JournalReplay::is_complete(const u8 *commit) const {
  journal_commit_t stored;
  memcpy(static_cast<void *>(&stored), commit, sizeof stored);
  bool unused = !stored.h_chksum_type && !stored.h_chksum_size && !stored.h_chksum;
  return unused || stored.h_chksum == checksum_;
}

bool JournalReplay::collect_revoked(u32 sequence) {
  journal_revoke_header_t header;
  memcpy(static_cast<void *>(&header), control_.data, sizeof header);
  u32 size = journal_.has_wide_numbers() ? 8 : 4;
  if (header.r_count > fs_.blksz) return false;
  for (u32 offset = sizeof header; offset + size <= header.r_count; offset += size) {
    be64 wide;
    be32 narrow;
    memcpy(&narrow, control_.data + offset, sizeof narrow);
    if (size == sizeof wide) memcpy(&wide, control_.data + offset, sizeof wide);
    if (!revoked_.add({size == sizeof wide ? u64(wide) : u64(narrow), sequence})) {
      fs_.read_failed = true;
      return false;
    }
  }
  return true;
}

bool JournalReplay::scan() {
  if (!control_ || !content_ || !walk(SCAN) || !walk(COLLECT_REVOKED)) return false;
  std::ranges::sort(revoked_, [](const Revoked &a, const Revoked &b) {
    return a.block != b.block ? a.block < b.block : is_earlier(a.sequence, b.sequence);
  });
  return true;
}

bool JournalReplay::run() { return walk(RESTORE); }

bool JournalReplay::list(GrowingArray<JournaledBlock> *journaled) {
  journaled_ = journaled;
  return walk(LIST);
}

bool JournalReplay::is_revoked(u64 block, u32 sequence) const {
  // The last of the block's entries belongs to the latest transaction.
  const Revoked *end = std::ranges::upper_bound(revoked_, block, {}, &Revoked::block);
  return end != revoked_.begin() && end[-1].block == block && !is_earlier(end[-1].sequence, sequence);
}

// Scanning a long journal takes seconds, and starting a system opens its volume a dozen times. So the last list is kept
// until a disk changes.
static constinit struct {
  const blk_desc *device;
  lbaint_t start;
  u32 changes;                       // blk_changes() when the journal was read
  std::span<JournaledBlock> blocks;  // on the heap
} known{};

static bool is_known(const ext_filesystem &fs) {
  if (fs.dev_desc->uclass_id == UCLASS_EFI_LOADER) return false;  // UEFI applications may change their disks unnoticed
  return known.device == fs.dev_desc && known.start == fs.partition.start && known.changes == blk_changes();
}

GrowingArray<JournaledBlock> list_journaled_blocks(ext_filesystem &fs) {
  GrowingArray<JournaledBlock> list, copy;
  if (is_known(fs)) {
    fs.read_failed |= !list.append(known.blocks);
    return list;
  }
  tarn::free(std::exchange(known, {}).blocks.data());  // there may be no room for two lists
  Journal journal{fs};
  JournalReplay replay{journal};
  const bool sound = journal.load() && (!journal.needs_replay() || (replay.scan() && replay.list(&list)));
  if (fs.read_failed) return {};
  if (!sound) list.cut(0);
  if (!sound || journal.has_fast_commits())
    puts("The journal is damaged or unsupported: the latest changes may be missing.\n");
  // If there are several copies of a block, the last one counts.
  std::ranges::sort(list, [](const JournaledBlock &a, const JournaledBlock &b) {
    return a.block != b.block ? a.block < b.block : a.order < b.order;
  });
  size_t kept = 0;
  for (const JournaledBlock &item : list) {
    if (kept && list[kept - 1].block == item.block) kept--;
    list[kept++] = item;
  }
  list.cut(kept);
  if (copy.append(list)) known = {fs.dev_desc, fs.partition.start, blk_changes(), copy.release()};
  return list;
}

}  // namespace tarn
