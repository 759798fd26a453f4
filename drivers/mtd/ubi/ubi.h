// UBI: volumes on raw flash, which survive worn-out blocks and power cuts.
//
// There are two interfaces. Commands and the environment work on the current device, and read and write whole volumes
// by name. A file system opens a volume and reads its logical eraseblocks (LEBs).
#pragma once

#include "common/hash/checksum.h"
#include "lib/types.h"

namespace tarn {

struct mtd_info;
struct ubi_device;
struct ubi_volume;

constexpr int UBI_MAX_DEVICES = 32;
constexpr int UBI_MAX_VOLUMES = 128;
constexpr int UBI_VOL_NAME_MAX = 127;

enum ubi_volume_type : int { UBI_DYNAMIC_VOLUME = 3, UBI_STATIC_VOLUME = 4 };

// The current device. These functions print error messages, and return 0 or an error number, which is usually positive:
// test for non-zero.

// Attaches a partition as the current device. `vid_header_offset` is a number of bytes as a string, or null for the
// default.
[[nodiscard]] int ubi_part(const char *part_name, const char *vid_header_offset);
// The same for callers that know the MTD device, since several may have the same name. An offset of 0 is the default.
[[nodiscard]] int ubi_part_on(mtd_info *mtd, int vid_header_offset = 0);
// A mounted file system is unmounted first.
int ubi_detach();
// Unmounts the file system that uses a volume. Set by the code that mounts it; null while none is mounted.
extern int (*ubi_unmount)();
ubi_device *ubi_current_device();
ubi_volume *ubi_find_volume(const char *volume);
// Reads `size` bytes, or the whole volume if that is 0. Sets the variable "filesize".
[[nodiscard]] int ubi_volume_read(const char *volume, void *buf, size_t size);
[[nodiscard]] int ubi_volume_write(const char *volume, const void *buf, size_t size);
// These write a volume in pieces. The old contents are already lost when the first piece is written.
[[nodiscard]] int ubi_volume_begin_write(const char *volume, const void *buf, size_t size, size_t full_size);
[[nodiscard]] int ubi_volume_continue_write(const char *volume, const void *buf, size_t size);
[[nodiscard]] int ubi_remove_vol(const char *volume);
[[nodiscard]] int ubi_set_skip_check(const char *volume, bool skip_check);

// Creating volumes.
constexpr u8 UBI_VOL_SKIP_CRC_CHECK_FLG = 1;

struct ubi_mkvol_req {
  s32 vol_id;  // -1: the first free one, which is then stored here
  s32 alignment;
  s64 bytes;
  s8 vol_type;  // a ubi_volume_type
  u8 flags;
  s16 name_len;
  char name[UBI_VOL_NAME_MAX + 1];
};

[[nodiscard]] int ubi_create_volume(ubi_device *ubi, ubi_mkvol_req *req);

// Open volumes. Results are 0 or a negative error number.
enum ubi_open_mode : int { UBI_READONLY = 1, UBI_READWRITE, UBI_EXCLUSIVE, UBI_METAONLY };

struct ubi_volume_desc {
  ubi_volume *vol;
  int mode;
};

struct ubi_device_info {
  int ubi_num;
  int leb_size;
  int leb_start;
  int min_io_size;
  int max_write_size;
  int ro_mode;
};

struct ubi_volume_info {
  int ubi_num;
  int vol_id;
  int size;  // in LEBs
  s64 used_bytes;
  int used_ebs;  // not changed by ubi_get_volume_info()
  int vol_type;  // a ubi_volume_type
  int corrupted;
  int upd_marker;
  int alignment;
  int usable_leb_size;
  int name_len;
  const char *name;  // belongs to the volume
  u16 cdev;
};

int ubi_get_device_info(int ubi_num, ubi_device_info *di);
void ubi_get_volume_info(const ubi_volume_desc *desc, ubi_volume_info *vi);

// These return a descriptor or an error pointer.
ubi_volume_desc *ubi_open_volume(int ubi_num, int vol_id, int mode);
ubi_volume_desc *ubi_open_volume_nm(int ubi_num, const char *name, int mode);
void ubi_close_volume(ubi_volume_desc *desc);

// `check` verifies the checksum of a static volume's LEB, which must then be read completely. Returns -EBADMSG if the
// data was read, but is damaged. A LEB that was never written reads as 0xff.
[[nodiscard]] int ubi_leb_read(ubi_volume_desc *desc, int lnum, void *buf, int offset, int len, int check);
[[nodiscard]] int ubi_leb_unmap(ubi_volume_desc *desc, int lnum);
int ubi_is_mapped(ubi_volume_desc *desc, int lnum);

// The checksum of everything that UBI and UBIFS store; the first seed is ~0.
inline u32 crc32_le(u32 crc, const void *data, size_t length) { return crc32_no_comp(crc, data, uint(length)); }

}  // namespace tarn
