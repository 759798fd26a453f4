// The file commands for FAT volumes.
#include "fs/fat/fat.h"

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "fs_commands.h"

namespace tarn {
namespace {

// Gives FAT volumes the shared load, list, size and write commands, and adds removal, directory
// creation and volume information, which have handlers here. The shared ones get FS_TYPE_FAT
// through fs_command; do_rm and do_mkdir pass it to open_volume themselves. do_fatinfo goes below
// that layer: it looks up the block device and partition, probes for FAT and builds a
// FatFileSystem directly. The volume calls return 0 for success, which the handlers translate to
// the CMD_RET codes.
int do_rm(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  auto volume = open_volume(argc, argv, FS_TYPE_FAT);
  // The order matters: remove() may only be called if there is a volume, and || stops before it if
  // opening failed.
  return !volume || volume->remove(argv[3]) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_mkdir(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  auto volume = open_volume(argc, argv, FS_TYPE_FAT);
  // No message is needed here, because open_volume prints its own for an unreadable device or a
  // missing FAT file system.
  if (!volume) return CMD_RET_FAILURE;
  // A result of 0 means that the directory was created; any other value leads to the message
  // below.
  if (!volume->make_directory(argv[3])) return CMD_RET_SUCCESS;
  log_err(LOGC_CORE, "** Unable to create a directory \"%s\" **\n", argv[3]);
  return CMD_RET_FAILURE;
}

int do_fatinfo(const cmd_tbl *, int, int argc, char *const argv[]) {
  // argv[1] is read below without another check, so a call without an interface has to end here.
  if (argc < 2) {
    printf("usage: fatinfo <interface> [<dev[:part]>]\n");
    return CMD_RET_SUCCESS;
  }
  blk_desc *desc;
  disk_partition partition;
  // Fills in `desc` and `partition` and returns the partition number; a negative number means
  // failure. The device string is optional and is passed as null if it is missing.
  int part = blk_get_device_part_str(argv[1], argc > 2 ? argv[2] : nullptr, &desc, &partition, 1);
  if (part < 0) return CMD_RET_FAILURE;
  // fat_probe returns 0 if it finds FAT. `desc` is tested first because a lookup can succeed
  // without giving a block device, and the message below allows for that as well by printing
  // device number 0.
  if (desc && !fat_probe(desc, partition))
    return FatFileSystem{desc, partition}.print_info() ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
  printf("\n** Unable to use %s %d:%d for fatinfo **\n", argv[1], desc ? desc->devnum : 0, part);
  return CMD_RET_FAILURE;
}

}  // namespace

// The arguments are told apart by position alone. To read from offset 0x400 to the end, 'bytes'
// must therefore be given as 0: "fatload mmc 0:1 1000 a.bin 0 400".
COMMAND(fatload) = {.name = "fatload",
                    .maxargs = 7,
                    .cmd_rep = cmd_never_repeatable,
                    .cmd = fs_command<do_load, FS_TYPE_FAT>,
                    .usage = "load binary file from a dos filesystem",
                    .help =
                        "<interface> [<dev[:part]> [<addr> [<filename> [bytes [pos]]]]]\n"
                        "    - Load binary file 'filename' from partition 'part' on device\n"
                        "      type 'interface' instance 'dev' to address 'addr' in memory.\n"
                        "      'bytes' gives the size to load in bytes.\n"
                        "      If 'bytes' is 0 or omitted, the file is read until the end.\n"
                        "      'pos' gives the file byte position to start reading from.\n"
                        "      If 'pos' is 0 or omitted, the file is read from the start.\n"
                        "      'pos' requires 'bytes'."};

// A directory needs the device before it: in "fatls mmc /boot", the word "/boot" is argv[2] and is
// taken as the device.
COMMAND(fatls) = {.name = "fatls",
                  .maxargs = 4,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = fs_command<do_ls, FS_TYPE_FAT>,
                  .usage = "list files in a directory (default /)",
                  .help =
                      "<interface> [<dev[:part]>] [directory]\n"
                      "    - List files in directory 'directory' of partition 'part' on\n"
                      "      device type 'interface' instance 'dev'."};

// The size goes to the environment variable "filesize" for scripts to use and is not printed.
COMMAND(fatsize) = {.name = "fatsize",
                    .maxargs = 4,
                    .cmd_rep = cmd_never_repeatable,
                    .cmd = fs_command<do_size, FS_TYPE_FAT>,
                    .usage = "determine a file's size",
                    .help =
                        "<interface> <dev[:part]> <filename>\n"
                        "    - Find file 'filename' from 'dev' on 'interface'\n"
                        "      and determine its size."};

// The numbers are hexadecimal. do_save checks them and the memory range before it opens the
// volume, so a refused call leaves the volume untouched.
COMMAND(fatwrite) = {.name = "fatwrite",
                     .maxargs = 7,
                     .cmd_rep = cmd_never_repeatable,
                     .cmd = fs_command<do_save, FS_TYPE_FAT>,
                     .usage = "write file into a dos filesystem",
                     .help =
                         "<interface> <dev[:part]> <addr> <filename> [<bytes> [<offset>]]\n"
                         "    - write file 'filename' from the address 'addr' in RAM\n"
                         "      to 'dev' on 'interface'"};

// The limit of 4 counts the command's name, and do_rm accepts exactly this number of words.
COMMAND(fatrm) = {.name = "fatrm",
                  .maxargs = 4,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_rm,
                  .usage = "delete a file",
                  .help =
                      "<interface> [<dev[:part]>] <filename>\n"
                      "    - delete a file from 'dev' on 'interface'"};

// Like fatrm, this needs all 4 words, so that the path is in argv[3].
COMMAND(fatmkdir) = {.name = "fatmkdir",
                     .maxargs = 4,
                     .cmd_rep = cmd_always_repeatable,
                     .cmd = do_mkdir,
                     .usage = "create a directory",
                     .help =
                         "<interface> [<dev[:part]>] <directory>\n"
                         "    - create a directory in 'dev' on 'interface'"};

// Without a device, do_fatinfo passes null to the lookup and leaves the choice to it.
COMMAND(fatinfo) = {.name = "fatinfo",
                    .maxargs = 3,
                    .cmd_rep = cmd_always_repeatable,
                    .cmd = do_fatinfo,
                    .usage = "print information about filesystem",
                    .help =
                        "<interface> [<dev[:part]>]\n"
                        "    - print information about filesystem from 'dev' on 'interface'"};

}  // namespace tarn
