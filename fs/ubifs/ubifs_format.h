// The on-flash format of UBIFS. Everything is stored in nodes, which begin with a common header.
#pragma once

#include <compare>

#include "lib/bytes.h"

namespace tarn {

constexpr u32 UBIFS_NODE_MAGIC = 0x06101831;
constexpr int UBIFS_BLOCK_SIZE = 4096;
constexpr u64 SQNUM_WATERMARK = 0xffffffffff000000;  // a file system that has reached this number can no longer be used
constexpr u32 INUM_WATERMARK = 0xffffff00;
constexpr u32 UBIFS_ROOT_INO = 1;
constexpr s64 kLargestFile = s64{1} << 41;

constexpr int UBIFS_SB_LNUM = 0, UBIFS_MST_LNUM = 1, UBIFS_LOG_LNUM = 3;
constexpr int UBIFS_MIN_LEB_SZ = 15 * 1024, UBIFS_MIN_LEB_CNT = 17;
constexpr int UBIFS_MIN_LOG_LEBS = 2, UBIFS_MIN_LPT_LEBS = 2, UBIFS_MIN_ORPH_LEBS = 1, UBIFS_MIN_BUD_LEBS = 3;

enum : u8 {
  UBIFS_INO_NODE,
  UBIFS_DATA_NODE,
  UBIFS_DENT_NODE,
  UBIFS_XENT_NODE,
  UBIFS_TRUN_NODE,
  UBIFS_PAD_NODE,
  UBIFS_SB_NODE,
  UBIFS_MST_NODE,
  UBIFS_REF_NODE,
  UBIFS_IDX_NODE,
  UBIFS_CS_NODE,
  UBIFS_ORPH_NODE,
  UBIFS_NODE_TYPES_CNT,
};

// Nodes of a group are valid only if the whole group was written.
enum : u8 { UBIFS_NO_NODE_GROUP, UBIFS_IN_NODE_GROUP, UBIFS_LAST_OF_NODE_GROUP };

struct ubifs_ch {
  le32 magic;
  le32 crc;  // of everything after this field
  le64 sqnum;
  le32 len;  // including this header
  u8 node_type;
  u8 group_type;
  u8 padding[2];
};
static_assert(sizeof(ubifs_ch) == 24);

// --- Keys, which identify nodes in the index ---

// The first four are equal to the types of the nodes that they identify.
enum : uint { UBIFS_INO_KEY, UBIFS_DATA_KEY, UBIFS_DENT_KEY, UBIFS_XENT_KEY, UBIFS_TRUN_KEY };
constexpr int UBIFS_S_KEY_BLOCK_BITS = 29;
constexpr u32 UBIFS_S_KEY_BLOCK_MASK = (1u << UBIFS_S_KEY_BLOCK_BITS) - 1;

struct ubifs_key {
  u32 inum;
  u32 detail;  // 3 bits for the type, 29 bits for a block number or the hash of a name

  constexpr ubifs_key() = default;
  constexpr ubifs_key(u32 inode, uint type, u32 value = 0)
      : inum{inode}, detail{type << UBIFS_S_KEY_BLOCK_BITS | (value & UBIFS_S_KEY_BLOCK_MASK)} {}
  constexpr uint type() const { return detail >> UBIFS_S_KEY_BLOCK_BITS; }
  constexpr u32 value() const { return detail & UBIFS_S_KEY_BLOCK_MASK; }
  // Different names may share such a key.
  constexpr bool is_hashed() const { return type() == UBIFS_DENT_KEY || type() == UBIFS_XENT_KEY; }
  constexpr auto operator<=>(const ubifs_key &) const = default;
};

struct ubifs_stored_key {
  le32 inum;
  le32 detail;

  ubifs_key value() const {
    ubifs_key key;
    key.inum = inum;
    key.detail = detail;
    return key;
  }
};

// The beginning that inode, data and entry nodes share.
struct ubifs_keyed_node {
  ubifs_ch ch;
  ubifs_stored_key key;
  u8 key_room[8];
};

// --- Files ---

struct ubifs_ino_node {
  ubifs_ch ch;
  ubifs_stored_key key;
  u8 key_room[8];
  le64 creat_sqnum;
  le64 size;
  le64 atime_sec, ctime_sec, mtime_sec;
  le32 atime_nsec, ctime_nsec, mtime_nsec;
  le32 nlink;
  le32 uid, gid;
  le32 mode;
  le32 flags;
  le32 data_len;  // of what follows: the target of a symbolic link
  le32 xattr_cnt;
  le32 xattr_size;
  u8 padding1[4];
  le32 xattr_names;
  le16 compr_type;
  u8 padding2[26];
};
static_assert(sizeof(ubifs_ino_node) == 160);

constexpr u32 UBIFS_XATTR_FL = 1 << 5;
constexpr int UBIFS_MAX_INO_DATA = 4096;
constexpr int UBIFS_MAX_INO_NODE_SZ = sizeof(ubifs_ino_node) + UBIFS_MAX_INO_DATA;

struct ubifs_data_node {
  ubifs_ch ch;
  ubifs_stored_key key;
  u8 key_room[8];
  le32 size;  // once decompressed
  le16 compr_type;
  u8 padding[2];
};
static_assert(sizeof(ubifs_data_node) == 48);
constexpr int UBIFS_MAX_DATA_NODE_SZ = sizeof(ubifs_data_node) + UBIFS_BLOCK_SIZE;

enum : u8 {
  UBIFS_ITYPE_REG,
  UBIFS_ITYPE_DIR,
  UBIFS_ITYPE_LNK,
  UBIFS_ITYPE_BLK,
  UBIFS_ITYPE_CHR,
  UBIFS_ITYPE_FIFO,
  UBIFS_ITYPE_SOCK,
  UBIFS_ITYPES_CNT,
};

// An entry of a directory, or an extended attribute. Its name follows, with a zero byte.
struct ubifs_dent_node {
  ubifs_ch ch;
  ubifs_stored_key key;
  u8 key_room[8];
  le64 inum;  // 0: the entry was removed
  u8 padding1;
  u8 type;
  le16 nlen;
  u8 padding2[4];

