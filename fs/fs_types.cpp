// The file systems that the loader knows.
#include "fs/fs_types.h"

#include "fs/ext4/ext4.h"
#include "fs/fat/fat.h"
#include "fs/ubifs/ubifs.h"

namespace tarn {
namespace {

constinit const fstype_info fstypes[] = {
    {
        .fstype = FS_TYPE_FAT,
        .name = "fat",
        .probe = fat_set_blk_dev,
        .exists = fat_exists,
        .size = fat_size,
        .read = fat_read_file,
        .write = file_fat_write,
        .replace = file_fat_replace,
        .uuid = fat_uuid,
        .opendir = fat_opendir,
        .readdir = fat_readdir,
        .closedir = fat_closedir,
        .unlink = fat_unlink,
        .mkdir = fat_mkdir,
    },
    {
        .fstype = FS_TYPE_EXT,
        .name = "ext4",
        .probe = ext4fs_probe,
        .ls = ext4fs_ls,
        .exists = ext4fs_exists,
        .size = ext4fs_size,
        .read = ext4_read_file,
        .write = ext4_write_file,
        .replace = ext4_replace_file,
        .close = ext4fs_close,
        .uuid = ext4fs_uuid,
        .ln = ext4fs_create_link,
    },
    {
        .fstype = FS_TYPE_UBIFS,
        .name = "ubifs",
        .null_dev_desc_ok = true,
        .probe = ubifs_set_blk_dev,
        .ls = ubifs_ls,
        .exists = ubifs_exists,
        .size = ubifs_size,
        .read = ubifs_read,
        .close = ubifs_close,
    },
};

}  // namespace

std::span<const fstype_info> fs_types() { return fstypes; }

}  // namespace tarn
