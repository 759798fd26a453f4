// Finds all flash memories, and rebuilds their partitions when the memories or the description have changed.
#include <cstring>

#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/uclass.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kLongestId = 19;

// What the partitions were last built from.
constinit char *old_mtdparts = nullptr, *old_mtdids = nullptr;
constinit bool deletion_failed = false;

const char *read_mtdparts() {
  static char early_text[512];
  const char *text = nullptr;
  if (gd->flags & GD_FLG_ENV_READY) text = env_get("mtdparts");
  else if (env_get_f("mtdparts", early_text, sizeof early_text) >= 0) text = early_text;
  if (!text) env_set("mtdparts", "");
  return text ? text : "";
}

// Returns true if there were partitions and all of them were deleted.
bool delete_partitions_of(mtd_info *master) {
  if (list_empty(&master->partitions)) return false;
  if (mtd_partitions_used(master)) {
    printf("\"%s\" partitions still in use, can't delete them\n", master->name);
    deletion_failed = true;
    return false;
  }
  if (!del_mtd_partitions(master)) return true;
  deletion_failed = true;
  return false;
}

void delete_all_partitions() {
  // Starts again after each deletion, and ends when a pass deletes nothing.
  for (bool deleted = true; deleted;) {
    deleted = false;
    for (mtd_info &mtd : mtd_devices())
      if ((deleted = delete_partitions_of(&mtd))) break;
  }
}

// Finds a flash memory by its own name, or by the id that it has in "mtdids".
mtd_info *find_master(const char *id) {
  mtd_info *master = get_mtd_device_nm(id);
  if (!is_error(master)) return master;
  char device[kLongestId + 1];
  if (!mtd_search_alternate_name(id, device, sizeof device)) master = get_mtd_device_nm(device);
  if (is_error(master)) printf("Could not find a valid device for %s\n", id);
  return master;
}

int partition_master(mtd_info *master, const char *text) {
  if (mtd_partitions_used(master) || del_mtd_partitions(master)) return 0;
  mtd_partition *parts;
  int count;
  if (int error = mtd_parse_partitions(master, &text, &parts, &count)) {
    printf("Could not parse device %s\n", master->name);
    return error;
  }
  int error = add_mtd_partitions(master, parts, count);
  mtd_free_parsed_partitions(parts, count);
  return error;
}

int parse_mtdparts(const char *text) {
  if (!strncmp(text, "mtdparts=", 9)) text += 9;
  while (*text) {
    const char *next = strchr(text, ';');
    next = next ? next + 1 : text + strlen(text);
    const char *colon = strchr(text, ':');
    if (!colon || colon > next) {
      printf("Wrong mtdparts: %s\n", text);
      return -EINVAL;
    }
    if (colon - text > kLongestId) {
      printf("MTD name too long: %s\n", text);
      return -EINVAL;
    }
    char id[kLongestId + 1] = {};
    memcpy(id, text, colon - text);
    mtd_info *master = find_master(id);
    if (!is_error(master)) {
      int error = partition_master(master, colon + 1);
      put_mtd_device(master);
      if (error) return error;
    }
    text = next;
  }
  return 0;
}

}  // namespace

int mtd_probe_devices() {
  // Copies, because they are kept to notice changes at the next call.
  HeapPtr<char> mtdparts{strdup(read_mtdparts())};
  const char *ids = env_get("mtdids");
  HeapPtr<char> mtdids{strdup(ids ? ids : "")};
  if (!ids) env_set("mtdids", "");
  if (!mtdparts || !mtdids) return 0;

  uclass_probe_all(UCLASS_MTD);
  uclass_probe_all(UCLASS_SPI_FLASH);
  if (!mtd_dev_list_updated() && old_mtdparts && old_mtdids && !deletion_failed &&
      !strcmp(mtdparts.get(), old_mtdparts) && !strcmp(mtdids.get(), old_mtdids))
    return 0;

  deletion_failed = false;
  delete_all_partitions();
  if (parse_mtdparts(mtdparts.get())) printf("Failed parsing MTD partitions from mtdparts!\n");
  for (mtd_info &mtd : mtd_devices())
    if (list_empty(&mtd.partitions) && add_mtd_partitions_of(&mtd) < 0)
      printf("Failed parsing MTD %s OF partitions!\n", mtd.name);
  mtd_dev_list_updated();  // the changes made here don't count

  tarn::free(old_mtdparts);
  tarn::free(old_mtdids);
  old_mtdparts = mtdparts.release();
  old_mtdids = mtdids.release();
  return 0;
}

}  // namespace tarn
