// The commands "mtdparts" and "chpart", and the table's way to keep up with the environment.
#include "cmd/flash/mtdparts/mtdparts.h"

#include <cstring>

#include "arch/global_data.h"
#include "cmd/flash/mtdparts/table.h"
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "shell/command.h"

namespace tarn {
namespace {

using namespace mtdparts;

constexpr int kIdsRoom = 128, kPartsRoom = 512, kDescriptionRoom = 64;

// What the table was last made from, and what it is made from when the environment says nothing.
constinit struct {
  bool initialised, use_defaults;
  bool parsed_ids, parsed_parts;
  char last_ids[kIdsRoom], last_parts[kPartsRoom];
  char default_ids[kIdsRoom], default_parts[kPartsRoom];
} texts{};

void prepare() {
  if (texts.initialised) return;
  texts.initialised = texts.use_defaults = true;
  INIT_LIST_HEAD(&table.ids);
  INIT_LIST_HEAD(&table.devices);
  describe_flash(texts.default_ids, kIdsRoom, texts.default_parts, kPartsRoom);
}

const char *read_mtdparts() {
  static char early_text[kPartsRoom];
  if (gd->flags & GD_FLG_ENV_READY) return env_get("mtdparts");
  return env_get_f("mtdparts", early_text, sizeof early_text) >= 0 ? early_text : nullptr;
}

void forget() {
  mtd_devices_init();
  clear_ids();
  texts.parsed_ids = false;
}

bool parse_all_devices(const char *text) {
  if (!strncmp(text, "mtdparts=", 9)) text += 9;
  if (!*text) return false;
  while (*text) {
    mtd_device *dev = parse_device(&text);
    if (!dev) return false;
    if (find_device(dev->id->type, dev->id->num)) {
      printf("device %s%d redefined, please correct mtdparts variable\n", mtd_type_name(dev->id->type), dev->id->num);
      free_device(dev);
      return false;
    }
    list_add_tail(&dev->link, &table.devices);
  }
  return true;
}

int parse_mtdparts(const char *text) {
  mtd_devices_init();
  if (!parse_all_devices(text)) {
    mtd_devices_init();
    return 1;
  }
  if (list_empty(&table.devices)) {
    printf("mtdparts_init: no valid partitions\n");
    return 1;
  }
  strlcpy(texts.last_parts, text, kPartsRoom);
  texts.parsed_parts = true;
  select(&*DeviceRange(&table.devices).begin(), 0);
  return 0;
}

// Follows a change of "partition" by the user.
void follow_partition(const char *wanted) {
  if (!*wanted) {
    save_current();
    return;
  }
  if (!strcmp(wanted, table.last_partition)) return;
  mtd_device *dev;
  part_info *part;
  u8 number;
  if (!find_dev_and_part(wanted, &dev, &number, &part)) select(dev, number);
}

// Writes the edited table to "mtdparts".
int publish_table() {
  if (list_empty(&table.devices)) {
    env_set("mtdparts", nullptr);
    texts.parsed_parts = false;
    return 0;
  }
  char text[kPartsRoom];
  if (!write_table(text, sizeof text)) {
    printf("generated mtdparts too long, resetting to null\n");
    env_set("mtdparts", nullptr);
    return 1;
  }
  env_set("mtdparts", text);
  strlcpy(texts.last_parts, text, kPartsRoom);
  texts.parsed_parts = true;
  return 0;
}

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
  printf("mtdids  : %s%s\n", *texts.default_ids ? texts.default_ids : "none", *texts.default_ids ? origin : "");
  printf("mtdparts: %s%s\n", *texts.default_parts ? texts.default_parts : "none", *texts.default_parts ? origin : "");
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

// The device of the one partition that was parsed joins the table, or its partition the device that is there.
bool merge(mtd_device *added) {
  mtd_device *known = find_device(added->id->type, added->id->num);
  if (!known) {
    bool first = list_empty(&table.devices);
    list_add_tail(&added->link, &table.devices);
    if (first) select(added, 0);
    return true;
  }
  part_info *part = part_number(added, 0);
  list_del(&part->link);
  bool fits = add_sorted(known, part);
  if (!fits) tarn::free(part);
  free_device(added);
  return fits;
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
  char text[kDescriptionRoom];
  int length = snprintf(text, sizeof text, "%s:%s(%s)%s", id->mtd_id, argv[3], argv[4],
                        argc > 5 && !strcmp(argv[5], "ro") ? "ro" : "");
  if (length >= kDescriptionRoom) {
    printf("too long partition description\n");
    return 1;
  }
  const char *at = text;
  mtd_device *added = parse_device(&at);
  return added && merge(added) ? publish_table() : 1;
}

int do_mtdparts(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) {
    if (mtdparts_init()) return 1;
    list_table();
    return 0;
  }
  if (argc == 2 && !strcmp(argv[1], "default")) {
    for (const char *name : {"mtdids", "mtdparts", "partition"}) env_set(name, nullptr);
    // Without the variables, the partitions are those of the device tree again.
    prepare();
    describe_flash(texts.default_ids, kIdsRoom, texts.default_parts, kPartsRoom);
    texts.use_defaults = true;
    (void)mtdparts_init();  // without flash memory there are no partitions
    return 0;
  }
  if (argc == 2 && !strcmp(argv[1], "delall")) {
    // Whatever the variable holds now, it is to go.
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

int mtd_devices_init() {
  if (!list_empty(&table.devices)) {
    for (mtd_device &dev : DeviceRange(&table.devices)) {
      list_del(&dev.link);
      free_device(&dev);
    }
  }
  texts.parsed_parts = false;
  select(nullptr, 0);
  return 0;
}

int mtdparts_init() {
  prepare();
  mtd_probe_devices();
  const char *ids = env_get("mtdids"), *parts = read_mtdparts(), *partition = env_get("partition");
  char wanted[sizeof table.last_partition] = "";
  if (partition) strlcpy(wanted, partition, sizeof wanted);

  if (!ids) {
    ids = texts.default_ids;
    if (!*ids) {  // there is nothing to speak of
      forget();
      return 1;
    }
    env_set("mtdids", ids);
  }
  if (strlen(ids) >= kIdsRoom) {
    printf("mtdids too long (> %d)\n", kIdsRoom);
    return 1;
  }
  char current_ids[kIdsRoom], current_parts[kPartsRoom];
  strlcpy(current_ids, ids, sizeof current_ids);

  if (!parts && *texts.default_parts && texts.use_defaults) {
    if (!env_set("mtdparts", texts.default_parts)) texts.use_defaults = false;
    parts = texts.default_parts;
  } else if (!parts) {
    printf("mtdparts variable not set, see 'help mtdparts'\n");
  }
  if (parts && strlen(parts) >= kPartsRoom) {
    printf("mtdparts too long (> %d)\n", kPartsRoom);
    return 1;
  }
  if (parts) strlcpy(current_parts, parts, sizeof current_parts);

  bool ids_changed = !texts.parsed_ids || strcmp(current_ids, texts.last_ids);
  if (ids_changed) {
    mtd_devices_init();  // its devices point to the old ids
    if (!parse_ids(current_ids)) {
      forget();
      return 1;
    }
    strlcpy(texts.last_ids, current_ids, kIdsRoom);
    texts.parsed_ids = true;
  }
  if (parts && (ids_changed || !texts.parsed_parts || strcmp(current_parts, texts.last_parts))) {
    if (parse_mtdparts(current_parts)) return 1;
  } else if (!parts) {
    if (texts.parsed_parts) mtd_devices_init();
    return 0;
  }
  follow_partition(wanted);
  return 0;
}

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