  const char *name() const { return reinterpret_cast<const char *>(this + 1); }
};
static_assert(sizeof(ubifs_dent_node) == 56);
constexpr int UBIFS_MAX_NLEN = 255;
constexpr int UBIFS_MAX_DENT_NODE_SZ = sizeof(ubifs_dent_node) + UBIFS_MAX_NLEN + 1;

struct ubifs_trun_node {
  ubifs_ch ch;
  le32 inum;
  u8 padding[12];
  le64 old_size;
  le64 new_size;
};
static_assert(sizeof(ubifs_trun_node) == 56);

// --- The index ---

struct ubifs_branch {
  le32 lnum, offs, len;
  ubifs_stored_key key;
};

struct ubifs_idx_node {
  ubifs_ch ch;
  le16 child_cnt;
  le16 level;  // 0: the branches lead to files' nodes
};
static_assert(sizeof(ubifs_idx_node) == 28 && sizeof(ubifs_branch) == 20);

// --- Space and journal ---

// Followed by `pad_len` bytes that belong to it.
struct ubifs_pad_node {
  ubifs_ch ch;
  le32 pad_len;
};
constexpr u8 UBIFS_PADDING_BYTE = 0xce;  // fills gaps that are too small for such a node

struct ubifs_ref_node {
  ubifs_ch ch;
  le32 lnum, offs, jhead;
  u8 padding[28];
};

struct ubifs_cs_node {
  ubifs_ch ch;
  le64 cmt_no;
};

// Followed by the numbers of deleted inodes that were still open.
struct ubifs_orph_node {
  ubifs_ch ch;
  le64 cmt_no;
};
constexpr u64 UBIFS_ORPH_LAST = 1ull << 63;  // in `cmt_no`: the last node of that commit
static_assert(sizeof(ubifs_pad_node) == 28 && sizeof(ubifs_ref_node) == 64);
static_assert(sizeof(ubifs_cs_node) == 32 && sizeof(ubifs_orph_node) == 32);

// --- The file system as a whole ---

constexpr u32 UBIFS_FLG_BIGLPT = 0x02, UBIFS_FLG_SPACE_FIXUP = 0x04;

struct ubifs_sb_node {
  ubifs_ch ch;
  u8 padding[2];
  u8 key_hash;
  u8 key_fmt;
  le32 flags;
  le32 min_io_size, leb_size, leb_cnt, max_leb_cnt;
  le64 max_bud_bytes;
  le32 log_lebs, lpt_lebs, orph_lebs;
  le32 jhead_cnt;
  le32 fanout;
  le32 lsave_cnt;
  le32 fmt_version;
  le16 default_compr;
  u8 padding1[2];
  le32 rp_uid, rp_gid;
  le64 rp_size;
  le32 time_gran;
  u8 uuid[16];
  le32 ro_compat_version;
  u8 padding2[3968];
};
static_assert(sizeof(ubifs_sb_node) == 4096);

constexpr u32 UBIFS_MST_DIRTY = 1, UBIFS_MST_NO_ORPHS = 2, UBIFS_MST_RCVRY = 4;

struct ubifs_mst_node {
  ubifs_ch ch;
  le64 highest_inum;
  le64 cmt_no;
  le32 flags;
  le32 log_lnum;
  le32 root_lnum, root_offs, root_len;
  le32 gc_lnum;
  le32 ihead_lnum, ihead_offs;
  le64 index_size;
  le64 total_free, total_dirty, total_used, total_dead, total_dark;
  le32 lpt_lnum, lpt_offs;
  le32 nhead_lnum, nhead_offs;
  le32 ltab_lnum, ltab_offs;
  le32 lsave_lnum, lsave_offs;
  le32 lscan_lnum;
  le32 empty_lebs, idx_lebs;
  le32 leb_cnt;
  u8 padding[344];
};
static_assert(sizeof(ubifs_mst_node) == 512);

}  // namespace tarn
