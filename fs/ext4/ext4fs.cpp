// The entry points of the file-system layer.
#include "common/console/console.h"
#include "common/text/format.h"
#include "ext4_directory.h"
#include "ext4_file.h"
#include "ext4_write.h"
#include "fs/ext4/ext4.h"
#include "lib/text/uuid.h"

namespace tarn {

int ext4fs_probe(blk_desc *fs_dev_desc, disk_partition *fs_partition) {
  return ext4fs_mount(fs_dev_desc, *fs_partition) ? 0 : -1;
}

void ext4fs_close() { ext4fs_unmount(); }

int ext4fs_ls(const char *dirname) {
  if (!dirname) return 0;
  ext2fs_node directory;
  if (!get_fs() || !ext4fs_find_file(dirname, FILETYPE_DIRECTORY, &directory)) {
    puts("** Can not find directory. **\n");
    return 1;
  }
  return ext4fs_list(directory.inode, dirname) ? 1 : 0;
}

static bool ext4fs_open(const char *filename, ext2fs_node *file) {
  return get_fs() && filename && ext4fs_find_file(filename, FILETYPE_REGULAR, file);
}

int ext4fs_exists(const char *filename) {
  ext2fs_node file;
  return ext4fs_open(filename, &file);
}

int ext4fs_size(const char *filename, loff_t *size) {
  ext2fs_node file;
  if (!ext4fs_open(filename, &file)) return -1;
  *size = loff_t(inode_size(file.inode));
  return 0;
}

int ext4_read_file(const char *filename, void *buf, loff_t offset, loff_t len, loff_t *len_read) {
  *len_read = 0;
  ext2fs_node file;
  if (!ext4fs_open(filename, &file)) {
    printf("** File not found %s **\n", filename);
    return -1;
  }
  u64 size = inode_size(file.inode);
  if (offset < 0 || len < 0 || u64(offset) >= size) return -1;
  u64 wanted = size - u64(offset);
  if (len && u64(len) < wanted) wanted = u64(len);
  if (ext4fs_read_file(file.inode, u64(offset), wanted, buf) < 0) return -1;
  *len_read = loff_t(wanted);
  return 0;
}

int ext4_write_file(const char *filename, void *buf, loff_t offset, loff_t len, loff_t *actwrite) {
  *actwrite = 0;
  if (offset) {
    puts("** Cannot support non-zero offset **\n");
    return -1;
  }
  if (len < 0 || ext4fs_write(filename, bytes_at(buf, size_t(len)), FILETYPE_REGULAR)) {
    puts("** Error ext4fs_write() **\n");
    return -1;
  }
  *actwrite = len;
  return 0;
}

int ext4_replace_file(const char *filename, ByteView contents) {
  return ext4fs_write(filename, contents, FILETYPE_REGULAR, false);
}

int ext4fs_create_link(const char *target, const char *fname) {
  return ext4fs_write(fname, bytes_at(target, strlen(target)), FILETYPE_SYMLINK);
}

int ext4fs_uuid(char *uuid_str) {
  if (!get_fs()) return -1;
  uuid_bin_to_str(get_fs()->sb.unique_id, uuid_str, UUID_STR_FORMAT_STD);
  return 0;
}

}  // namespace tarn
