// Finds flash memories and partitions by name, also where several memories have a partition of that name.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"

namespace tarn {
namespace {

// Where partitions begin that somebody used, the latest in front. This stays when partitions are made anew.
constinit mtd_place used[64];
constinit mtd_place *used_end = used;

void put_in_front(mtd_place place) {
  mtd_place *known = std::find(used, used_end, place);
  if (known == std::end(used)) known--;  // nobody has asked for the oldest for long
  else if (known == used_end) used_end++;
  *known = place;
  std::rotate(used, known, known + 1);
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

const mtd_place *latest_use(const mtd_info *mtd) {
  const mtd_place start = mtd_place_of(mtd);
  return std::find_if(used, used_end, [&](const mtd_place &place) {
    return place.flash == start.flash && place.offset >= start.offset && place.offset < start.offset + mtd->size;
  });
}

// Whole memories have no other name, so that it means them in the first place.
bool is_meant_rather(const mtd_info *mtd, const mtd_info *other) {
  if (mtd_is_partition(mtd) != mtd_is_partition(other)) return mtd_is_partition(other);
  return latest_use(mtd) <= latest_use(other);
}

}  // namespace

void mtd_note_change(const mtd_info *flash, u64 offset, u64 length) {
  for (const mtd_info &mtd : mtd_devices()) {
    const mtd_place place = mtd_place_of(&mtd);
    if (mtd_is_partition(&mtd) && place.flash == flash && offset < place.offset + mtd.size &&
        place.offset < offset + length)
      put_in_front(place);
  }
}

void mtd_note_default(const mtd_info *partition) {
  const mtd_place place = mtd_place_of(partition);
  if (std::find(used, used_end, place) == used_end && used_end != std::end(used)) *used_end++ = place;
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
