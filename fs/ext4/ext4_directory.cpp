// Looks names up, follows paths and symbolic links, and lists directories.
#include "ext4_directory.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "ext4_file.h"

namespace tarn {

namespace {

// Resolves paths by scanning directories entry by entry. ext4fs_find_file() starts a Lookup at the
// root directory, which takes one path component at a time, finds its inode with
// ext4fs_find_entry() and recurses for symbolic links. Searching and listing share
// for_each_entry(), which relies on parse_entry() to check each entry before its name or length is
// used.
constexpr u32 LONGEST_LINK_CHAIN = 8;  // a path with this many links fails

u8 type_of(const ext2_inode &inode) {
  switch (inode_type(inode)) {
    case MODE_DIRECTORY: return FILETYPE_DIRECTORY;
    case MODE_REGULAR: return FILETYPE_REGULAR;
    case MODE_SYMLINK: return FILETYPE_SYMLINK;
    default: return FILETYPE_UNKNOWN;
  }
}

// All prefixes are six characters wide, which keeps the sizes in a listing aligned.
const char *type_prefix(const ext2_inode &inode) {
  switch (type_of(inode)) {
    case FILETYPE_DIRECTORY: return "<DIR> ";
    case FILETYPE_REGULAR: return "      ";
    case FILETYPE_SYMLINK: return "<SYM> ";
    default: return "< ? > ";
  }
}

// Calls visit(entry) for each entry in use until it returns a value other than 0, and returns that value. Prints a
// message if it is negative, which means an error.
template <class Visit>
int for_each_entry(const ext_filesystem &fs, const ext2_inode &directory, std::string_view name, Visit visit) {
  int result = for_each_directory_block(fs, directory, [&](u64, ByteView block) {
    Ext4DirectoryEntry entry;
    // parse_entry() accepts no length of 0 and none beyond the block, so the loop advances and
    // stops exactly at the block's end.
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

// Cuts the next name off the front of `path`: "//usr/lib" yields "usr" and leaves "/lib". The
// result is empty once only slashes, or nothing, remain.
std::string_view next_component(std::string_view &path) {
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  std::string_view component = path.substr(0, path.find('/'));
  path.remove_prefix(component.size());
  return component;
}

// Use a new object for each path: the link counter is shared by all nested calls and is not reset,
// which is what ends circular links.
class Lookup {
 public:
  explicit Lookup(ext_filesystem &fs) : fs_{fs} {}

  // Follows a path from the directory in `node`, and stores the file that it leads to in `node`.
  int follow(std::string_view path, ext2fs_node *node) {
    for (std::string_view name; !(name = next_component(path)).empty();) {
      // `node` is overwritten below, but a relative link must be resolved from the directory that
      // contains it.
      ext2fs_node directory = *node;
      if (inode_type(directory.inode) != MODE_DIRECTORY) return -ENOENT;
      u32 ino;
      if (int error = ext4fs_find_entry(fs_, directory.inode, name, &ino)) return error;
      if (int error = go_to(ino, node)) return error;
      if (inode_type(node->inode) != MODE_SYMLINK) continue;
      if (int error = follow_link(directory, node)) return error;
    }
    return 0;
  }
  int go_to(u32 ino, ext2fs_node *node) {
    node->ino = ino;
    return fs_.read_inode(ino, &node->inode) ? 0 : -EIO;
  }

 private:
  int follow_link(const ext2fs_node &directory, ext2fs_node *node) {
    u64 size = inode_size(node->inode);
    if (++symlinknest >= LONGEST_LINK_CHAIN) return -ELOOP;
    // The limit also ensures that the target fits into the buffer of one block.
    if (!size || size > fs_.blksz) return -EIO;
    BlockBuffer text{fs_.blksz};
    if (!text) return -ENOMEM;
    // Short targets are stored in the inode itself, in place of block numbers.
    if (is_short_symlink(node->inode)) memcpy(text.data, node->inode.b.symlink, size);
    else if (int error = ext4fs_read_file(fs_, node->inode, 0, size, text.data)) return error;
    std::string_view target{reinterpret_cast<char *>(text.data), size};
    if (!target.starts_with('/')) *node = directory;
    else if (int error = go_to(EXT2_ROOT_INODE, node)) return error;
    // This leaves the link's target in `node`, from where the calling follow() goes on with the
    // rest of its own path.
    return follow(target, node);
  }

  ext_filesystem &fs_;
  u32 symlinknest = 0;
};

}  // namespace

// On failure, only `offset` is set in `entry`. The name points into `block`, so it must not be
// used after the block's buffer is gone.
bool parse_entry(ByteView block, u32 offset, Ext4DirectoryEntry *entry) {
  *entry = {.offset = offset};
  Reader in{block.subspan(offset)};
  auto header = in.take<ext2_dirent>();
  if (!header) return false;
  u32 length = header->direntlen;
  // A length of 64 KiB doesn't fit into the field.
  if (block.size() == 0x10000 && (length == 0 || length == 0xffff)) length = 0x10000;
  // Unused entries need room only for the header. A name of 5 characters needs 8 + 5 = 13 bytes,
  // so that 16 is the shortest valid length.
  u32 needed = sizeof(ext2_dirent) + (header->inode ? header->namelen : 0);
  if (length % 4 || length < needed || length > block.size() - offset) return false;
  if (header->inode) entry->name = {reinterpret_cast<const char *>(in.rest().data()), header->namelen};
  entry->length = length;
  entry->inode = header->inode;
  entry->type = header->filetype;
  return true;
}

// The visitor's 1 ends the walk at the first match and is turned into 0 here; a walk that ends
// with 0 found nothing.
int ext4fs_find_entry(const ext_filesystem &fs, const ext2_inode &directory, std::string_view name, u32 *ino) {
  int result = for_each_entry(fs, directory, name, [&](const Ext4DirectoryEntry &entry) {
    if (entry.name != name) return 0;
    *ino = entry.inode;
    return 1;
  });
  return result < 0 ? result : result ? 0 : -ENOENT;
}

// A `type` of 0 accepts any file. The type is compared after links were followed, so it is that of
// the target, and a mismatch counts as not found. `found` also holds the intermediate steps, so
// its content means nothing after an error.
int ext4fs_find_file(ext_filesystem &fs, std::string_view path, u8 type, ext2fs_node *found) {
  Lookup lookup{fs};
  int error = lookup.go_to(EXT2_ROOT_INODE, found);
  if (!error) error = lookup.follow(path, found);
  return !error && type && type_of(found->inode) != type ? -ENOENT : error;
}

int ext4fs_list(ext_filesystem &fs, const ext2_inode &directory, const char *name) {
  return for_each_entry(fs, directory, name, [&](const Ext4DirectoryEntry &entry) {
    ext2_inode inode;
    // The size is only in the inode, so each entry costs another read; the first one that fails
    // ends the listing.
    if (!fs.read_inode(entry.inode, &inode)) return -EIO;
    printf("%s%10llu %.*s\n", type_prefix(inode), (unsigned long long)inode_size(inode), int(entry.name.size()),
           entry.name.data());
    return 0;
  });
}

}  // namespace tarn
