// What UBI writes to flash. Each physical eraseblock (PEB) begins with two headers: how often it was erased, and which
// LEB of which volume it holds. One internal volume keeps the table of all others, twice.
#pragma once

#include "lib/bytes.h"

namespace tarn {

constexpr u32 UBI_EC_HDR_MAGIC = 0x55424923;   // "UBI#"
constexpr u32 UBI_VID_HDR_MAGIC = 0x55424921;  // "UBI!"
constexpr u8 UBI_VERSION = 1;
constexpr u8 UBI_VERSION_INCOMPLETE = 0xff;  // of no UBI: see ubi_incomplete_mark()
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

// As long as a PEB begins with it, every UBI refuses the flash. Whoever writes a whole image puts it there meanwhile.
ubi_ec_hdr ubi_incomplete_mark();

enum : u8 { UBI_VID_DYNAMIC = 1, UBI_VID_STATIC = 2 };

// What to do with an internal volume of an unknown kind.
enum : u8 { UBI_COMPAT_DELETE = 1, UBI_COMPAT_RO = 2, UBI_COMPAT_PRESERVE = 4, UBI_COMPAT_REJECT = 5 };

struct ubi_vid_hdr {
  be32 magic;
  u8 version, vol_type;
  u8 copy_flag;  // the data was there before: it counts only when data_crc is right
  u8 compat;
  be32 vol_id, lnum;
  u8 padding1[4];
  be32 data_size;  // of static volumes and copies
  be32 used_ebs;   // of static volumes
  be32 data_pad, data_crc;
  u8 padding2[4];
  be64 sqnum;  // of two PEBs for one LEB, the higher number is the newer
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
