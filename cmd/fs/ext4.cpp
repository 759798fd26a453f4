// The file commands for ext2, ext3 and ext4 volumes.
#include "fs_commands.h"

namespace tarn {

// Binds the shared file functions to the ext family of file systems. Each entry passes FS_TYPE_EXT
// as a template argument to fs_command, which turns a function such as do_load into a handler with
// the signature that the command table needs. The entries hold no code or state of their own, so a
// change to do_load, do_ls, do_size or do_save also changes the FAT and general commands.
COMMAND(ext4load) = {.name = "ext4load",
                     .maxargs = 7,
                     .cmd_rep = cmd_never_repeatable,
                     .cmd = fs_command<do_load, FS_TYPE_EXT>,
                     .usage = "load binary file from a Ext4 filesystem",
                     .help =
                         "<interface> [<dev[:part]> [addr [filename [bytes [pos]]]]]\n"
                         "    - load binary file 'filename' from 'dev' on 'interface'\n"
                         "      to address 'addr' from the filesystem"};

// The directory is the fourth word, so it can only be given together with a device; do_ls lists
// "/" if it is omitted.
COMMAND(ext4ls) = {.name = "ext4ls",
                   .maxargs = 4,
                   .cmd_rep = cmd_always_repeatable,
                   .cmd = fs_command<do_ls, FS_TYPE_EXT>,
                   .usage = "list files in a directory (default /)",
                   .help =
                       "<interface> <dev[:part]> [directory]\n"
                       "    - list files from 'dev' on 'interface' in a 'directory'"};

// do_size prints no size: on success it leaves the number in the environment variable "filesize",
// in hexadecimal.
COMMAND(ext4size) = {.name = "ext4size",
                     .maxargs = 4,
                     .cmd_rep = cmd_never_repeatable,
                     .cmd = fs_command<do_size, FS_TYPE_EXT>,
                     .usage = "determine a file's size",
                     .help =
                         "<interface> <dev[:part]> <filename>\n"
                         "    - Find file 'filename' from 'dev' on 'interface'\n"
                         "      and determine its size."};

// do_save reads the address, size and offset as hexadecimal, so a size of 100 writes 256 bytes.
COMMAND(ext4write) = {.name = "ext4write",
                      .maxargs = 7,
                      .cmd_rep = cmd_always_repeatable,
                      .cmd = fs_command<do_save, FS_TYPE_EXT>,
                      .usage = "create a file in the root directory",
                      .help =
                          "<interface> <dev[:part]> <addr> <absolute filename path>\n"
                          "[sizebytes] [file offset]\n"
                          "    - create a file in / directory"};

// Uses the same function and type as ext4load, so the type check doesn't tell ext2 from ext4.
COMMAND(ext2load) = {.name = "ext2load",
                     .maxargs = 6,
                     .cmd_rep = cmd_never_repeatable,
                     .cmd = fs_command<do_load, FS_TYPE_EXT>,
                     .usage = "load binary file from a Ext2 filesystem",
                     .help =
                         "<interface> [<dev[:part]> [addr [filename [bytes [pos]]]]]\n"
                         "    - load binary file 'filename' from 'dev' on 'interface'\n"
                         "      to address 'addr' from the filesystem"};

// Differs from ext4ls only in its name.
COMMAND(ext2ls) = {.name = "ext2ls",
                   .maxargs = 4,
                   .cmd_rep = cmd_always_repeatable,
                   .cmd = fs_command<do_ls, FS_TYPE_EXT>,
                   .usage = "list files in a directory (default /)",
                   .help =
                       "<interface> <dev[:part]> [directory]\n"
                       "    - list files from 'dev' on 'interface' in a 'directory'"};

}  // namespace tarn
