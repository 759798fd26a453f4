// The file commands for any file system. Those for a particular one use the same functions.
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "cmd/memory_operand.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "fs/fs_types.h"
#include "fs_commands.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Loads, saves, lists and measures files, creates links and names file system types. do_load,
// do_save, do_ls and do_size take the accepted type as a parameter, so that the general commands
// here and those for one file system can share them. A handler that needs a volume opens it from
// the interface in argv[1] and the device in argv[2], and keeps it only for the one command.
// Results for later commands go into the environment: do_load sets "fileaddr" and "filesize",
// do_size only "filesize".
int result(int error) { return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS; }

// Prints the amount and, if the clock has advanced, the rate. A transfer of less than 1 ms gets no
// rate, because the division would be by zero.
void print_transfer(u64 bytes, const char *done, ulong milliseconds) {
  printf("%llu bytes %s in %lu ms", bytes, done, milliseconds);
  if (milliseconds) {
    printf(" (");
    // Dividing before multiplying keeps the product from overflowing, at the cost of rounding
    // down: 1000000 bytes in 300 ms give 3333 * 1000 = 3333000 bytes per second.
    print_size(bytes / milliseconds * 1000, "/s");
    printf(")");
  }
  printf("\n");
}

// What to load and where to. A value-initialized object asks for the whole file: `bytes` and
// `position` are both 0.
struct Load {
  const char *filename;
  ulong address, bytes, position;  // 0 bytes: up to the end
};

// A file may be loaded into a range that the device tree reserves, but only if it fits in completely.
std::expected<size_t, int> load_file(fs::Volume &volume, const Load &load) {
  // Both values come from the user as unsigned numbers; those that don't fit into a signed 64-bit
  // offset are refused before any file access.
  if (load.bytes > INT64_MAX || load.position > INT64_MAX) return std::unexpected{-EINVAL};
  auto size = volume.size(load.filename);
  if (!size) return size;
  // Number of bytes that will really be read. For a file of 0x1000 bytes and position 0x400, 0xC00
  // are left; a limit of 0x200 reduces this to 0x200, while a limit of 0 or 0x2000 leaves it at
  // 0xC00. A position at or after the end gives 0 instead of wrapping around.
  u64 amount = *size > load.position ? *size - load.position : 0;
  if (load.bytes && load.bytes < amount) amount = load.bytes;
  lmb map;
  // The map is built anew for each load, so the range claimed below is forgotten when the function
  // returns.
  lmb_init_and_reserve(&map, gd->bd, gd->fdt_blob);
  lmb_property with_file[std::size(map.reserved_regions) + 1];  // one more entry for the file: the list may be full
  lmb_enlarge(&map, with_file);
  // Two checks: the memory must be writable for the whole amount, and the range must be obtainable
  // from the map. With an amount of 0 nothing is written, so any address is accepted.
  if (amount && (amount > writable_memory_at(load.address) || !lmb_alloc_addr(&map, load.address, amount))) {
    log_err(LOGC_CORE, "** Reading file would overwrite reserved memory **\n");
    return std::unexpected{-ENOSPC};
  }
  // The buffer has exactly the length that was checked above, so the read must not be given a
  // larger one.
  return volume.read(load.filename, bytes_at(reinterpret_cast<void *>(load.address), amount), load.position);
}

}  // namespace

// Needs argc >= 2, because argv[1] is used unconditionally. Only -ENODATA and -EIO produce a
// message here; any other error is just returned, and callers turn it into a failure.
std::expected<fs::Volume, int> open_volume(int argc, char *const argv[], int fstype) {
  auto volume = fs::open(argv[1], argc > 2 ? argv[2] : nullptr, fstype);
  if (!volume && volume.error() == -ENODATA)
    printf("** No file system supported by this command on %s %s **\n", argv[1], argc > 2 ? argv[2] : "");
  if (!volume && volume.error() == -EIO) printf("** Can't read %s %s **\n", argv[1], argc > 2 ? argv[2] : "");
  return volume;
}

