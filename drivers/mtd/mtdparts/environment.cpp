// Keeps the table of partitions up to date with the environment.
#include <cstring>

#include "arch/global_data.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "drivers/mtd/mtdparts/table.h"
#include "env/env.h"
#include "lib/text/text.h"

namespace tarn {

using namespace mtdparts;

namespace {

// Brings the partition table in line with the variables "mtdids", "mtdparts" and "partition", and
// writes changes of the table back to them. mtdparts_init() compares the first two strings with
// the copies in `texts` and parses only what has changed, ids first because devices point to them.
// Replacing the table overwrites "partition", so its value is saved at the start and applied at
// the end. Edits go the other way: publish_table() writes the table as text and remembers that
// text, so the next mtdparts_init() has nothing to parse. prepare() has to run before the lists
// are used.
constexpr int kIdsRoom = 128, kPartsRoom = 512;

// The strings that the table was last made from, and the defaults for variables that aren't set.
constinit struct {
  // `use_defaults` stays true until the defaults have been stored in "mtdparts" once. If the user
  // deletes the variable after that, the table becomes empty, and the defaults don't come back by
  // themselves.
  bool initialised, use_defaults;
  bool parsed_ids, parsed_parts;
  char last_ids[kIdsRoom], last_parts[kPartsRoom];
  char default_ids[kIdsRoom], default_parts[kPartsRoom];
} texts{};

void prepare() {
  if (texts.initialised) return;
  texts.initialised = texts.use_defaults = true;
  // The table starts as zeros, but the head of an empty list has to point to itself.
  INIT_LIST_HEAD(&table.ids);
  INIT_LIST_HEAD(&table.devices);
  describe_flash(texts.default_ids, kIdsRoom, texts.default_parts, kPartsRoom);
}

const char *read_mtdparts() {
  // The caller gets a pointer to this buffer, so it has to outlive the call. The next early read
  // overwrites it.
  static char early_text[kPartsRoom];
  if (gd->flags & GD_FLG_ENV_READY) return env_get("mtdparts");
  return env_get_f("mtdparts", early_text, sizeof early_text) >= 0 ? early_text : nullptr;
}

void forget() {
  // Devices point to ids, so they have to go first.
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
    // `dev` isn't in the table yet, so a match is an earlier entry for the same device.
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
    // Drops the devices that were added before the faulty one.
    mtd_devices_init();
    return 1;
  }
  if (list_empty(&table.devices)) {
    printf("mtdparts_init: no valid partitions\n");
    return 1;
  }
  // Stored only after success, so a string that failed is parsed again, with its messages, at the
  // next mtdparts_init().
  strlcpy(texts.last_parts, text, kPartsRoom);
  texts.parsed_parts = true;
  select(&*DeviceRange(&table.devices).begin(), 0);
  return 0;
}

// If the user has changed "partition", selects that partition.
void follow_partition(const char *wanted) {
  if (!*wanted) {
    save_current();
    return;
  }
  if (!strcmp(wanted, table.last_partition)) return;
  mtd_device *dev;
  part_info *part;
  u8 number;
  // If nothing matches, the current partition stays selected.
  if (!find_dev_and_part(wanted, &dev, &number, &part)) select(dev, number);
}

// Takes over a parsed device with a single partition and adds it to the table. If the table already has this device,
// adds only the partition.
bool merge(mtd_device *added) {
  mtd_device *known = find_device(added->id->type, added->id->num);
  if (!known) {
    bool first = list_empty(&table.devices);
    list_add_tail(&added->link, &table.devices);
    if (first) select(added, 0);
    return true;
  }
  part_info *part = part_number(added, 0);
  // Unlinked first, since free_device() frees every partition that is still in the list.
  list_del(&part->link);
  bool fits = add_sorted(known, part);
  if (!fits) tarn::free(part);
  free_device(added);
  return fits;
}

}  // namespace

namespace mtdparts {

Defaults defaults() { return {texts.default_ids, texts.default_parts}; }

void return_to_defaults() {
  for (const char *name : {"mtdids", "mtdparts", "partition"}) env_set(name, nullptr);
  // Without the variables, the partitions are those of the device tree again.
  prepare();
  describe_flash(texts.default_ids, kIdsRoom, texts.default_parts, kPartsRoom);
  texts.use_defaults = true;
  (void)mtdparts_init();  // fails if there is no flash memory with partitions
}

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

int add_partition(const char *text) {
  mtd_device *added = parse_device(&text);
  return added && merge(added) ? publish_table() : 1;
}

}  // namespace mtdparts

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
    if (!*ids) {  // no flash memory has partitions
      forget();
      return 1;
    }
    env_set("mtdids", ids);
  }
  // At most 127 characters pass. The copies below then hold the whole string, and the comparison
  // with the last one covers all of it.
  if (strlen(ids) >= kIdsRoom) {
    printf("mtdids too long (> %d)\n", kIdsRoom);
    return 1;
  }
  char current_ids[kIdsRoom], current_parts[kPartsRoom];
  strlcpy(current_ids, ids, sizeof current_ids);

  if (!parts && *texts.default_parts && texts.use_defaults) {
    // If storing fails, the flag stays set and the next call tries again. The table is made from
    // the defaults either way.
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
    mtd_devices_init();  // the table's devices point to the old ids
    if (!parse_ids(current_ids)) {
      forget();
      return 1;
    }
    strlcpy(texts.last_ids, current_ids, kIdsRoom);
    texts.parsed_ids = true;
  }
  // After a change of ids the table is empty, so even an unchanged "mtdparts" has to be parsed
  // again.
  if (parts && (ids_changed || !texts.parsed_parts || strcmp(current_parts, texts.last_parts))) {
    if (parse_mtdparts(current_parts)) return 1;
  } else if (!parts) {
    // The variable was deleted after the table was made, so the table becomes empty too. This
    // counts as success.
    if (texts.parsed_parts) mtd_devices_init();
    return 0;
  }
  follow_partition(wanted);
  return 0;
}

}  // namespace tarn
