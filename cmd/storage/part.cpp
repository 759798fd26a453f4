// "part": shows a disk's partitions, or stores their properties in variables.
#include "drivers/block/partitions/part.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/text/text_output.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

using Arguments = std::span<char *const>;

// Prints the text, or stores it in `variable` if that isn't null.
int deliver(const char *text, const char *variable) {
  if (variable) return env_set(variable, text) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
  printf("%s\n", text);
  return CMD_RET_SUCCESS;
}

// Returns null if there is no such device. Prints no message then, because scripts use this as a test.
blk_desc *find_device(char *const argv[]) {
  blk_desc *desc;
  return blk_get_device_by_str(argv[1], argv[2], &desc) < 0 ? nullptr : desc;
}

template <auto Text>
int do_part_identifier(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc > 4) return CMD_RET_USAGE;
  blk_desc *desc;
  disk_partition info;
  if (blk_get_device_part_str(argv[1], argv[2], &desc, &info, 0) < 0) return CMD_RET_FAILURE;
  return deliver(info.*Text, argc > 3 ? argv[3] : nullptr);
}

int list_into_variable(blk_desc *desc, bool only_bootable, const char *variable) {
  char numbers[MAX_SEARCH_PARTITIONS * 3];
  TextOutput text{numbers, sizeof numbers};
  int error = for_each_partition(desc, [&](int part, const disk_partition &info) {
    if (only_bootable && !info.bootable) return true;
    if (text.length()) text.put(' ');
    text.put_hex(part, part < 0x10 ? 1 : 2);
    return true;
  });
  text.terminate();
  return env_set(variable, numbers) || error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_part_list(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  Arguments rest{argv + 3, size_t(argc - 3)};
  bool only_bootable = false;
  for (; !rest.empty() && rest[0][0] == '-'; rest = rest.subspan(1)) {
    if (strcmp(rest[0], "-bootable")) {
      printf("Unknown option %s\n", rest[0]);
      return CMD_RET_USAGE;
    }
    only_bootable = true;
  }
  if (argc > 3 && rest.size() != 1) return CMD_RET_USAGE;
  blk_desc *desc = find_device(argv);
  if (!desc) return CMD_RET_FAILURE;
  if (!rest.empty()) return list_into_variable(desc, only_bootable, rest[0]);
  part_print(desc);
  return CMD_RET_SUCCESS;
}

enum class Property { kStart, kSize, kNumber };

template <Property What>
int do_part_property(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 4 || argc > 5) return CMD_RET_USAGE;
  blk_desc *desc = find_device(argv);
  if (!desc) return CMD_RET_FAILURE;

  disk_partition info;
  ulong number;
  int part;
  bool found;
  if (parse_ulong(argv[3], 0, &number)) {
    part = int(std::min<ulong>(number, INT_MAX));
    found = !part_get_info(desc, part, &info);
  } else {
    part = part_get_info_by_name(desc, argv[3], &info);
    found = part >= 0;
  }
  if (!found) return CMD_RET_FAILURE;

  char text[24];
  if constexpr (What == Property::kNumber) snprintf(text, sizeof text, "0x%x", part);
  else snprintf(text, sizeof text, "%llx", What == Property::kStart ? info.start : info.size);
  return deliver(text, argc > 4 ? argv[4] : nullptr);
}

int do_part_set(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  blk_desc *desc;
  int found = blk_get_device_by_str(argv[1], argv[2], &desc);
  // All other errors have been reported already.
  if (found == -ENODEV) printf("** Bad device specification %s %s **\n", argv[1], argv[2]);
  if (found < 0) return CMD_RET_FAILURE;
  blk_forget(desc);
  desc->part_type = part_get_type_by_name(argv[3]);
  if (desc->part_type == PART_TYPE_UNKNOWN) {
    printf("Unknown partition type '%s'\n", argv[3]);
    return CMD_RET_FAILURE;
  }
  part_print(desc);
  return CMD_RET_SUCCESS;
}

int do_part_types(const cmd_tbl *, int, int, char *const[]) {
  printf("Supported partition tables");
  char separator = ':';
  for (const part_driver &driver : part_driver_entries()) {
    printf("%c %s", separator, driver.name);
    separator = ',';
  }
  puts(separator == ':' ? ": <none>\n" : "\n");
  return CMD_RET_SUCCESS;
}

constexpr struct {
  std::string_view name;
  int (*run)(const cmd_tbl *, int, int, char *const[]);
} kSubcommands[] = {
    {"uuid", do_part_identifier<&disk_partition::uuid>},
    {"list", do_part_list},
    {"start", do_part_property<Property::kStart>},
    {"size", do_part_property<Property::kSize>},
    {"number", do_part_property<Property::kNumber>},
    {"type", do_part_identifier<&disk_partition::type_guid>},
    {"set", do_part_set},
    {"types", do_part_types},
};

int do_part(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  for (const auto &[name, run] : kSubcommands)
    if (name == argv[1]) return run(cmdtp, flag, argc - 1, argv + 1);
  return CMD_RET_USAGE;
}

}  // namespace

COMMAND(part) = {
    .name = "part",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_part,
    .usage = "disk partition related commands",
    .help =
        "uuid <interface> <dev>:<part> [varname]\n"
        "    - print partition UUID, or set environment variable\n"
        "part list <interface> <dev>\n"
        "    - print a device's partition table\n"
        "part list <interface> <dev> [flags] <varname>\n"
        "    - set environment variable to the list of partitions\n"
        "      flags can be -bootable (list only bootable partitions)\n"
        "part start <interface> <dev> <part> [varname]\n"
        "    - print the start of the partition (in blocks), or set environment variable\n"
        "      part can be either partition number or partition name\n"
        "part size <interface> <dev> <part> [varname]\n"
        "    - print the size of the partition (in blocks), or set environment variable\n"
        "      part can be either partition number or partition name\n"
        "part number <interface> <dev> <part> [varname]\n"
        "    - print the partition number of a partition name, or set environment variable\n"
        "      part must be specified as partition name\n"
        "part type <interface> <dev>:<part> [varname]\n"
        "    - print partition type, or set environment variable\n"
        "part set <interface> <dev> <type>\n"
        "    - set partition type for a device\n"
        "part types\n"
        "    - list supported partition table types",
};

}  // namespace tarn
