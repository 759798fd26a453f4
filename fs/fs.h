// File access. A device is selected first, which finds out what file system it holds; the selection serves exactly one
// operation. Directory streams live on by themselves.
#pragma once

#include <span>

#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "lib/calendar.h"
#include "lib/file_offset.h"

namespace tarn {

constexpr int FS_TYPE_ANY = 0;
constexpr int FS_TYPE_FAT = 1;
constexpr int FS_TYPE_EXT = 2;
constexpr int FS_TYPE_UBIFS = 4;

// --- Selecting a device: 0, or a negative number when it is absent or holds no file system of the type ---

int fs_set_blk_dev(const char *ifname, const char *dev_part_str, int fstype);
int fs_set_blk_dev_with_part(blk_desc *desc, int part);  // below 1: the whole device
int fs_get_type();                                       // 0 when nothing is selected
const char *fs_get_type_name();
void fs_close();  // only needed by those who select without calling an operation

// --- Operations on the selected device; each ends the selection. Negative results are failures ---

int fs_ls(const char *dirname);
int fs_exists(const char *filename);  // 1 or 0
int fs_size(const char *filename, loff_t *size);
// A `len` of 0 reads to the end of the file. The destination is not checked: see dram_make_usable.
int fs_read(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actread);
int fs_write(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actwrite);
// Gives the file these contents. Whatever happens, it has the old ones or the new: where the volume has no room for
// both, this fails, while fs_write gives up the old ones first.
int fs_replace(const char *filename, ByteView contents);
int fs_unlink(const char *filename);  // a file or an empty directory
int fs_mkdir(const char *dirname);
int fs_ln(const char *fname, const char *target);  // makes the link `target`, which leads to `fname`
// A new buffer with the file and a zero byte behind it, which the caller frees.
int fs_read_alloc(const char *filename, ulong size, uint align, void **bufp);
// Selects and asks.
bool file_exists(const char *ifname, const char *dev_part, const char *file, int fstype);

// --- Directories ---

extern int fs_errno;  // why the last directory operation returned null, as a positive number

constexpr uint FS_DT_DIR = 4;
constexpr uint FS_DT_REG = 8;
constexpr uint FS_DT_LNK = 10;

struct fs_dirent {
  uint type;
  loff_t size;
  u32 attr;  // as the file system stores them
  rtc_time create_time, access_time, change_time;
  char name[256];
};

struct fstype_info;

// The beginning of a file system's own record.
struct fs_dir_stream {
  blk_desc *desc;
  int part;
  const fstype_info *type;  // whose stream it is
  uclass_id interface;      // these two tell whether the device is still there
  int devnum;
};

fs_dir_stream *fs_opendir(const char *filename);
fs_dirent *fs_readdir(fs_dir_stream *dirs);  // valid until the next call; null at the end (ENOENT) and on errors
void fs_closedir(fs_dir_stream *dirs);
// A listing for file systems with directory streams.
int fs_ls_generic(const char *dirname);

// --- What a file system provides ---

// What a row leaves out is refused.
struct fstype_info {
  int fstype;
  const char *name;
  bool null_dev_desc_ok = false;  // can be selected without a block device
  // 0 when the partition holds this file system, which is then ready for the operations below.
  int (*probe)(blk_desc *desc, disk_partition *partition) = [](blk_desc *, disk_partition *) { return -1; };
  int (*ls)(const char *dirname) = [](const char *) { return -1; };
  int (*exists)(const char *filename) = [](const char *) { return 0; };
  int (*size)(const char *filename, loff_t *size) = [](const char *, loff_t *) { return -1; };
  int (*read)(const char *filename, void *buf, loff_t offset, loff_t len,
              loff_t *actread) = [](const char *, void *, loff_t, loff_t, loff_t *) { return -1; };
  int (*write)(const char *filename, void *buf, loff_t offset, loff_t len,
               loff_t *actwrite) = [](const char *, void *, loff_t, loff_t, loff_t *) { return -1; };
  int (*replace)(const char *filename, ByteView contents) = [](const char *, ByteView) { return -1; };
  void (*close)() = [] {};
  int (*uuid)(char *uuid_str) = [](char *) { return -1; };
  int (*opendir)(const char *filename, fs_dir_stream **dirsp) = [](const char *, fs_dir_stream **) { return -13; };
  // Reached only through streams that the same row opened.
  int (*readdir)(fs_dir_stream *dirs, fs_dirent **dentp) = nullptr;
  void (*closedir)(fs_dir_stream *dirs) = nullptr;
  int (*unlink)(const char *filename) = [](const char *) { return -1; };
  int (*mkdir)(const char *dirname) = [](const char *) { return -1; };
  int (*ln)(const char *target, const char *linkname) = [](const char *, const char *) { return -1; };
};

// In the order in which they are tried.
std::span<const fstype_info> fs_types();
// The row of the selected device, for those who need several operations on one selection; they call fs_close().
const fstype_info &fs_selected();

// Reads any bytes of a partition; 1 on success, 0 on failure. `byte_offset` counts from the start of block `sector`.
int fs_devread(blk_desc *blk, const disk_partition *partition, lbaint_t sector, u64 byte_offset, u64 byte_len,
               void *buf);

}  // namespace tarn
