// "adtimg": shows tables of device trees and finds trees in them.
#include <cstring>

#include "boot/android/android_image.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Lets the user choose a table of device trees in memory and then print it or look up one tree by
// index. The "addr" subcommand stores the address in working_img, and "dump" and "get" work on
// that address, so "addr" has to come first. Both check the table's header anew on each call,
// through have_working_image(). The result of "get" goes to the console or into environment
// variables, depending on the number of arguments.
constexpr char kIndexOption[] = "--index";
// Kept from one command to the next. Zero means that no table was chosen, so a table at address 0
// can't be used.
ulong working_img;

int do_adtimg_addr(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  ulong address;
  // Parsed into a local variable, so a mistyped address leaves the earlier choice in force.
  if (!parse_ulong(argv[1], 16, &address)) {
    printf("Error: Wrong image address '%s'\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  working_img = address;
  return CMD_RET_SUCCESS;
}

bool have_working_image() {
  if (!working_img) {
    printf("Error: Please, call 'adtimg addr <addr>'. Aborting!\n");
    return false;
  }
  // Checked at each use and not in "addr", because the memory may be loaded or overwritten between
  // the commands.
  if (!android_dt_check_header(working_img)) {
    printf("Error: Invalid image header at 0x%lx\n", working_img);
    return false;
  }
  return true;
}

int do_adtimg_dump(const cmd_tbl *, int, int argc, char *const[]) {
  if (argc != 1) return CMD_RET_USAGE;
  if (!have_working_image()) return CMD_RET_FAILURE;
  android_dt_print_contents(working_img);
  return CMD_RET_SUCCESS;
}

// Reads "--index=<number>".
bool parse_index(const char *option, u32 *index) {
  const char *value = strchr(option, '=');
  if (!value) {
    printf("Error: Option '%s' not followed by '='\n", option);
    return false;
  }
  // Steps past the "=" first: "--index=3" leaves "3" to be parsed, and "--index=" leaves an empty
  // string, which is refused here.
  if (!*++value) {
    printf("Error: Option '%s=' not followed by value\n", kIndexOption);
    return false;
  }
  if (!parse_u32(value, 0, index)) {
    printf("Error: Wrong integer value '%s=%s'\n", kIndexOption, value);
    return false;
  }
  return true;
}

int do_adtimg_get(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (!have_working_image()) return CMD_RET_FAILURE;
  if (argc < 2) {
    printf("Error: No arguments passed to '%s'\n", argv[0]);
    return CMD_RET_FAILURE;
  }
  if (strcmp(argv[1], "dt")) {
    printf("Error: Wrong argument '%s'\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  if (argc < 3) {
    printf("Error: No options passed to '%s'\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  // Compares just the 7 characters of "--index"; the "=" and the number are left to parse_index(),
  // which has its own messages for them.
  if (strncmp(argv[2], kIndexOption, sizeof kIndexOption - 1)) {
    printf("Error: Option '%s' not supported\n", argv[2]);
    return CMD_RET_FAILURE;
  }
  // The fullest form, "get dt --index=3 avar svar", has 5 words, so argv[5] is the first one too
  // many.
  if (argc > 5) {
    printf("Error: Unexpected argument '%s'\n", argv[5]);
    return CMD_RET_FAILURE;
  }
  u32 index, size;
  ulong address;
  if (!parse_index(argv[2], &index) || !android_dt_get_fdt_by_index(working_img, index, &address, &size))
    return CMD_RET_FAILURE;

  if (argc == 3) {
    printf("0x%lx, 0x%x (%d)\n", address, size, size);
    return CMD_RET_SUCCESS;
  }
  // The address is stored before the size is dealt with, so if setting the second variable fails,
  // the first one already has its new value.
  if (env_set_hex(argv[3], address)) {
    printf("Error: Can't set '%s' to 0x%lx\n", argv[3], address);
    return CMD_RET_FAILURE;
  }
  // With one variable the size has no place to go and is printed; with two, nothing is printed on
  // success.
  if (argc == 4) {
    printf("0x%x (%d)\n", size, size);
  } else if (env_set_hex(argv[4], size)) {
    printf("Error: Can't set '%s' to 0x%x\n", argv[4], size);
    return CMD_RET_FAILURE;
  }
  return CMD_RET_SUCCESS;
}

constinit const cmd_tbl adtimg_subcommands[] = {
    {.name = "addr", .maxargs = 16, .cmd_rep = cmd_never_repeatable, .cmd = do_adtimg_addr},
    {.name = "dump", .maxargs = 16, .cmd_rep = cmd_never_repeatable, .cmd = do_adtimg_dump},
    {.name = "get", .maxargs = 16, .cmd_rep = cmd_never_repeatable, .cmd = do_adtimg_get},
};

// Passes repeatable on, so that the table entry of the subcommand decides about repetition, not
// "adtimg" itself.
int run_adtimg(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(adtimg_subcommands, flag, argc, argv, repeatable);
}

}  // namespace

COMMAND(adtimg) = {.name = "adtimg",
                   .maxargs = 16,
                   .cmd_rep = run_adtimg,
                   .cmd = cmd_discard_repeatable,
                   .usage = "manipulate dtb/dtbo Android image",
                   .help =
                       "addr <addr> - work on the table at this address\n"
                       "adtimg dump - show the table and its device trees\n"
                       "adtimg get dt --index=<index> [avar [svar]] - show a device tree's address and size,\n"
                       "\tor store them (hex) in these variables"};

}  // namespace tarn
