// Finds flash memories and partitions by name, also where several memories have a partition of that name.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"
#include "drivers/soc/soc.h"
#include "shell/cli.h"

namespace tarn {
namespace {

// Where partitions begin that somebody changed, the latest in front. This stays when partitions are made anew.
struct Change {
  mtd_place place;
  uint boot_script;  // that did it
};
constinit Change changes[64];
constinit Change *changes_end = changes;

void put_in_front(mtd_place place) {
  Change *known = std::find_if(changes, changes_end, [&](const Change &change) { return change.place == place; });
  if (known == std::end(changes)) known--;  // nobody has asked for the oldest for long
  else if (known == changes_end) changes_end++;
  *known = {place, BootScript::number()};
  std::rotate(changes, known, known + 1);
}

bool matches_path(const mtd_info *mtd, const char *name) {
  if (mtd_is_partition(mtd) || *name != '/' || !mtd->dev) return false;
  ofnode node = ofnode_path(name);
  return ofnode_valid(node) && dev_ofnode(mtd->dev) == node;
}

bool is_called(const mtd_info *mtd, const char *name) {
  return matches_path(mtd, name) || (mtd->name && !strcmp(name, mtd->name)) ||
         (mtd_is_partition(mtd) && mtd->dev && !strcmp(name, mtd->dev->name));
}

const Change *latest_change(const mtd_info *mtd) {
  const mtd_place start = mtd_place_of(mtd);
  return std::find_if(changes, changes_end, [&](const Change &change) {
    const mtd_place &place = change.place;
    return place.flash == start.flash && place.offset >= start.offset && place.offset < start.offset + mtd->size;
  });
}

// The lowest is meant. Somebody who works on a memory means that one, and a script that boots means the memory that the
// board has started from, whatever others have worked on.
long distance(const mtd_info *mtd) {
  const Change *change = latest_change(mtd);
  const uint boot_script = BootScript::number();
  if (change != changes_end && (!boot_script || change->boot_script == boot_script)) return change - changes;
  if (mtd_is_boot_memory(mtd_place_of(mtd).flash)) return std::ssize(changes);
  return std::ssize(changes) + 1 + (change - changes);
}

// Whole memories have no other name, so that it means them in the first place.
bool is_meant_rather(const mtd_info *mtd, const mtd_info *other) {
  if (mtd_is_partition(mtd) != mtd_is_partition(other)) return mtd_is_partition(other);
  return distance(mtd) <= distance(other);
}

}  // namespace

bool mtd_is_boot_memory(const mtd_info *flash) {
  auto begins_with = [&](const char *kind) { return !strncmp(flash->name, kind, strlen(kind)); };
  switch (get_boot_device()) {
    case BOOT_FLASH_NAND: return begins_with("nand");
    case BOOT_FLASH_SPINAND: return begins_with("spi-nand");
    default: return false;
  }
}

void mtd_note_change(const mtd_info *flash, u64 offset, u64 length) {
  for (const mtd_info &mtd : mtd_devices()) {
    const mtd_place place = mtd_place_of(&mtd);
    if (mtd_is_partition(&mtd) && place.flash == flash && offset < place.offset + mtd.size &&
        place.offset < offset + length)
      put_in_front(place);
  }
}

mtd_info *get_mtd_device_nm(const char *name) {
  mtd_info *found = nullptr;
  bool several = false;
  for (mtd_info &mtd : mtd_devices()) {
    if (!is_called(&mtd, name)) continue;
    several = found;
    if (several) printf("\nWarning: MTD name \"%s\" is not unique!\n\n", name);
    if (!found || is_meant_rather(&mtd, found)) found = &mtd;
  }
  if (several) printf("Taking the one on %s\n", mtd_place_of(found).flash->name);
  return get_mtd_device(found, -1);
}

}  // namespace tarn
