// The file systems that the loader supports.
#include "fs/fs_types.h"

#include "fs/ext4/ext4.h"
#include "fs/fat/fat.h"
#include "fs/ubifs/ubifs.h"

namespace tarn {
namespace {

constinit const fstype_info fstypes[] = {
    {.fstype = FS_TYPE_FAT, .name = "fat", .open = open_fat},
    {.fstype = FS_TYPE_EXT, .name = "ext4", .open = open_ext4},
    {.fstype = FS_TYPE_UBIFS, .name = "ubifs", .null_dev_desc_ok = true, .open = open_ubifs},
};

}  // namespace

std::span<const fstype_info> fs_types() { return fstypes; }

}  // namespace tarn
