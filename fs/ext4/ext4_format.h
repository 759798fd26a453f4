// The on-disk format of ext2, ext3 and ext4.
#pragma once

#include "lib/bytes.h"

namespace tarn {

constexpr u16 EXT2_MAGIC = 0xef53;
constexpr u32 EXT2_SUPERBLOCK_OFFSET = 1024, EXT2_SUPERBLOCK_SIZE = 1024;
constexpr u32 EXT2_ROOT_INODE = 2;

constexpr u16 FS_STATE_CLEAN = 0x1, FS_STATE_ERRORS = 0x2;

constexpr u32 COMPAT_HAS_JOURNAL = 0x4, COMPAT_SPARSE_SUPER2 = 0x200;
constexpr u32 INCOMPAT_FILETYPE = 0x2, INCOMPAT_RECOVER = 0x4, INCOMPAT_META_BG = 0x10, INCOMPAT_64BIT = 0x80;
constexpr u32 RO_COMPAT_SPARSE_SUPER = 0x1, RO_COMPAT_LARGE_FILE = 0x2, RO_COMPAT_GDT_CSUM = 0x10,
              RO_COMPAT_METADATA_CSUM = 0x400;

struct ext2_sblock {
  le32 total_inodes;
  le32 total_blocks;
  le32 reserved_blocks;
  le32 free_blocks;
  le32 free_inodes;
  le32 first_data_block;  // the block that holds the superblock
  le32 log2_block_size;   // 0 is 1 KiB
  le32 log2_fragment_size;
  le32 blocks_per_group;
  le32 fragments_per_group;
  le32 inodes_per_group;
  le32 mtime, utime;
  le16 mnt_count, max_mnt_count;
  le16 magic;
  le16 fs_state;
  le16 error_handling;
  le16 minor_revision_level;
  le32 lastcheck, checkinterval;
  le32 creator_os;
  le32 revision_level;  // 0: fixed sizes, and no features
  le16 uid_reserved, gid_reserved;
  le32 first_inode;
  le16 inode_size;
  le16 block_group_number;
  le32 feature_compatibility, feature_incompat, feature_ro_compat;
  u8 unique_id[16];
  char volume_name[16];
  char last_mounted_on[64];
  le32 compression_info;
  u8 prealloc_blocks, prealloc_dir_blocks;
  le16 reserved_gdt_blocks;
  u8 journal_uuid[16];
  le32 journal_inode;
  le32 journal_dev;
  le32 last_orphan;  // first inode being deleted or truncated; `dtime` links to the next one
  le32 hash_seed[4];
  u8 default_hash_version, journal_backup_type;
  le16 descriptor_size;
  le32 default_mount_options, first_meta_block_group, mkfs_time;
  le32 journal_blocks[17];
  le32 total_blocks_high, reserved_blocks_high, free_blocks_high;
  u8 unused_1[240];
  le32 backup_groups[2];  // with COMPAT_SPARSE_SUPER2
  u8 unused_2[428];
};
static_assert(sizeof(ext2_sblock) == EXT2_SUPERBLOCK_SIZE && offsetof(ext2_sblock, total_blocks_high) == 336 &&
              offsetof(ext2_sblock, backup_groups) == 588);

constexpr u16 BG_INODE_UNINIT = 0x1, BG_BLOCK_UNINIT = 0x2;  // the bitmap on disk was never written

// Older volumes have only the first half.
struct ext2_block_group {
  le32 block_id;  // block bitmap
  le32 inode_id;  // inode bitmap
  le32 inode_table_id;
  le16 free_blocks, free_inodes;
  le16 used_dir_cnt;
  le16 bg_flags;
  le32 bg_exclude_bitmap;
  le16 bg_block_id_csum, bg_inode_id_csum;
  le16 bg_itable_unused;  // inodes at the end of the table that never were in use
  le16 bg_checksum;
  le32 block_id_high, inode_id_high, inode_table_id_high;
  le16 free_blocks_high, free_inodes_high;
  le16 used_dir_cnt_high;
  le16 bg_itable_unused_high;
  u8 unused[12];
};
static_assert(sizeof(ext2_block_group) == 64 && offsetof(ext2_block_group, block_id_high) == 32);

constexpr u16 MODE_TYPE = 0xf000, MODE_DIRECTORY = 0x4000, MODE_REGULAR = 0x8000, MODE_SYMLINK = 0xa000;

constexpr u32 INODE_ENCRYPTED = 0x800, INODE_INDEXED = 0x1000, INODE_HUGE = 0x40000, INODE_EXTENTS = 0x80000,
              INODE_INLINE_DATA = 0x10000000;

constexpr u32 DIRECT_BLOCKS = 12;
constexpr u32 SHORT_SYMLINK = 60;  // shorter link targets are stored in the inode itself

struct datablocks {
  le32 dir_blocks[DIRECT_BLOCKS];
  le32 indir_block, double_indir_block, triple_indir_block;
};

// The part that all inodes have; the records on disk may be larger.
struct ext2_inode {
  le16 mode;
  le16 uid;
  le32 size;
  le32 atime, ctime, mtime, dtime;
  le16 gid;
  le16 nlinks;
  le32 blockcnt;  // in units of 512 bytes
  le32 flags;
  le32 osd1;
  union {
    datablocks blocks{};
    char symlink[SHORT_SYMLINK];
    std::byte extents[SHORT_SYMLINK];
  } b;
  le32 version;
  le32 acl;  // block of the extended attributes
  le32 size_high;
  le32 fragment_addr;
  le16 blockcnt_high, acl_high;
  le32 osd2[2];
};
static_assert(sizeof(ext2_inode) == 128 && offsetof(ext2_inode, b) == 40);

constexpr u16 EXTENT_MAGIC = 0xf30a;
// A larger `ee_len` means that the blocks are allocated but unwritten; their number is then `ee_len` minus this.
constexpr u32 LONGEST_EXTENT = 32768;

struct ext4_extent_header {
  le16 eh_magic;
  le16 eh_entries, eh_max;
  le16 eh_depth;  // 0: a leaf
  le32 eh_generation;
};

struct ext4_extent_idx {
  le32 ei_block;  // first file block below it
  le32 ei_leaf_lo;
  le16 ei_leaf_hi;
  le16 ei_unused;
};

struct ext4_extent {
  le32 ee_block;  // first file block
  le16 ee_len;
  le16 ee_start_hi;
  le32 ee_start_lo;
};

constexpr u8 FILETYPE_UNKNOWN = 0, FILETYPE_REGULAR = 1, FILETYPE_DIRECTORY = 2, FILETYPE_SYMLINK = 7;

// Followed by the name.
struct ext2_dirent {
  le32 inode;  // 0: the entry is free
  le16 direntlen;
  u8 namelen;
  u8 filetype;
};

constexpr u32 XATTR_MAGIC = 0xea020000;

// Files with the same extended attributes share the block.
struct ext4_xattr_header {
  le32 h_magic;
  le32 h_refcount;
};

}  // namespace tarn
