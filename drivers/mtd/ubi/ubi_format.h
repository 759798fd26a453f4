// The format of UBI on flash. Each physical eraseblock (PEB) begins with two headers: the first one (EC) tells how
// often it was erased, the second one (VID) which LEB of which volume it holds. An internal volume holds two copies of
// the table of all other volumes.
#pragma once

#include "lib/bytes.h"

namespace tarn {

constexpr u32 UBI_EC_HDR_MAGIC = 0x55424923;   // "UBI#"
constexpr u32 UBI_VID_HDR_MAGIC = 0x55424921;  // "UBI!"
constexpr u8 UBI_VERSION = 1;
constexpr u8 UBI_VERSION_INCOMPLETE = 0xff;  // not a version of UBI: see ubi_incomplete_mark()
constexpr int UBI_MAX_ERASECOUNTER = 0x7fffffff;
constexpr u32 UBI_CRC32_INIT = 0xffffffff;

struct ubi_ec_hdr {
  be32 magic;
  u8 version;
  u8 padding1[3];
  be64 ec;
  be32 vid_hdr_offset, data_offset;
  be32 image_seq;  // 0: belongs to any image
  u8 padding2[32];
  be32 hdr_crc;
};
static_assert(sizeof(ubi_ec_hdr) == 64);

// Returns a header that makes any implementation of UBI reject the flash while a PEB begins with it. Code that writes
// an image puts it there until the image is complete.
ubi_ec_hdr ubi_incomplete_mark();

enum : u8 { UBI_VID_DYNAMIC = 1, UBI_VID_STATIC = 2 };

// What to do with an internal volume of an unknown kind.
enum : u8 { UBI_COMPAT_DELETE = 1, UBI_COMPAT_RO = 2, UBI_COMPAT_PRESERVE = 4, UBI_COMPAT_REJECT = 5 };

struct ubi_vid_hdr {
  be32 magic;
  u8 version, vol_type;
  u8 copy_flag;  // this is a copy of existing data, which is only valid if data_crc matches
  u8 compat;
  be32 vol_id, lnum;
  u8 padding1[4];
  be32 data_size;  // of static volumes and copies
  be32 used_ebs;   // of static volumes
  be32 data_pad, data_crc;
  u8 padding2[4];
  be64 sqnum;  // if two PEBs hold the same LEB, the one with the higher number is newer
  u8 padding3[12];
  be32 hdr_crc;
};
static_assert(sizeof(ubi_vid_hdr) == 64);

constexpr int UBI_INTERNAL_VOL_START = 0x7fffefff;
constexpr int UBI_LAYOUT_VOLUME_ID = UBI_INTERNAL_VOL_START;
constexpr int UBI_LAYOUT_VOLUME_EBS = 2;

constexpr u8 UBI_VTBL_AUTORESIZE_FLG = 1, UBI_VTBL_SKIP_CRC_CHECK_FLG = 2;

struct ubi_vtbl_record {
  be32 reserved_pebs;  // 0: no volume
  be32 alignment, data_pad;
  u8 vol_type, upd_marker;
  be16 name_len;
  char name[128];
  u8 flags;
  u8 padding[23];
  be32 crc;
};
static_assert(sizeof(ubi_vtbl_record) == 172);

}  // namespace tarn