// Takes missing arguments from the environment, loads the file and records where it is. The timer
// runs only around load_file, so that opening the volume and announcing the file don't distort the
// rate.
int do_load(int argc, char *const argv[], int fstype) {
  if (argc < 2 || argc > 7) return CMD_RET_USAGE;
  // Calls fs::open directly instead of open_volume, because one message of its own covers every
  // error.
  auto volume = fs::open(argv[1], argc > 2 ? argv[2] : nullptr, fstype);
  if (!volume) {
    log_err(LOGC_CORE, "Can't set block device\n");
    return CMD_RET_FAILURE;
  }

  // The zeros remain for arguments that are omitted: read up to the end, from the start.
  Load load{};
  if (argc > 3) {
    // An address that can't be parsed is refused instead of being replaced by the default, which
    // would put the file in an unexpected place.
    if (!parse_ulong(argv[3], 16, &load.address)) return CMD_RET_USAGE;
  } else {
    load.address = env_get_hex("loadaddr", kTextBase);
  }
  // Null if neither the command nor "bootfile" gives a name, hence the check below.
  load.filename = argc > 4 ? argv[4] : env_get("bootfile");
  if (!load.filename) {
    printf("** No boot file defined **\n");
    return CMD_RET_FAILURE;
  }
  if (argc > 5) load.bytes = leading_hex(argv[5]);
  if (argc > 6) load.position = leading_hex(argv[6]);

  ulong start = get_timer(0);
  auto done = load_file(*volume, load);
  if (!done) {
    log_err(LOGC_CORE, "Failed to load '%s'\n", load.filename);
    return CMD_RET_FAILURE;
  }
  ulong time = get_timer(start);
  announce_file_loaded(
      {argv[1], argc > 2 ? argv[2] : "", load.filename, reinterpret_cast<void *>(load.address), *done});
  print_transfer(*done, "read", time);
  // Set only after a successful load, so after a failure both variables still describe an earlier
  // file. "filesize" is the number of bytes read, which is less than the file's size if a limit or
  // position was given.
  env_set_hex("fileaddr", load.address);
  env_set_hex("filesize", *done);
  return CMD_RET_SUCCESS;
}

// Writes memory to a file. All numbers and the memory range are checked before the volume is
// opened, so bad input can't alter the file.
int do_save(int argc, char *const argv[], int fstype) {
  if (argc < 6 || argc > 7) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  const ulong address = numbers.hex(3), bytes = numbers.hex(5), position = numbers.hex(6);
  if (numbers.refused()) return CMD_RET_FAILURE;  // a mistyped length could destroy the old file
  // With 0 bytes no memory is read, so the address doesn't matter; the write still takes place,
  // with an empty buffer.
  if (bytes && !check_memory(address, bytes)) return CMD_RET_FAILURE;
  auto volume = open_volume(argc, argv, fstype);
  if (!volume) return CMD_RET_FAILURE;
  ulong start = get_timer(0);
  if (volume->write(argv[4], bytes_at(reinterpret_cast<void *>(address), bytes), position)) return CMD_RET_FAILURE;
  print_transfer(bytes, "written", get_timer(start));
  return CMD_RET_SUCCESS;
}

// Opening and listing share one result: `||` skips list() if there is no volume, and a nonzero
// value from list() means failure.
int do_ls(int argc, char *const argv[], int fstype) {
  if (argc < 2 || argc > 4) return CMD_RET_USAGE;
  auto volume = open_volume(argc, argv, fstype);
  return result(!volume || volume->list(argc > 3 ? argv[3] : "/"));
}

// Nothing is printed on success. On failure "filesize" keeps its old value, so scripts must test
// the result of the command.
int do_size(int argc, char *const argv[], int fstype) {
  if (argc != 4) return CMD_RET_USAGE;
  auto volume = open_volume(argc, argv, fstype);
  if (!volume) return CMD_RET_FAILURE;
  auto size = volume->size(argv[3]);
  if (!size) return CMD_RET_FAILURE;
  env_set_hex("filesize", *size);
  return CMD_RET_SUCCESS;
}

namespace {

// The two names change places: "ln mmc 0:1 /a /b" has the target /a in argv[3] and the new link /b
// in argv[4], while make_link takes the link first.
int do_ln(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 5) return CMD_RET_USAGE;
  auto volume = open_volume(argc, argv, FS_TYPE_ANY);
  return result(!volume || volume->make_link(argv[4], argv[3]));
}

// With a fourth word the type goes into that environment variable and nothing is printed;
// otherwise it is printed.
int do_fstype(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc > 4) return CMD_RET_USAGE;
  auto volume = fs::open(argv[1], argv[2]);  // no message if there is no file system: scripts test for one
  if (!volume) return CMD_RET_FAILURE;
  const char *name = volume->type_name();
  if (argc == 4) return result(env_set(argv[3], name));
  printf("%s\n", name);
  return CMD_RET_SUCCESS;
}

