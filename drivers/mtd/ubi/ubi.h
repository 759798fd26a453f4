// UBI: volumes on raw flash, which stay whole through worn blocks and power cuts.
//
// Two doors lead in. Commands and the environment work on the current device and whole volumes by name. A file system
// opens a volume and reads its logical eraseblocks (LEBs).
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

// The current device. These print what goes wrong and return 0 or a positive error number: test for non-zero.

// `vid_header_offset` is a byte count as text, null for the usual place.
[[nodiscard]] int ubi_part(const char *part_name, const char *vid_header_offset);
// For who knows which of several with the same name. 0 is the usual place.
[[nodiscard]] int ubi_part_on(mtd_info *mtd, int vid_header_offset = 0);
// A mounted file system is unmounted first.
int ubi_detach();
// Unmounts the file system that reads a volume; whoever mounts one sets it. Null while none is mounted.
extern int (*ubi_unmount)();
ubi_device *ubi_current_device();
ubi_volume *ubi_find_volume(const char *volume);
// A size of 0 means the whole volume. Sets "filesize".
[[nodiscard]] int ubi_volume_read(const char *volume, void *buf, size_t size);
[[nodiscard]] int ubi_volume_write(const char *volume, const void *buf, size_t size);
// The same in pieces: nothing of the old content is left from the first one on.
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
  int used_ebs;  // left as the caller had it
  int vol_type;  // a ubi_volume_type
  int corrupted;
  int upd_marker;
  int alignment;
  int usable_leb_size;
  int name_len;
  const char *name;  // the volume's own
  u16 cdev;
};

int ubi_get_device_info(int ubi_num, ubi_device_info *di);
void ubi_get_volume_info(const ubi_volume_desc *desc, ubi_volume_info *vi);

// Descriptors or error pointers.
ubi_volume_desc *ubi_open_volume(int ubi_num, int vol_id, int mode);
ubi_volume_desc *ubi_open_volume_nm(int ubi_num, const char *name, int mode);
void ubi_close_volume(ubi_volume_desc *desc);

// `check` asks for the checksum of a static volume's LEB, which must then be read whole. -EBADMSG: the bytes are there,
// but they are damaged. A LEB that was never written reads as 0xff.
[[nodiscard]] int ubi_leb_read(ubi_volume_desc *desc, int lnum, void *buf, int offset, int len, int check);
[[nodiscard]] int ubi_leb_unmap(ubi_volume_desc *desc, int lnum);
int ubi_is_mapped(ubi_volume_desc *desc, int lnum);

// The checksum of everything that UBI and UBIFS store; the first seed is ~0.
inline u32 crc32_le(u32 crc, const void *data, size_t length) { return crc32_no_comp(crc, data, uint(length)); }

}  // namespace tarn
