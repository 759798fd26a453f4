// The front end of the file systems: one selected device, whose operations go to the row of its file system.
#include "fs/fs.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

int fs_errno;

namespace {

blk_desc *fs_dev_desc;
disk_partition fs_partition;
int fs_type;
int fs_dev_part;

const fstype_info &row_of(int type) {
  for (const fstype_info &row : fs_types()) {
    if (row.fstype == type) return row;
  }
  return fs_types().back();
}

int select(const fstype_info &row, int part) {
  if (row.probe(fs_dev_desc, &fs_partition)) return -1;
  fs_type = row.fstype;
  fs_dev_part = part;
  return 0;
}

// Ends the selection once the result of the operation is known.
template <class Result>
Result finish(Result result) {
  fs_close();
  return result;
}

template <class T = void>
T *fail(int error) {
  fs_errno = -error;
  return nullptr;
}

// Streams stay open while commands and applications run, which can take a disk away.
bool device_present(const fs_dir_stream &dirs) {
  udevice *dev;
  return !dirs.desc || (!blk_find_device(dirs.interface, dirs.devnum, &dev) && device_active(dev) &&
                        uclass_plat<blk_desc>(dev) == dirs.desc);
}

}  // namespace

int fs_set_blk_dev(const char *ifname, const char *dev_part_str, int fstype) {
  int part = part_get_info_by_dev_and_name_or_num(ifname, dev_part_str, &fs_dev_desc, &fs_partition, 1);
  fs_close();  // what somebody may have left open
  if (part < 0) return -1;
  for (const fstype_info &row : fs_types()) {
    if (fstype != FS_TYPE_ANY && row.fstype != FS_TYPE_ANY && row.fstype != fstype) continue;
    if (!fs_dev_desc && !row.null_dev_desc_ok) continue;
    if (select(row, part) == 0) return 0;
  }
  return -ENODATA;
}

int fs_set_blk_dev_with_part(blk_desc *desc, int part) {
  disk_partition partition;
  int error = part < 1 ? part_get_info_whole_disk(desc, &partition) : part_get_info(desc, part, &partition);
  if (error) return error;
  fs_close();
  fs_dev_desc = desc;
  fs_partition = partition;
  for (const fstype_info &row : fs_types()) {
    if (select(row, part) == 0) return 0;
  }
  return -1;
}

int fs_get_type() { return fs_type; }
const char *fs_get_type_name() { return fs_selected().name; }
const fstype_info &fs_selected() { return row_of(fs_type); }

void fs_close() {
  fs_selected().close();
  fs_type = FS_TYPE_ANY;
}

int fs_ls(const char *dirname) { return finish(fs_selected().ls(dirname)); }
int fs_exists(const char *filename) { return finish(fs_selected().exists(filename)); }
int fs_size(const char *filename, loff_t *size) { return finish(fs_selected().size(filename, size)); }
int fs_unlink(const char *filename) { return finish(fs_selected().unlink(filename)); }
int fs_mkdir(const char *dirname) { return finish(fs_selected().mkdir(dirname)); }

int fs_read(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actread) {
  *actread = 0;
  if (offset < 0 || len < 0) return finish(-EINVAL);
  return finish(fs_selected().read(filename, reinterpret_cast<void *>(addr), offset, len, actread));
}

int fs_write(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actwrite) {
  *actwrite = 0;
  bool possible = offset >= 0 && len >= 0;
  auto *data = reinterpret_cast<void *>(addr);
  int result = finish(possible ? fs_selected().write(filename, data, offset, len, actwrite) : -EINVAL);
  if (result >= 0) return result;
  log_err(LOGC_CORE, "** Unable to write file %s **\n", filename);
  return *actwrite == len ? result : -1;
}

int fs_replace(const char *filename, ByteView contents) {
  int result = finish(fs_selected().replace(filename, contents));
  if (result) log_err(LOGC_CORE, "** Unable to write file %s **\n", filename);
  return result;
}

int fs_ln(const char *fname, const char *target) {
  int result = finish(fs_selected().ln(fname, target));
  if (result >= 0) return result;
  log_err(LOGC_CORE, "** Unable to create link %s -> %s **\n", fname, target);
  return -1;
}

int fs_read_alloc(const char *filename, ulong size, uint align, void **bufp) {
  HeapPtr<char> buffer{static_cast<char *>(memalign(align, size + 1))};
  if (!buffer) return finish(-ENOMEM);
  loff_t done;
  // A length of 0 would mean the whole file.
  int error = size ? fs_read(filename, ulong(buffer.get()), 0, loff_t(size), &done) : finish(0);
  if (error) return error;
  if (size && ulong(done) != size) return -EIO;
  buffer[size] = 0;
  *bufp = buffer.release();
  return 0;
}

fs_dir_stream *fs_opendir(const char *filename) {
  const fstype_info &row = fs_selected();
  fs_dir_stream *dirs = nullptr;
  int error = finish(row.opendir(filename, &dirs));
  if (error) return fail<fs_dir_stream>(error);
  dirs->desc = fs_dev_desc;
  dirs->part = fs_dev_part;
  dirs->type = &row;
  if (fs_dev_desc) {
    dirs->interface = fs_dev_desc->uclass_id;
    dirs->devnum = fs_dev_desc->devnum;
  }
  return dirs;
}

fs_dirent *fs_readdir(fs_dir_stream *dirs) {
  if (!device_present(*dirs)) return fail<fs_dirent>(-ENODEV);
  fs_dirent *entry = nullptr;
  int error = dirs->type->readdir(dirs, &entry);
  return error ? fail<fs_dirent>(error) : entry;
}

void fs_closedir(fs_dir_stream *dirs) {
  if (dirs) dirs->type->closedir(dirs);
}

int fs_ls_generic(const char *dirname) {
  fs_dir_stream *dirs = fs_opendir(dirname);
  if (!dirs) return -fs_errno;
  int files = 0, directories = 0;
  while (const fs_dirent *entry = fs_readdir(dirs)) {
    bool directory = entry->type == FS_DT_DIR;
    ++(directory ? directories : files);
    if (directory) printf("            %s/\n", entry->name);
    else if (entry->type == FS_DT_LNK) printf("    <SYM>   %s\n", entry->name);
    else printf(" %8lld   %s\n", entry->size, entry->name);
  }
  int error = fs_errno == ENOENT ? 0 : -fs_errno;
  fs_closedir(dirs);
  printf("\n%d file(s), %d dir(s)\n\n", files, directories);
  return error;
}

}  // namespace tarn
