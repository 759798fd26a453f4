// The commands "mtdparts" and "chpart".
#include <cstring>

#include "common/text/format.h"
#include "drivers/mtd/mtdparts/table.h"
#include "env/env.h"
#include "shell/command.h"

namespace tarn {
namespace {

using namespace mtdparts;

void list_table() {
  if (list_empty(&table.devices)) printf("no partitions defined\n");
  for (const mtd_device &dev : DeviceRange(&table.devices)) {
    printf("\ndevice %s%d <%s>, # parts = %d\n", mtd_type_name(dev.id->type), dev.id->num, dev.id->mtd_id,
           dev.num_parts);
    printf(" #: name\t\tsize\t\toffset\t\tmask_flags\n");
    int number = 0;
    for (const part_info &part : PartRange(&dev.parts))
      printf("%2d: %-20s0x%08llx\t0x%08llx\t%d\n", number++, part.name, part.size, part.offset, part.mask_flags);
  }
  const mtd_device *dev = table.current_device;
  if (dev) {
    const part_info *part = part_number(const_cast<mtd_device *>(dev), table.current_part);
    if (part)
      printf("\nactive partition: %s%d,%d - (%s) 0x%08llx @ 0x%08llx\n", mtd_type_name(dev->id->type), dev->id->num,
             table.current_part, part->name, part->size, part->offset);
    else printf("could not get current partition info\n\n");
  }
  const char *origin = "(build from DT)";
  printf("\ndefaults:\n");
  auto [ids, parts] = defaults();
  printf("mtdids  : %s%s\n", *ids ? ids : "none", *ids ? origin : "");
  printf("mtdparts: %s%s\n", *parts ? parts : "none", *parts ? origin : "");
}

int delete_part(const char *id) {
  if (mtdparts_init()) return 1;
  mtd_device *dev;
  part_info *part;
  u8 number;
  if (find_dev_and_part(id, &dev, &number, &part)) {
    printf("partition %s not found\n", id);
    return 1;
  }
  remove_part(dev, part);
  return publish_table();
}

int add_part(int argc, char *const argv[]) {
  if (mtdparts_init()) return 1;
  u8 type, num;
  if (mtd_id_parse(argv[2], nullptr, &type, &num)) return 1;
  const mtdids *id = find_id(type, num);
  if (!id) {
    printf("no such device %s defined in mtdids variable\n", argv[2]);
    return 1;
  }
  constexpr int kDescriptionRoom = 64;
  char text[kDescriptionRoom];
  int length = snprintf(text, sizeof text, "%s:%s(%s)%s", id->mtd_id, argv[3], argv[4],
                        argc > 5 && !strcmp(argv[5], "ro") ? "ro" : "");
  if (length >= kDescriptionRoom) {
    printf("too long partition description\n");
    return 1;
  }
  return add_partition(text);
}

int do_mtdparts(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) {
    if (mtdparts_init()) return 1;
    list_table();
    return 0;
  }
  if (argc == 2 && !strcmp(argv[1], "default")) {
    return_to_defaults();
    return 0;
  }
  if (argc == 2 && !strcmp(argv[1], "delall")) {
    // Ignore errors in the variable's present value: it is deleted anyway.
    (void)mtdparts_init();
    env_set("mtdparts", nullptr);
    return mtd_devices_init();
  }
  if (argc == 3 && !strcmp(argv[1], "del")) return delete_part(argv[2]);
  if ((argc == 5 || argc == 6) && !strncmp(argv[1], "add", 3)) return add_part(argc, argv);
  return CMD_RET_USAGE;
}

int do_chpart(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (mtdparts_init()) return 1;
  if (argc < 2) {
    printf("no partition id specified\n");
    return 1;
  }
  mtd_device *dev;
  part_info *part;
  u8 number;
  if (find_dev_and_part(argv[1], &dev, &number, &part)) return 1;
  select(dev, number);
  printf("partition changed to %s%d,%d\n", mtd_type_name(dev->id->type), dev->id->num, number);
  return 0;
}

}  // namespace

COMMAND(mtdparts) = {
    .name = "mtdparts",
    .maxargs = 6,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_mtdparts,
    .usage = "define flash/nand partitions",
    .help =
        "\n"
        "    - list partition table\n"
        "mtdparts delall\n"
        "    - delete all partitions\n"
        "mtdparts del part-id\n"
        "    - delete partition (e.g. part-id = nand0,1)\n"
        "mtdparts add <mtd-dev> <size>[@<offset>] <name> [ro]\n"
        "    - add partition\n"
        "mtdparts default\n"
        "    - reset partition table to defaults\n\n"
        "-----\n\n"
        "this command uses three environment variables:\n\n"
        "'partition' - keeps current partition identifier\n\n"
        "partition  := <part-id>\n"
        "<part-id>  := <dev-id>,part_num\n\n"
        "'mtdids' - linux kernel mtd device id <-> device id mapping\n\n"
        "mtdids=<idmap>[,<idmap>,...]\n\n"
        "<idmap>    := <dev-id>=<mtd-id>\n"
        "<dev-id>   := 'nand'|'nor'|'onenand'|'spi-nand'<dev-num>\n"
        "<dev-num>  := mtd device number, 0...\n"
        "<mtd-id>   := unique device tag used by linux kernel to find mtd device (mtd->name)\n\n"
        "'mtdparts' - partition list\n\n"
        "mtdparts=mtdparts=<mtd-def>[;<mtd-def>...]\n\n"
        "<mtd-def>  := <mtd-id>:<part-def>[,<part-def>...]\n"
        "<mtd-id>   := unique device tag used by linux kernel to find mtd device (mtd->name)\n"
        "<part-def> := <size>[@<offset>][<name>][<ro-flag>]\n"
        "<size>     := standard linux memsize OR '-' to denote all remaining space\n"
        "<offset>   := partition start offset within the device\n"
        "<name>     := '(' NAME ')'\n"
        "<ro-flag>  := when set to 'ro' makes partition read-only (not used, passed to kernel)",
};

COMMAND(chpart) = {
    .name = "chpart",
    .maxargs = 2,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_chpart,
    .usage = "change active partition of a MTD device",
    .help = "part-id\n    - change active partition (e.g. part-id = nand0,1)",
};

}  // namespace tarn