// The separator starts as a colon and becomes a comma after the first name, which gives a line
// such as "Supported filesystems: a, b".
int do_fstypes(const cmd_tbl *, int, int, char *const[]) {
  printf("Supported filesystems");
  char separator = ':';
  for (const fstype_info &row : fs_types()) {
    printf("%c %s", separator, row.name);
    separator = ',';
  }
  printf("\n");
  return CMD_RET_SUCCESS;
}

}  // namespace

// The numbers are hexadecimal: "load mmc 0:1 1000 a.bin 200 400" has 7 words, the most allowed,
// and stores up to 512 bytes from file position 1024 at address 0x1000.
COMMAND(load) = {.name = "load",
                 .maxargs = 7,
                 .cmd_rep = cmd_never_repeatable,
                 .cmd = fs_command<do_load, FS_TYPE_ANY>,
                 .usage = "load binary file from a filesystem",
                 .help =
                     "<interface> [<dev[:part]> [<addr> [<filename> [bytes [pos]]]]]\n"
                     "    - Load binary file 'filename' from partition 'part' on device\n"
                     "      type 'interface' instance 'dev' to address 'addr' in memory.\n"
                     "      'bytes' gives the size to load in bytes.\n"
                     "      If 'bytes' is 0 or omitted, the file is read until the end.\n"
                     "      'pos' gives the file byte position to start reading from.\n"
                     "      If 'pos' is 0 or omitted, the file is read from the start."};

COMMAND(ls) = {.name = "ls",
               .maxargs = 4,
               .cmd_rep = cmd_always_repeatable,
               .cmd = fs_command<do_ls, FS_TYPE_ANY>,
               .usage = "list files in a directory (default /)",
               .help =
                   "<interface> [<dev[:part]> [directory]]\n"
                   "    - List files in directory 'directory' of partition 'part' on\n"
                   "      device type 'interface' instance 'dev'."};

COMMAND(size) = {.name = "size",
                 .maxargs = 4,
                 .cmd_rep = cmd_never_repeatable,
                 .cmd = fs_command<do_size, FS_TYPE_ANY>,
                 .usage = "determine a file's size",
                 .help =
                     "<interface> <dev[:part]> <filename>\n"
                     "    - Find file 'filename' from 'dev' on 'interface'\n"
                     "      and determine its size."};

// The words are in the same order as for "load", but the length can't be omitted: memory has no
// end that could serve as a default.
COMMAND(save) = {.name = "save",
                 .maxargs = 7,
                 .cmd_rep = cmd_never_repeatable,
                 .cmd = fs_command<do_save, FS_TYPE_ANY>,
                 .usage = "save file to a filesystem",
                 .help =
                     "<interface> <dev[:part]> <addr> <filename> bytes [pos]\n"
                     "    - Save binary file 'filename' to partition 'part' on device\n"
                     "      type 'interface' instance 'dev' from addr 'addr' in memory.\n"
                     "      'bytes' gives the size to save in bytes and is mandatory.\n"
                     "      'pos' gives the file byte position to start writing to.\n"
                     "      If 'pos' is 0 or omitted, the file is written from the start."};

// Has no type argument to bind, since do_ln itself opens the volume with FS_TYPE_ANY.
COMMAND(ln) = {.name = "ln",
               .maxargs = 5,
               .cmd_rep = cmd_always_repeatable,
               .cmd = do_ln,
               .usage = "Create a symbolic link",
               .help =
                   "<interface> <dev[:part]> target linkname\n"
                   "    - Create a symbolic link to 'target' with the name 'linkname' on\n"
                   "      device type 'interface' instance 'dev'."};

COMMAND(fstype) = {.name = "fstype",
                   .maxargs = 4,
                   .cmd_rep = cmd_always_repeatable,
                   .cmd = do_fstype,
                   .usage = "Look up a filesystem type",
                   .help =
                       "<interface> <dev>:<part>\n"
                       "- print filesystem type\n"
                       "fstype <interface> <dev>:<part> <varname>\n"
                       "- set environment variable to filesystem type"};

COMMAND(fstypes) = {.name = "fstypes",
                    .maxargs = 1,
                    .cmd_rep = cmd_always_repeatable,
                    .cmd = do_fstypes,
                    .usage = "List supported filesystem types"};

}  // namespace tarn
