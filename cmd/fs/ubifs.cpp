// The commands for UBIFS volumes.
#include "fs/ubifs/ubifs.h"

#include "boot/image.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Mounts, unmounts, lists and loads from a UBIFS volume. Unlike the other file commands, these
// don't name a device each time: ubifsmount selects the volume, and the later commands work on it
// until ubifsumount. do_ubifs_ls and do_ubifs_load therefore test ubifs_is_mounted() first, and
// then create a UbifsFileSystem without arguments that uses the mounted volume. A load goes
// through ubifs_load, which finds the size, checks the target memory, reads, and publishes the
// result.
int do_ubifs_mount(const cmd_tbl *, int, int argc, char *const argv[]) {
  return argc == 2 ? cmd_ubifs_mount(argv[1]) : CMD_RET_USAGE;
}

int do_ubifs_umount(const cmd_tbl *, int, int argc, char *const[]) {
  return argc == 1 ? cmd_ubifs_umount() : CMD_RET_USAGE;
}

int do_ubifs_ls(const cmd_tbl *, int, int argc, char *const argv[]) {
  // Must come before the UbifsFileSystem is used, because that relies on a mounted volume.
  if (!ubifs_is_mounted()) {
    printf("UBIFS not mounted, use ubifsmount to mount volume first!\n");
    return CMD_RET_FAILURE;
  }
  const char *directory = argc > 1 ? argv[1] : "/";
  // list() returns 0 for success.
  if (!UbifsFileSystem{}.list(directory)) return CMD_RET_SUCCESS;
  printf("** File not found %s **\n", directory);
  return CMD_RET_FAILURE;
}

// A `size` of 0 means the whole file.
int ubifs_load(const char *filename, ulong addr, size_t size) {
  printf("Loading file '%s' to addr 0x%08lx...\n", filename, addr);
  UbifsFileSystem volume;
  auto file_size = volume.size(filename);
  if (!file_size) return file_size.error();
  // Limits the size to that of the file: for a file of 0x300 bytes, both 0 and 0x1000 become
  // 0x300, while 0x100 stays.
  if (!size || size > *file_size) size = *file_size;
  // Comes after the size has been limited, so that a generous limit from the user isn't refused
  // for memory that the file wouldn't touch.
  if (!check_target(addr, size)) return -ENOSPC;
  auto done = volume.read(filename, bytes_at(reinterpret_cast<void *>(addr), size), 0);
  if (!done) return done.error();
  if (*done == *file_size) note_loaded_file(addr, *done);  // a smaller size may be just the user's limit
  // This is the number of bytes read, not the file's size, and is set for a partial load, too.
  env_set_hex("filesize", *done);
  printf("Done\n");
  return 0;
}

int do_ubifs_load(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (!ubifs_is_mounted()) {
    printf("UBIFS not mounted, use ubifs mount to mount volume first!\n");
    return CMD_RET_FAILURE;
  }
  // `size` stays 0, meaning the whole file, if the third argument is omitted. `addr` needs no
  // initial value: it is used only after parse_ulong has succeeded.
  ulong addr, size = 0;
  if (argc < 3 || !parse_ulong(argv[1], 16, &addr) || (argc > 3 && !parse_ulong(argv[3], 16, &size)))
    return CMD_RET_USAGE;
  if (!ubifs_load(argv[2], addr, size)) return CMD_RET_SUCCESS;
  printf("** File not found %s **\n", argv[2]);
  return CMD_RET_FAILURE;
}

}  // namespace

// Has to run before ubifsls and ubifsload, which otherwise refuse to work.
COMMAND(ubifsmount) = {.name = "ubifsmount",
                       .maxargs = 2,
                       .cmd_rep = cmd_never_repeatable,
                       .cmd = do_ubifs_mount,
                       .usage = "mount UBIFS volume",
                       .help =
                           "<volume-name>\n"
                           "    - mount 'volume-name' volume"};

// Takes no name, because it applies to the volume that is currently mounted.
COMMAND(ubifsumount) = {.name = "ubifsumount",
                        .maxargs = 1,
                        .cmd_rep = cmd_never_repeatable,
                        .cmd = do_ubifs_umount,
                        .usage = "unmount UBIFS volume",
                        .help = "    - unmount current volume"};

COMMAND(ubifsls) = {.name = "ubifsls",
                    .maxargs = 2,
                    .cmd_rep = cmd_never_repeatable,
                    .cmd = do_ubifs_ls,
                    .usage = "list files in a directory",
                    .help =
                        "[directory]\n"
                        "    - list files in a 'directory' (default '/')"};

// The address comes before the file name and no position can be given: ubifs_load reads from
// offset 0.
COMMAND(ubifsload) = {.name = "ubifsload",
                      .maxargs = 4,
                      .cmd_rep = cmd_never_repeatable,
                      .cmd = do_ubifs_load,
                      .usage = "load file from an UBIFS filesystem",
                      .help =
                          "<addr> <filename> [bytes]\n"
                          "    - load file 'filename' to address 'addr'"};

}  // namespace tarn
