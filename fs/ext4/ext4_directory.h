// Directories: the entries in their blocks, and following a path through them.
#pragma once

#include <string_view>

#include "ext4_block_map.h"
#include "lib/error_codes.h"

namespace tarn {

// One entry of a directory block.
struct Ext4DirectoryEntry {
  u32 offset;  // in its block
  u32 length;  // up to the next entry
  u32 inode;   // 0: free
  u8 type;
  std::string_view name;
};

// The smallest size of an entry with a name of this length.
constexpr u32 entry_size(size_t name_length) { return align_up(u32(sizeof(ext2_dirent) + name_length), 4); }

// Returns false if there is no valid entry at the offset; `entry->length` is then 0.
bool parse_entry(ByteView block, u32 offset, Ext4DirectoryEntry *entry);

// Calls visit(block, bytes) for each block of a directory until it returns a value other than 0.
template <class Visit>
[[nodiscard]] int for_each_directory_block(const ext_filesystem &fs, const ext2_inode &directory, Visit visit) {
  u32 size = fs.blksz;
  if (inode_size(directory) / size > fs.partition.size / fs.sect_perblk)
    return -EIO;  // an impossible size, which could take hours to walk through
  BlockBuffer buffer{size};
  if (!buffer) return -ENOMEM;
  return for_each_run(fs, directory, 0, inode_size(directory) / size, [&](const BlockRun &run) {
    for (u64 i = 0; run.kind == BlockRun::DATA && i < run.count; i++) {
      if (!fs.read_block(run.block + i, buffer.data)) return -EIO;
      if (int result = visit(run.block + i, bytes_at(buffer.data, size))) return result;
    }
    return 0;
  });
}

struct ext2fs_node {
  u32 ino;
  ext2_inode inode;
};

// Returns -ENOENT only if there is no such entry; other errors mean that the directory can't be read.
[[nodiscard]] int ext4fs_find_entry(const ext_filesystem &fs, const ext2_inode &directory, std::string_view name,
                                    u32 *ino);
// Finds a file by its path, following symbolic links. `type` is one of the FILETYPE_ values; FILETYPE_UNKNOWN accepts
// all. Returns -ENOENT only if there is no such file.
[[nodiscard]] int ext4fs_find_file(ext_filesystem &fs, std::string_view path, u8 type, ext2fs_node *found);
[[nodiscard]] int ext4fs_list(ext_filesystem &fs, const ext2_inode &directory, const char *name);

}  // namespace tarn
