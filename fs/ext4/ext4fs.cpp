// The entry points for the file-system layer.
#include <algorithm>

#include "common/console/console.h"
#include "common/text/format.h"
#include "ext4_directory.h"
#include "ext4_file.h"
#include "ext4_write.h"
#include "fs/ext4/ext4.h"
#include "lib/text/uuid.h"

namespace tarn {
namespace {

// Looks up a path again for each call and keeps no open files; the mounted volume is the only
// state between calls. The other methods rely on mount() having succeeded, which open_ext4()
// ensures.
class Ext4 final : public FileSystem {
 public:
  int mount(blk_desc *device, const disk_partition &partition) { return fs_.mount(device, partition); }

  int list(const char *path) override {
    ext2fs_node directory;
    if (int error = ext4fs_find_file(fs_, path, FILETYPE_DIRECTORY, &directory)) {
      puts("** Can not find directory. **\n");
      return error;
    }
    return ext4fs_list(fs_, directory.inode, path);
  }

  std::expected<u64, int> size(const char *path) override {
    ext2fs_node file;
    if (int error = ext4fs_find_file(fs_, path, FILETYPE_REGULAR, &file)) return std::unexpected{error};
    return inode_size(file.inode);
  }

  std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset) override {
    ext2fs_node file;
    if (int error = ext4fs_find_file(fs_, path, FILETYPE_REGULAR, &file)) {
      if (error == -ENOENT) printf("** File not found %s **\n", path);
      return std::unexpected{error};
    }
    u64 size = inode_size(file.inode);
    // Reading at the very end is an error too, so an empty file can't be read at any offset.
    if (offset >= size) return std::unexpected{-EINVAL};
    // With a size of 1000, an offset of 900 and a buffer of 512 bytes, 100 bytes are read.
    u64 wanted = std::min<u64>(size - offset, buffer.size());
    if (int error = ext4fs_read_file(fs_, file.inode, offset, wanted, buffer.data())) return std::unexpected{error};
    return wanted;
  }

  int write(const char *path, ByteView data, u64 offset) override {
    if (offset) {
      puts("** Cannot support non-zero offset **\n");
      return -EINVAL;
    }
    // Leaves old_may_go_first at true, so the old file may be deleted first if space is short.
    int error = ext4fs_write(fs_, path, data, FILETYPE_REGULAR);
    if (error) puts("** Error ext4fs_write() **\n");
    return error;
  }

  int replace(const char *path, ByteView contents) override {
    // Unlike write(), this never deletes the old file to make room, but returns -ENOSPC.
    return ext4fs_write(fs_, path, contents, FILETYPE_REGULAR, false);
  }

  int make_link(const char *path, const char *target) override {
    // The terminating zero isn't part of the stored target. An empty target is refused with
    // -EINVAL.
    return ext4fs_write(fs_, path, bytes_at(target, strlen(target)), FILETYPE_SYMLINK);
  }

  int uuid(char *text) override {
    // No buffer length is passed, so the caller must provide room for a whole UUID string.
    uuid_bin_to_str(fs_.sb.unique_id, text, UUID_STR_FORMAT_STD);
    return 0;
  }

 private:
  ext_filesystem fs_{};
};

}  // namespace

OpenedFileSystem open_ext4(blk_desc *device, const disk_partition &partition) {
  ObjectPtr<Ext4> volume{new Ext4};
  if (!volume) return std::unexpected{-ENOMEM};
  if (int error = volume->mount(device, partition)) return std::unexpected{error};
  // Until here `volume` owns the object and frees it if mounting fails; release() hands it over to
  // the pointer of the base type.
  return ObjectPtr<FileSystem>{volume.release()};
}

}  // namespace tarn
