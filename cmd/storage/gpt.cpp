// "gpt": writes, checks and repairs GUID partition tables, and tells scripts what is in them.
#include "drivers/block/partitions/gpt.h"

#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/text/format.h"
#include "common/text/text_output.h"
#include "env/env.h"
#include "gpt_partition_list.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr size_t kLongestNameList = 2048;

int parse(blk_desc *desc, const char *text, PartitionList *list) {
  int err = parse_partition_list(desc, text, list);
  if (err == -EINVAL) printf("Partition list incomplete\n");
  return err;
}

int gpt_write(blk_desc *desc, const char *text) {
  PartitionList list;
  int err = parse(desc, text, &list);
  if (err == -ENODATA) printf("No partition list provided\n");
  return err ? err : gpt_restore(desc, list.disk_guid, list.partitions.get(), list.count);
}

int gpt_verify(blk_desc *desc, const char *text) {
  PartitionList list;
  GptTable table;
  int err = parse(desc, text, &list);
  if (err == -ENODATA) {
    printf("No partition list provided - only basic check\n");
    err = gpt_verify_headers(desc, &table);
  } else if (!err) {
    err = gpt_verify_partitions(desc, list.partitions.get(), list.count, &table);
  }
  printf("Verify GPT: ");
  return err;
}

int set_partition_variables(int part, const disk_partition &info) {
  for (auto [name, value] : {std::pair{"gpt_partition_addr", info.start}, std::pair{"gpt_partition_size", info.size},
                             std::pair{"gpt_partition_entry", lbaint_t(part)}})
    if (int err = env_set_hex(name, value)) return err;
  return env_set("gpt_partition_name", info.name);
}

// Tries all types of partition tables, not only the type that was detected on the disk.
int gpt_setenv(blk_desc *desc, const char *name) {
  disk_partition info;
  for (const part_driver &driver : part_driver_entries())
    for (int part = 1; part <= driver.max_entries; ++part) {
      int err = part_get_info_by_type(desc, part, driver.part_type, &info);
      if (err == -EIO) break;
      if (!err && !strcmp(name, info.name)) return set_partition_variables(part, info);
    }
  return -ENOENT;
}

int list_names(blk_desc *desc, const part_driver &driver) {
  auto names = HeapPtr<char>::zeroed(kLongestNameList + 1);
  if (!names) return -ENOMEM;
  TextOutput text{names.get(), kLongestNameList + 1};
  disk_partition info;
  for (int part = 1; part <= driver.max_entries; ++part) {
    int err = part_get_info_by_type(desc, part, driver.part_type, &info);
    if (err == -EIO) return err;
    if (err) continue;
    if (text.length()) text.put(' ');
    text.put(info.name, strlen(info.name));
  }
  text.terminate();
  if (text.length() > kLongestNameList) {
    printf("Error insufficient memory\n");
    return -ENOMEM;
  }
  return env_set("gpt_partition_list", names.get());
}

int gpt_enumerate(blk_desc *desc, const char *) {
  for (const part_driver &driver : part_driver_entries())
    if (!driver.test(desc)) return list_names(desc, driver);
  return -ENOENT;
}

int gpt_guid(blk_desc *desc, const char *variable) {
  char guid[UUID_STR_LEN + 1];
  if (int err = get_disk_guid(desc, guid)) return err;
  if (variable) return env_set(variable, guid);
  printf("%s\n", guid);
  return 0;
}

enum class Operand { kNone, kOptional, kRequired };

constexpr struct {
  std::string_view name;
  Operand operand;
  int (*run)(blk_desc *desc, const char *operand);
  const char *announcement;
} kSubcommands[] = {
    {"repair", Operand::kNone, [](blk_desc *desc, const char *) { return gpt_repair_headers(desc); },
     "Repairing GPT: "},
    {"write", Operand::kRequired, gpt_write, "Writing GPT: "},
    {"verify", Operand::kOptional, gpt_verify, ""},
    {"setenv", Operand::kRequired, gpt_setenv, ""},
    {"enumerate", Operand::kNone, gpt_enumerate, ""},
    {"guid", Operand::kOptional, gpt_guid, ""},
};

int do_gpt(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 4) return CMD_RET_USAGE;
  const auto *command = std::begin(kSubcommands);
  while (command->name != argv[1])
    if (++command == std::end(kSubcommands)) return CMD_RET_USAGE;
  if (argc < 5 && command->operand == Operand::kRequired) return CMD_RET_USAGE;

  Numbers numbers{argc, argv};
  int dev = numbers.decimal(3);
  if (numbers.refused()) return CMD_RET_USAGE;
  blk_desc *desc = blk_get_dev(argv[2], dev);
  if (!desc) {
    printf("%s: %s dev %d NOT available\n", "do_gpt", argv[2], dev);
    return CMD_RET_FAILURE;
  }
  printf("%s", command->announcement);
  int err = command->run(desc, argc > 4 ? argv[4] : nullptr);
  puts(err ? "error!\n" : "success!\n");
  return err ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(gpt) = {
    .name = "gpt",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_gpt,
    .usage = "GUID Partition Table",
    .help =
        "<command> <interface> <dev> <partitions_list>\n"
        " - GUID partition table restoration and validity check\n"
        " Restore or verify GPT information on a device connected\n"
        " to interface\n"
        " Example usage:\n"
        " gpt repair mmc 0\n"
        "    - repair the GPT on the device\n"
        " gpt write mmc 0 $partitions\n"
        "    - write the GPT to device\n"
        " gpt verify mmc 0 $partitions\n"
        "    - verify the GPT on device against $partitions\n"
        " gpt setenv mmc 0 $name\n"
        "    - setup environment variables for partition $name:\n"
        "      gpt_partition_addr, gpt_partition_size,\n"
        "      gpt_partition_name, gpt_partition_entry\n"
        " gpt enumerate mmc 0\n"
        "    - store list of partitions to gpt_partition_list environment variable\n"
        " gpt guid <interface> <dev>\n"
        "    - print disk GUID\n"
        " gpt guid <interface> <dev> <varname>\n"
        "    - set environment variable to disk GUID\n"
        " Example usage:\n"
        " gpt guid mmc 0\n"
        " gpt guid mmc 0 varname\n",
};

}  // namespace tarn
