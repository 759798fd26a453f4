// The mounted volume as commands and the file-system layer see it.
#include "fs/ubifs/ubifs.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "files.h"
#include "fs/ubifs/index/tnc.h"
#include "lib/calendar.h"
#include "lib/error_codes.h"
#include "mount.h"

namespace tarn {
namespace {

// Mounts and unmounts a volume for commands, and lists, measures and reads its files. The mount
// commands keep `ubi_unmount` in step with the mounted state: it is set only while a mount has
// succeeded. File access begins in find_file(), which turns a path into an inode number and fails
// if nothing is mounted; the inode or the directory's entries are then looked up by that number.
// UbifsFileSystem has no state of its own, as everything goes through ubifs_mounted().
constinit bool ubifs_initialized = false;  // whether a mount was attempted since the last unmount

const char *type_column(uint type) {
  switch (type) {
    case UBIFS_ITYPE_REG: return "";
    case UBIFS_ITYPE_DIR: return "<DIR>";
    case UBIFS_ITYPE_LNK: return "<LNK>";
    default: return "other";
  }
}

void print_time(u64 seconds) {
  rtc_time time;
  rtc_to_tm(seconds, &time);
  char text[64];
  // The names are cut out of the strings by position, three letters each: March is month 3, so (3
  // - 1) * 3 = 6 leads to "Mar". Months count from 1 here and the year is complete, unlike in C's
  // struct tm.
  snprintf(text, sizeof text, "%.3s %.3s %.2d %.2d:%.2d:%.2d %d", &"SunMonTueWedThuFriSat"[time.tm_wday * 3],
           &"JanFebMarAprMayJunJulAugSepOctNovDec"[(time.tm_mon - 1) * 3], time.tm_mday, time.tm_hour, time.tm_min,
           time.tm_sec, time.tm_year);
  printf("%24.24s  ", text);
}

int print_entry(ubifs_info *c, const ubifs_dent_node *dent) {
  printf("%s\t", type_column(dent->type));
  ubifs_inode inode;
  // An entry holds just the name, type and inode number. Size and time need the inode, so one that
  // can't be read ends the listing.
  if (int err = ubifs_iget(c, u32(dent->inum), &inode)) {
    printf("%s: Error in ubifs_iget(), ino=%lld ret=%p!\n", "filldir", s64(dent->inum), error_pointer(err));
    return err;
  }
  printf("%9lld  ", inode.size);
  print_time(inode.mtime);
  printf("%s\n", dent->name());
  return 0;
}

std::expected<u32, int> find_file(const char *path) {
  // Callers use ubifs_mounted() without another check once this function has succeeded.
  if (!ubifs_is_mounted()) return std::unexpected{-ENODEV};
  return ubifs_findfile(ubifs_mounted(), path);
}

// Prints a message only if the inode can't be read. A failed path lookup is just returned, so
// callers that want a message must print it.
int open_file(const char *path, const char *caller, ubifs_inode *inode) {
  auto inum = find_file(path);
  if (!inum) return inum.error();
  int err = ubifs_iget(ubifs_mounted(), *inum, inode);
  if (err) printf("%s: Error reading inode %ld!\n", caller, long{*inum});
  return err;
}

}  // namespace

int cmd_ubifs_mount(const char *vol_name) {
  // Set before the attempt, so that unmounting after a failed mount returns 0 and not an error.
  ubifs_initialized = true;
  ubifs_umount();
  int err = ubifs_mount(vol_name);
  ubi_unmount = err ? nullptr : cmd_ubifs_umount;
  if (!err) return 0;
  printf("Error reading superblock on volume '%s' errno=%d!\n", vol_name, err);
  return 1;
}

int cmd_ubifs_umount() {
  if (!ubifs_initialized) {
    puts("No UBIFS volume mounted!\n");
    return 1;
  }
  // The name belongs to the mounted volume, so it must be printed before ubifs_umount().
  if (ubifs_is_mounted()) printf("Unmounting UBIFS volume %s!\n", ubifs_mounted()->vi.name);
  ubifs_umount();
  ubi_unmount = nullptr;
  ubifs_initialized = false;
  return 0;
}

bool ubifs_is_mounted() { return ubifs_mounted(); }

OpenedFileSystem open_ubifs(blk_desc *device, const disk_partition &) {
  // UBIFS lies on a UBI volume and not on a block device, so a request that names a device can't
  // be meant for it.
  if (device || !ubifs_is_mounted()) return std::unexpected{-ENODATA};
  ObjectPtr<FileSystem> volume{new UbifsFileSystem};
  if (!volume) return std::unexpected{-ENOMEM};
  return volume;
}

int UbifsFileSystem::list(const char *path) {
  auto directory = find_file(path);
  if (!directory) return directory.error();
  ubifs_info *c = ubifs_mounted();
  // The search begins at the directory's lowest entry key, with hash 0 and no name.
  ubifs_dent_result dent = ubifs_tnc_next_ent(c, {*directory, UBIFS_DENT_KEY}, {});
  while (dent) {
    if (int err = print_entry(c, *dent)) return err;
    schedule();
    // The name goes along with the key because different names may have the same hash; the key
    // alone wouldn't tell which of them was the last.
    dent = ubifs_tnc_next_ent(c, (*dent)->key.value(), {(*dent)->name(), (*dent)->nlen});
  }
  // Running out of entries is the normal end of the loop, also for an empty directory.
  if (dent.error() == -ENOENT) return 0;
  ubifs_err(c, "ubifs_printdir", "cannot find next direntry, error %d", dent.error());
  return dent.error();
}

std::expected<u64, int> UbifsFileSystem::size(const char *path) {
  ubifs_inode inode;
  if (int err = open_file(path, "ubifs_size", &inode)) return std::unexpected{err};
  return u64(inode.size);
}

std::expected<size_t, int> UbifsFileSystem::read(const char *path, ByteSpan buffer, u64 offset) {
  if (offset % UBIFS_BLOCK_SIZE) {
    printf("ubifs: Error offset must be a multiple of %d\n", UBIFS_BLOCK_SIZE);
    return std::unexpected{-EINVAL};
  }
  ubifs_inode inode;
  if (int err = open_file(path, "ubifs_read", &inode)) return std::unexpected{err};
  if (inode.is_directory()) return std::unexpected{-EISDIR};  // it has a size, but no data
  // An offset equal to the size is allowed and reads 0 bytes. Larger ones must be refused here, or
  // the subtraction below would wrap around.
  if (offset > u64(inode.size)) {
    printf("ubifs: Error offset (%lld) > file-size (%lld)\n", offset, inode.size);
    return std::unexpected{-EINVAL};
  }
  u64 size = std::min<u64>(buffer.size(), u64(inode.size) - offset);

  ubifs_info *c = ubifs_mounted();
  auto to_block = [](u64 position) { return u32(position / UBIFS_BLOCK_SIZE); };
  // The last argument is the block after the last one needed. For 5904 bytes from offset 4096 it
  // is (4096 + 5904 + 4095) / 4096 = 3, and the loop reads blocks 1 and 2.
  ubifs_file_reader reader{c, inode.inum, to_block(offset + size + UBIFS_BLOCK_SIZE - 1)};
  HeapPtr<u8> last_block;  // for an incomplete block at the end, so that nothing is written past the buffer
  for (u64 done = 0; done < size; done += UBIFS_BLOCK_SIZE) {
    schedule();
    u8 *to = reinterpret_cast<u8 *>(buffer.data()) + done;
    bool is_whole = size - done >= UBIFS_BLOCK_SIZE;
    // This can happen only in the last round. In the example above, 1808 bytes remain in the
    // second one, and just these are copied to the caller.
    if (!is_whole) last_block.reset(static_cast<u8 *>(malloc(UBIFS_BLOCK_SIZE)));
    u32 block = to_block(offset + done);
    // A failed allocation takes the same error path as a failed read. Blocks read before the error
    // are already in the caller's buffer.
    int err = is_whole || last_block ? reader.read_block(is_whole ? to : last_block.get(), block) : -ENOMEM;
    if (err) {
      ubifs_err(c, "do_readpage", "cannot read page %lu of inode %lu, error %d", ulong{block}, ulong{inode.inum}, err);
      printf("Error reading file '%s'\n", path);
      return std::unexpected{err};
    }
    if (!is_whole) memcpy(to, last_block.get(), size - done);
  }
  return size;
}

}  // namespace tarn
