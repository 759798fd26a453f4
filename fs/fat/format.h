// The on-disk format of FAT volumes.
#pragma once

#include "lib/bytes.h"

namespace tarn {

struct boot_sector {
  u8 ignored[3];
  char system_id[8];
  le16 sector_size;
  u8 cluster_size;  // in sectors
  le16 reserved;    // sectors before the first FAT
  u8 fats;
  le16 dir_entries;  // of the root directory, except on FAT32
  le16 sectors;      // 0 if the number doesn't fit: see `total_sect`
  u8 media;
  le16 fat_length;  // 0 marks FAT32
  le16 secs_track;
  le16 heads;
  le32 hidden;
  le32 total_sect;
  le32 fat32_length;
  le16 flags;
  u8 version[2];
  le32 root_cluster;
  le16 info_sector;
  le16 backup_boot;
  u8 reserved2[12];
};
static_assert(sizeof(boot_sector) == 64);

struct volume_info {
  u8 drive_number;
  u8 reserved;
  u8 ext_boot_sign;
  u8 volume_id[4];
  char volume_label[11];
  char fs_type[8];
};
static_assert(sizeof(volume_info) == 26);

constexpr size_t kVolumeInfoOffset = 36, kVolumeInfoOffset32 = 64;

// FAT32 keeps a summary of its free clusters.
struct info_sector {
  le32 lead_signature;
  u8 reserved[480];
  le32 signature;
  le32 free_clusters;
  le32 next_free;
};
constexpr u32 kInfoLeadSignature = 0x41615252, kInfoSignature = 0x61417272, kFreeClustersUnknown = 0xffffffff;

enum fat_attribute : u8 {
  ATTR_RO = 0x01,
  ATTR_HIDDEN = 0x02,
  ATTR_SYS = 0x04,
  ATTR_VOLUME = 0x08,
  ATTR_DIR = 0x10,
  ATTR_ARCH = 0x20,
  ATTR_VFAT = 0x0f,  // part of a long name
};

constexpr u8 CASE_LOWER_BASE = 0x08, CASE_LOWER_EXT = 0x10;

// Special values of the first byte of a name.
constexpr u8 kEndOfDirectory = 0x00, kDeletedEntry = 0xe5, kEscapedE5 = 0x05;

struct short_name {
  u8 name[8];
  u8 ext[3];
  bool operator==(const short_name &) const = default;
};

struct dir_entry {
  short_name nameext;
  u8 attr;
  u8 lcase;
  u8 ctime_ms;
  le16 ctime, cdate, adate;
  le16 starthi;
  le16 time, date;
  le16 start;
  le32 size;
};
static_assert(sizeof(dir_entry) == 32);

// 13 characters of a long name. The slots precede the entry that they belong to, the last part of the name first.
struct dir_slot {
  u8 id;  // counts from 1; the one that comes first on the disk has kLastSlot set
  le16 name0_4[5];
  u8 attr;
  u8 reserved;
  u8 alias_checksum;
  le16 name5_10[6];
  le16 start;
  le16 name11_12[2];
};
static_assert(sizeof(dir_slot) == 32);

constexpr u8 kLastSlot = 0x40;
constexpr uint kSlotCharacters = 13, kLongestName = 255;
constexpr uint kMostSlots = 20;

// Checksum of a short name. Each slot contains it, to show which entry the slot belongs to.
constexpr u8 alias_checksum(const short_name &name) {
  u8 sum = 0;
  for (u8 c : name.name) sum = u8((sum << 7 | sum >> 1) + c);
  for (u8 c : name.ext) sum = u8((sum << 7 | sum >> 1) + c);
  return sum;
}

}  // namespace tarn
