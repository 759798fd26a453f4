// The table of partitions in memory: looking up, adding and removing, and the variables that name the current one.
#include "drivers/mtd/mtdparts/table.h"

#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"

namespace tarn {

// Holds devices and their partitions as nested lists, keeps one partition as the current one and
// mirrors it in environment variables. A device is linked only while it has at least one
// partition, and its partitions are sorted by offset, so a partition's number is its position in
// the list. Adding or removing one can therefore shift the current number, and the editing
// functions correct and publish it. Devices point to entries of the ids list, which have to live
// longer than the devices. Lookups accept a partition's name or a text such as "nand0,1".
const char *mtd_type_name(u8 type) {
  switch (type) {
    case MTD_DEV_ID_NOR: return "nor";
    case MTD_DEV_ID_NAND: return "nand";
    case MTD_DEV_ID_ONENAND: return "onenand";
    default: return "spi-nand";
  }
}

namespace mtdparts {

constinit Table table{};

mtdids *find_id(u8 type, u8 num) {
  for (mtdids &id : IdRange(&table.ids))
    if (id.type == type && id.num == num) return &id;
  return nullptr;
}

mtd_device *find_device(u8 type, u8 num) {
  for (mtd_device &dev : DeviceRange(&table.devices))
    if (dev.id->type == type && dev.id->num == num) return &dev;
  return nullptr;
}

part_info *part_number(mtd_device *dev, uint number) {
  // Counts down to zero, so a number past the end of the list gives null.
  for (part_info &part : PartRange(&dev->parts))
    if (!number--) return &part;
  return nullptr;
}

const mtd_info *flash_of(u8 type, u8 num) {
  char name[20];
  snprintf(name, sizeof name, "%s%d", mtd_type_name(type), num);
  mtd_info *mtd = get_mtd_device_nm(name);
  if (is_error(mtd)) {
    printf("Device %s not found!\n", name);
    return nullptr;
  }
  // The reference is given back at once. Callers read what they need straight away and don't keep
  // the pointer.
  put_mtd_device(mtd);
  return mtd;
}

void publish_numbers() {
  if (!table.current_device) {
    env_set("mtddevnum", nullptr);
    env_set("mtddevname", nullptr);
    return;
  }
  // This number counts through the partitions of all devices. If the first device has 3 partitions
  // and partition 1 of the second is current, "mtddevnum" is 3 + 1 = 4.
  ulong number = table.current_part;
  for (mtd_device &dev : DeviceRange(&table.devices)) {
    if (&dev == table.current_device) break;
    number += dev.num_parts;
  }
  env_set_ulong("mtddevnum", number);
  const part_info *part = part_number(table.current_device, table.current_part);
  env_set("mtddevname", part ? part->name : nullptr);
}

void save_current() {
  table.last_partition[0] = 0;
  // The longest text, "spi-nand255,255", has 15 characters, which fills the array together with
  // the terminator.
  if (const mtd_device *dev = table.current_device)
    snprintf(table.last_partition, sizeof table.last_partition, "%s%d,%d", mtd_type_name(dev->id->type), dev->id->num,
             table.current_part);
  env_set("partition", *table.last_partition ? table.last_partition : nullptr);
  publish_numbers();
}

void select(mtd_device *dev, u8 part) {
  table.current_device = dev;
  table.current_part = part;
  save_current();
}

// With erase regions, the blocks of one flash differ in size.
static bool on_block_boundary(const mtd_info *mtd, u64 offset) {
  if (mtd->numeraseregions <= 1) return offset % mtd->erasesize == 0;
  if (offset == mtd->size) return true;
  // Finds the last region that starts at or before the offset, and measures from its start. With
  // 8k blocks up to 64k and 64k blocks after that, 0x2000 is a boundary, but 0x12000 isn't: it is
  // 0x2000 into a 64k block.
  const mtd_erase_region_info *region = mtd->eraseregions, *end = region + mtd->numeraseregions;
  while (region + 1 < end && region[1].offset <= offset) region++;
  return (offset - region->offset) % region->erasesize == 0;
}

bool validate(const mtdids *id, part_info *part) {
  const char *type = mtd_type_name(id->type);
  if (part->offset > id->size) {
    printf("%s: offset %08llx beyond flash size %08llx\n", id->mtd_id, part->offset, id->size);
    return false;
  }
  if (part->size == kToTheEnd) part->size = id->size - part->offset;
  // Catches empty partitions as well as overflow. A fill-up partition that starts at the very end
  // of the flash has size 0. A size of 0xfffffffffffffffe, which parse_size() returns for numbers
  // that are too large, wraps to 0xffe at offset 0x1000.
  if (part->offset + part->size <= part->offset) {
    printf("%s%d: partition (%s) size too big\n", type, id->num, part->name);
    return false;
  }
  if (part->offset + part->size > id->size) {
    printf("%s: partitioning exceeds flash size\n", id->mtd_id);
    return false;
  }
  const mtd_info *mtd = flash_of(id->type, id->num);
  if (!mtd) return false;
  part->sector_size = mtd->erasesize;
  if (!on_block_boundary(mtd, part->offset)) {
    printf("%s%d: partition (%s) start offset%salignment incorrect\n", type, id->num, part->name,
           mtd->numeraseregions > 1 ? " " : "");
    return false;
  }
  if (on_block_boundary(mtd, part->offset + part->size)) return true;
  printf("%s%d: partition (%s) size alignment incorrect\n", type, id->num, part->name);
  return false;
}

bool add_sorted(mtd_device *dev, part_info *part) {
  // Stays the list head if no partition has a larger offset. Adding before the head means
  // appending.
  list_head *before = &dev->parts;
  for (part_info &other : PartRange(&dev->parts)) {
    if (!part->offset && !other.offset) {
      printf("cannot add second partition at offset 0\n");
      return false;
    }
    if (other.offset > part->offset) {
      before = &other.link;
      break;
    }
  }
  // Looked up before the insertion, because that can change what the number refers to.
  const part_info *current = dev == table.current_device ? part_number(dev, table.current_part) : nullptr;
  part->dev = dev;
  list_add_tail(&part->link, before);
  dev->num_parts++;
  // If partition 2 is current and a new one goes in front of it, the same partition is now number
  // 3. The selection stays, but "partition" has to change.
  if (current && current->offset >= part->offset) {
    table.current_part++;
    save_current();
  } else {
    publish_numbers();
  }
  return true;
}

// The device must be unlinked already, or never have been linked. Its id stays, because it belongs
// to the list of ids.
void free_device(mtd_device *dev) {
  for (part_info &part : PartRange(&dev->parts)) tarn::free(&part);
  tarn::free(dev);
}

void remove_device(mtd_device *dev) {
  // Unlinked before the selection, so that the first of the remaining devices can become the
  // current one.
  list_del(&dev->link);
  if (dev == table.current_device) {
    bool none = list_empty(&table.devices);
    select(none ? nullptr : &*DeviceRange(&table.devices).begin(), 0);
  } else {
    // The current partition stays, but "mtddevnum" drops if the removed device came before it in
    // the list.
    publish_numbers();
  }
  free_device(dev);
}

void remove_part(mtd_device *dev, part_info *part) {
  // A device must not stay without partitions, because end_of_last_part() relies on there being
  // one.
  if (dev->num_parts == 1) return remove_device(dev);
  const part_info *current = dev == table.current_device ? part_number(dev, table.current_part) : nullptr;
  list_del(&part->link);
  dev->num_parts--;
  if (part == current) {
    printf("current partition deleted, resetting current to 0\n");
    select(dev, 0);
  } else if (current && current->offset >= part->offset) {
    select(dev, table.current_part - 1);
  } else {
    publish_numbers();
  }
  // Freed last, since the code above still compares the pointer and reads the offset.
  tarn::free(part);
}

// The table must not contain devices any more, because they point to these entries.
void clear_ids() {
  if (list_empty(&table.ids)) return;
  for (mtdids &id : IdRange(&table.ids)) {
    list_del(&id.link);
    tarn::free(&id);
  }
}

}  // namespace mtdparts

using namespace mtdparts;

// For "nand0,1", the type is MTD_DEV_ID_NAND, the number is 0, and `rest` points to ",1". The
// outputs are written only on success.
int mtd_id_parse(const char *id, const char **rest, u8 *type, u8 *num) {
  constexpr u8 kTypes[] = {MTD_DEV_ID_NAND, MTD_DEV_ID_NOR, MTD_DEV_ID_ONENAND, MTD_DEV_ID_SPI_NAND};
  auto named = std::ranges::find_if(
      kTypes, [id](u8 type) { return !strncmp(id, mtd_type_name(type), strlen(mtd_type_name(type))); });
  if (named == std::end(kTypes)) {
    printf("incorrect device type in %s\n", id);
    return 1;
  }
  const char *digits = id + strlen(mtd_type_name(*named));
  char *end;
  ulong number = simple_strtoul(digits, &end, 0);
  // Without a digit, simple_strtoul() returns 0, and a bare "nand" would pass for "nand0". The
  // upper limit is what fits into the u8.
  if (*digits < '0' || *digits > '9' || number > 0xff) {
    printf("incorrect device number in %s\n", id);
    return 1;
  }
  *type = *named;
  *num = u8(number);
  if (rest) *rest = end;
  return 0;
}

// Compares names first, so a partition that is itself called "nand0,1" wins over the device and
// number. The search already changes `part_num`, so the outputs count only if the result is 0.
int find_dev_and_part(const char *id, mtd_device **dev, u8 *part_num, part_info **part) {
  for (mtd_device &device : DeviceRange(&table.devices)) {
    *part_num = 0;
    for (part_info &candidate : PartRange(&device.parts)) {
      if (!strcmp(candidate.name, id)) {
        *dev = &device;
        *part = &candidate;
        return 0;
      }
      ++*part_num;
    }
  }

  const char *rest;
  u8 type, num;
  if (mtd_id_parse(id, &rest, &type, &num)) return 1;
  if (*rest != ',' || !rest[1]) {
    printf("no partition number specified\n");
    return 1;
  }
  char *end;
  ulong number = simple_strtoul(rest + 1, &end, 0);
  if (*end) {
    printf("unexpected trailing character '%c'\n", *end);
    return 1;
  }
  *dev = find_device(type, num);
  if (!*dev) {
    printf("no such device %s%d\n", mtd_type_name(type), num);
    return 1;
  }
  *part = number <= 0xff ? part_number(*dev, uint(number)) : nullptr;
  if (!*part) {
    printf("invalid partition number %d for device %s%d (%s)\n", int(number), mtd_type_name(type), num,
           (*dev)->id->mtd_id);
    printf("no such partition\n");
    *dev = nullptr;
    return 1;
  }
  *part_num = u8(number);
  return 0;
}

}  // namespace tarn
