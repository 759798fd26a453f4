#include "ext4_directory.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "ext4_file.h"

namespace tarn {

namespace {

constexpr u32 LONGEST_LINK_CHAIN = 8;  // fails

u8 type_of(const ext2_inode &inode) {
  switch (inode_type(inode)) {
    case MODE_DIRECTORY: return FILETYPE_DIRECTORY;
    case MODE_REGULAR: return FILETYPE_REGULAR;
    case MODE_SYMLINK: return FILETYPE_SYMLINK;
    default: return FILETYPE_UNKNOWN;
  }
}

const char *type_prefix(const ext2_inode &inode) {
  switch (type_of(inode)) {
    case FILETYPE_DIRECTORY: return "<DIR> ";
    case FILETYPE_REGULAR: return "      ";
    case FILETYPE_SYMLINK: return "<SYM> ";
    default: return "< ? > ";
  }
}

// Calls visit(entry) for each entry in use until it returns something else than 0. A negative result is a failure, and
// the user knows.
template <class Visit>
int for_each_entry(const ext2_inode &directory, std::string_view name, Visit visit) {
  int result = for_each_directory_block(directory, [&](u64, ByteView block) {
    DirectoryEntry entry;
    for (u32 offset = 0; offset < block.size(); offset += entry.length) {
      if (!parse_entry(block, offset, &entry)) return -EIO;
      if (!entry.inode || entry.name.empty()) continue;
      if (int result = visit(entry)) return result;
    }
    return 0;
  });
  if (result < 0) printf("Failed to iterate over directory %.*s\n", int(name.size()), name.data());
  return result;
}

std::string_view next_component(std::string_view &path) {
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  std::string_view component = path.substr(0, path.find('/'));
  path.remove_prefix(component.size());
  return component;
}

bool read_root(ext2fs_node *node) {
  node->ino = EXT2_ROOT_INODE;
  return ext4fs_read_inode(EXT2_ROOT_INODE, &node->inode);
}

class Lookup {
 public:
  // Goes on from `node`, and leaves there what it finds.
  bool follow(std::string_view path, ext2fs_node *node) {
    for (std::string_view name; !(name = next_component(path)).empty();) {
      ext2fs_node directory = *node;
      if (inode_type(directory.inode) != MODE_DIRECTORY) return false;
      if (!ext4fs_find_entry(directory.inode, name, &node->ino)) return false;
      if (!ext4fs_read_inode(node->ino, &node->inode)) return false;
      if (inode_type(node->inode) == MODE_SYMLINK && !follow_link(directory, node)) return false;
    }
    return true;
  }

 private:
  bool follow_link(const ext2fs_node &directory, ext2fs_node *node) {
    u64 size = inode_size(node->inode);
    if (++symlinknest >= LONGEST_LINK_CHAIN || !size || size > get_fs()->blksz) return false;
    BlockBuffer text{get_fs()->blksz};
    if (!text) return false;
    if (is_short_symlink(node->inode)) memcpy(text.data, node->inode.b.symlink, size);
    else if (ext4fs_read_file(node->inode, 0, size, text.data) < 0) return false;
    std::string_view target{reinterpret_cast<char *>(text.data), size};
    if (!target.starts_with('/')) *node = directory;
    else if (!read_root(node)) return false;
    return follow(target, node);
  }

  u32 symlinknest = 0;
};

}  // namespace

bool parse_entry(ByteView block, u32 offset, DirectoryEntry *entry) {
  *entry = {.offset = offset};
  Reader in{block.subspan(offset)};
  auto header = in.take<ext2_dirent>();
  if (!header) return false;
  u32 length = header->direntlen;
  // 64 KiB don't fit into the field.
  if (block.size() == 0x10000 && (length == 0 || length == 0xffff)) length = 0x10000;
  u32 needed = sizeof(ext2_dirent) + (header->inode ? header->namelen : 0);
  if (length % 4 || length < needed || length > block.size() - offset) return false;
  if (header->inode) entry->name = {reinterpret_cast<const char *>(in.rest().data()), header->namelen};
  entry->length = length;
  entry->inode = header->inode;
  entry->type = header->filetype;
  return true;
}

bool ext4fs_find_entry(const ext2_inode &directory, std::string_view name, u32 *ino) {
  return for_each_entry(directory, name, [&](const DirectoryEntry &entry) {
           if (entry.name != name) return 0;
           *ino = entry.inode;
           return 1;
         }) == 1;
}

bool ext4fs_find_file(std::string_view path, u8 type, ext2fs_node *found) {
  return read_root(found) && Lookup{}.follow(path, found) && (!type || type_of(found->inode) == type);
}

int ext4fs_list(const ext2_inode &directory, const char *name) {
  return for_each_entry(directory, name, [](const DirectoryEntry &entry) {
    ext2_inode inode;
    if (!ext4fs_read_inode(entry.inode, &inode)) return -EIO;
    printf("%s%10llu %.*s\n", type_prefix(inode), (unsigned long long)inode_size(inode), int(entry.name.size()),
           entry.name.data());
    return 0;
  });
}

}  // namespace tarn
