// The table itself, for the files that read, write and edit it.
#pragma once

#include "drivers/mtd/mtd.h"
#include "drivers/mtd/mtdparts/mtdparts.h"

namespace tarn::mtdparts {

constexpr u64 kToTheEnd = ~0ull, kBehindPrevious = ~0ull;

struct Table {
  list_head ids, devices;
  mtd_device *current_device;
  u8 current_part;
  char last_partition[16];  // as last seen in, or written to, the environment
};
extern Table table;

using IdRange = list_range<&mtdids::link>;
using DeviceRange = list_range<&mtd_device::link>;
using PartRange = list_range<&part_info::link>;

mtdids *find_id(u8 type, u8 num);
mtd_device *find_device(u8 type, u8 num);
part_info *part_number(mtd_device *dev, uint number);

// Looks at the flash memory itself, and complains when there is none. Null then.
const mtd_info *flash_of(u8 type, u8 num);

// The current partition and the variables that tell it.
void select(mtd_device *dev, u8 part);
void save_current();
void publish_numbers();

// Whether the partition fits its flash; settles a size that goes to the end. Complains.
[[nodiscard]] bool validate(const mtdids *id, part_info *part);
// Takes the partition over when it succeeds.
[[nodiscard]] bool add_sorted(mtd_device *dev, part_info *part);
void remove_part(mtd_device *dev, part_info *part);
void remove_device(mtd_device *dev);
void free_device(mtd_device *dev);
void clear_ids();

// What the table holds when the environment says nothing: as the device tree has it.
struct Defaults {
  const char *ids, *parts;
};
Defaults defaults();
void return_to_defaults();

// These two write the edited table to "mtdparts"; 0 or 1. The text is that of one partition, "<mtd-id>:<partition>".
[[nodiscard]] int publish_table();
[[nodiscard]] int add_partition(const char *text);

// "<mtd-id>:<partition>,...": null after a complaint. `text` moves behind it.
mtd_device *parse_device(const char **text);
[[nodiscard]] bool parse_ids(const char *text);
// The number and its unit, such as 64k.
int format_size(char *text, size_t room, u64 size);
// The table as text; false when there is no room.
[[nodiscard]] bool write_table(char *text, size_t room);
// What the flash partitions that exist would be called. Empty texts when there are none or no room for them.
void describe_flash(char *ids, size_t ids_room, char *parts, size_t parts_room);

}  // namespace tarn::mtdparts
