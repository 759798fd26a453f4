// The journal's on-disk format. Unlike the rest of the volume it is big-endian.
#pragma once

#include "lib/bytes.h"

namespace tarn {

constexpr u32 JBD2_MAGIC = 0xc03b3998;

enum journal_block_type : u32 {
  JBD2_DESCRIPTOR_BLOCK = 1,
  JBD2_COMMIT_BLOCK = 2,
  JBD2_SUPERBLOCK_V1 = 3,  // without the feature fields
  JBD2_SUPERBLOCK_V2 = 4,
  JBD2_REVOKE_BLOCK = 5,
};

constexpr u32 JBD2_INCOMPAT_REVOKE = 0x1, JBD2_INCOMPAT_64BIT = 0x2, JBD2_INCOMPAT_ASYNC_COMMIT = 0x4,
              JBD2_INCOMPAT_CSUM_V3 = 0x10, JBD2_INCOMPAT_FAST_COMMIT = 0x20;

struct journal_header_t {
  be32 h_magic;
  be32 h_blocktype;
  be32 h_sequence;  // of the transaction
};

struct journal_superblock_t {
  journal_header_t s_header;
  be32 s_blocksize;
  be32 s_maxlen;    // blocks of the journal
  be32 s_first;     // first block of the log
  be32 s_sequence;  // of the first transaction in the log
  be32 s_start;     // where this transaction begins; 0: the log is empty
  be32 s_errno;
  be32 s_feature_compat, s_feature_incompat, s_feature_ro_compat;
  u8 unused_1[36];
  be32 s_num_fc_blocks;  // blocks at the end that are set aside for fast commits; 0 means 256
  u8 unused_2[936];
};
static_assert(sizeof(journal_superblock_t) == 1024 && offsetof(journal_superblock_t, s_feature_incompat) == 40 &&
              offsetof(journal_superblock_t, s_num_fc_blocks) == 84);

constexpr u32 JBD2_COMPAT_CHECKSUM = 0x1;

constexpr u16 TAG_ESCAPED = 0x1;    // the block begins with the magic number, replaced by zeros in the log
constexpr u16 TAG_SAME_UUID = 0x2;  // else 16 bytes of UUID follow
constexpr u16 TAG_LAST = 0x8;

// A descriptor block lists the blocks that follow it in the log.
struct ext3_journal_block_tag {
  be32 block;
  be16 checksum;
  be16 flags;
  be32 block_high;     // only with 64-bit block numbers or checksums
  be32 wide_checksum;  // only with checksums
};
constexpr u32 JOURNAL_UUID_SIZE = 16;

struct journal_commit_t {
  journal_header_t header;
  u8 h_chksum_type, h_chksum_size;
  u8 padding[2];
  be32 h_chksum;
};

// Followed by the numbers of blocks that this and earlier transactions must not restore.
struct journal_revoke_header_t {
  journal_header_t header;
  be32 r_count;  // bytes in use, header included
};

}  // namespace tarn
