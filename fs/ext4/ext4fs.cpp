// The entry points of the file-system layer.
#include <algorithm>

#include "common/console/console.h"
#include "common/text/format.h"
#include "ext4_directory.h"
#include "ext4_file.h"
#include "ext4_write.h"
#include "fs/ext4/ext4.h"
#include "lib/error_codes.h"
#include "lib/text/uuid.h"

namespace tarn {

int ext4fs_probe(blk_desc *fs_dev_desc, disk_partition *fs_partition) {
  return ext4fs_mount(fs_dev_desc, *fs_partition) ? 0 : -ENODATA;
}

void ext4fs_close() { ext4fs_unmount(); }

int ext4fs_ls(const char *dirname) {
  if (!dirname) return 0;
  ext2fs_node directory;
  if (!get_fs() || !ext4fs_find_file(dirname, FILETYPE_DIRECTORY, &directory)) {
    puts("** Can not find directory. **\n");
    return -ENOENT;
  }
  return ext4fs_list(directory.inode, dirname);
}

static bool ext4fs_open(const char *filename, ext2fs_node *file) {
  return get_fs() && filename && ext4fs_find_file(filename, FILETYPE_REGULAR, file);
}

bool ext4fs_exists(const char *filename) {
  ext2fs_node file;
  return ext4fs_open(filename, &file);
}

std::expected<u64, int> ext4fs_size(const char *filename) {
  ext2fs_node file;
  if (!ext4fs_open(filename, &file)) return std::unexpected{-ENOENT};
  return inode_size(file.inode);
}

std::expected<size_t, int> ext4_read_file(const char *filename, ByteSpan buffer, u64 offset) {
  ext2fs_node file;
  if (!ext4fs_open(filename, &file)) {
    printf("** File not found %s **\n", filename);
    return std::unexpected{-ENOENT};
  }
  u64 size = inode_size(file.inode);
  if (offset >= size) return std::unexpected{-EINVAL};
  u64 wanted = std::min<u64>(size - offset, buffer.size());
  if (int error = ext4fs_read_file(file.inode, offset, wanted, buffer.data())) return std::unexpected{error};
  return wanted;
}

int ext4_write_file(const char *filename, ByteView data, u64 offset) {
  if (offset) {
    puts("** Cannot support non-zero offset **\n");
    return -EINVAL;
  }
  int error = ext4fs_write(filename, data, FILETYPE_REGULAR);
  if (error) puts("** Error ext4fs_write() **\n");
  return error;
}

int ext4_replace_file(const char *filename, ByteView contents) {
  return ext4fs_write(filename, contents, FILETYPE_REGULAR, false);
}

int ext4fs_create_link(const char *target, const char *fname) {
  return ext4fs_write(fname, bytes_at(target, strlen(target)), FILETYPE_SYMLINK);
}

int ext4fs_uuid(char *uuid_str) {
  if (!get_fs()) return -ENODEV;
  uuid_bin_to_str(get_fs()->sb.unique_id, uuid_str, UUID_STR_FORMAT_STD);
  return 0;
}

}  // namespace tarn
