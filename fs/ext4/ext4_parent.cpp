// Finds space for an entry in a directory, and adds, changes or removes entries.
#include "ext4_parent.h"

#include "common/console/console.h"

namespace tarn {

namespace {

// Locates the directory that the last component of a path belongs in, and edits its entries.
// find() walks down from the root, then scans the directory and stores the position of the entry
// with that name, or of a gap that can take it. Updating and unlinking work from these positions,
// so find() must have succeeded first. Existing blocks are edited through the transaction; a block
// is added only if there is neither such an entry nor a gap.
constexpr size_t LONGEST_NAME = 255;

}  // namespace

void ParentDirectory::put_entry(u8 *place, u32 ino, u32 length, u8 type) const {
  ext2_dirent header{ino, u16(length), u8(name_.size()), stored_type(type)};  // a length of 64 KiB is stored as 0
  memcpy(place, &header, sizeof header);
  memcpy(place + sizeof header, name_.data(), name_.size());
}

bool ParentDirectory::find(const char *path) {
  if (*path != '/') {
    puts("Please supply Absolute path\n");
    return false;
  }
  std::string_view rest{path};
  while (rest.ends_with('/')) rest.remove_suffix(1);
  if (rest.empty()) {
    puts("It is a Directory\n");
    return false;
  }
  // A view into `path`, which must stay valid as long as the name is used. For "/a/b/" the name is
  // "b", and "/a/" is left to walk.
  name_ = rest.substr(rest.rfind('/') + 1);
  rest.remove_suffix(name_.size());
  if (name_.size() > LONGEST_NAME) {
    puts("Invalid path\n");
    return false;
  }
  node_.ino = EXT2_ROOT_INODE;
  for (;;) {
    if (!fs_.read_inode(node_.ino, &node_.inode)) return false;
    // Symbolic links are not followed: a link fails this check like a regular file.
    if (inode_type(node_.inode) != MODE_DIRECTORY) {
      puts("Invalid path\n");
      return false;
    }
    // If only slashes are left, the search returns npos, which the minimum limits to the remaining
    // length.
    rest.remove_prefix(std::min(rest.find_first_not_of('/'), rest.size()));
    if (rest.empty()) break;
    std::string_view component = rest.substr(0, rest.find('/'));
    rest.remove_prefix(component.size());
    if (ext4fs_find_entry(fs_, node_.inode, component, &node_.ino)) {
      puts("Invalid path\n");
      return false;
    }
  }
  if (node_.inode.flags & (INODE_INDEXED | INODE_ENCRYPTED)) {
    puts(node_.inode.flags & INODE_INDEXED ? "hash tree directory\n" : "encrypted directory\n");
    return false;
  }
  return search_dir();
}

// Finds the entry with the name, and the last block with enough space for a new one.
bool ParentDirectory::search_dir() {
  u32 needed = entry_size(name_.size());
  u64 last_block = 0;
  int result = for_each_directory_block(fs_, node_.inode, [&](u64 number, ByteView block) {
    last_block = number;
    Ext4DirectoryEntry entry;
    u32 previous = 0;
    for (u32 offset = 0; offset < block.size(); previous = offset, offset += entry.length) {
      if (!parse_entry(block, offset, &entry)) {
        puts("Badly aligned ext2_dirent\n");
        return -EIO;
      }
      u32 used = entry.inode ? entry_size(entry.name.size()) : 0;
      // Keeps the first fit within a block, but a later block with room replaces it. An entry in
      // use can give up what it doesn't need: a name of 5 bytes needs 16, so a length of 40 leaves
      // 24.
      if (entry.length - used >= needed && room_block_ != number) {
        room_block_ = number;
        room_offset_ = offset;
      }
      if (entry.inode && entry.name == name_) {
        existing_ = entry.inode;
        entry_block_ = number;
        entry_offset_ = offset;
        previous_offset_ = previous;
        return 1;
      }
    }
    return 0;
  });
  if (result < 0) return false;
  if (!existing_ && room_block_ && room_block_ != last_block) puts("Block full, trying previous\n");
  return true;
}

bool ParentDirectory::ext4fs_filename_unlink(Transaction &transaction) {
  u8 *block = transaction.edit(entry_block_);
  if (!block) return false;
  auto *entry = reinterpret_cast<ext2_dirent *>(block + entry_offset_);
  auto *previous = reinterpret_cast<ext2_dirent *>(block + previous_offset_);
  // The first entry of a block has none before it to absorb its space, so it is marked free
  // instead.
  if (entry == previous) entry->inode = 0;
  else previous->direntlen += entry->direntlen;
  return true;
}

bool ParentDirectory::ext4fs_update_parent_dentry(Transaction &transaction, Allocation &allocation, u32 ino, u8 type) {
  if (must_grow()) return grow(transaction, allocation, ino, type);
  u8 *block = transaction.edit(existing_ ? entry_block_ : room_block_);
  if (!block) return false;
  if (existing_) {
    auto *entry = reinterpret_cast<ext2_dirent *>(block + entry_offset_);
    entry->inode = ino;
    entry->filetype = stored_type(type);
    return true;
  }
  Ext4DirectoryEntry entry;
  if (!parse_entry(bytes_at(block, fs_.blksz), room_offset_, &entry)) return false;
  u32 used = entry.inode ? entry_size(entry.name.size()) : 0;
  // The old entry shrinks to what it needs and the new one takes the rest, so both together still
  // span the old length. A free entry is overwritten whole.
  if (used) reinterpret_cast<ext2_dirent *>(block + room_offset_)->direntlen = u16(used);
  put_entry(block + room_offset_ + used, ino, entry.length - used, type);
  return true;
}

bool ParentDirectory::grow(Transaction &transaction, Allocation &allocation, u32 ino, u8 type) {
  u32 size = fs_.blksz;
  u64 count = inode_size(node_.inode) / size;
  puts("All blocks full: Allocate new\n");
  if (node_.inode.flags & INODE_EXTENTS) {
    puts("Directory uses extents\n");
    return false;
  }
  // Only direct blocks are assigned here, which limits growth to 12 blocks: 48 KiB with 4 KiB
  // blocks.
  if (count >= DIRECT_BLOCKS) {
    puts("Directory exceeds limit\n");
    return false;
  }
  BlockRange added = allocation.ext4fs_get_new_blocks(1);
  BlockBuffer block{size};
  if (!added.count || !block) {
    puts("no block left to assign\n");
    return false;
  }
  memset(block.data, 0, size);
  put_entry(block.data, ino, size, type);
  ext2_inode *inode = transaction.inode(node_.ino);
  // The block gets its content before the inode is made to refer to it.
  if (!inode || !put_block(fs_, added.start, block.data)) return false;
  inode->b.blocks.dir_blocks[count] = u32(added.start);
  inode->size += size;
  inode->blockcnt += size / 512;
  return true;
}

}  // namespace tarn
