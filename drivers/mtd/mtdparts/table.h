// The table of flash partitions, for the files that read, write and edit it.
#pragma once

#include "drivers/mtd/mtd.h"
#include "drivers/mtd/mtdparts/mtdparts.h"

namespace tarn::mtdparts {

constexpr u64 kToTheEnd = ~0ull, kAfterPrevious = ~0ull;

struct Table {
  list_head ids, devices;
  mtd_device *current_device;
  u8 current_part;
  char last_partition[16];  // the value last written to the variable "partition"
};
extern Table table;

using IdRange = list_range<&mtdids::link>;
using DeviceRange = list_range<&mtd_device::link>;
using PartRange = list_range<&part_info::link>;

mtdids *find_id(u8 type, u8 num);
mtd_device *find_device(u8 type, u8 num);
part_info *part_number(mtd_device *dev, uint number);

// Returns the flash memory, or null after printing a message.
const mtd_info *flash_of(u8 type, u8 num);

// select() sets the current partition. All of these update the variables that describe it.
void select(mtd_device *dev, u8 part);
void save_current();
void publish_numbers();

// Checks whether the partition fits its flash, and prints a message if it doesn't. Replaces kToTheEnd by the actual
// size.
[[nodiscard]] bool validate(const mtdids *id, part_info *part);
// Takes ownership of `part` if it succeeds.
[[nodiscard]] bool add_sorted(mtd_device *dev, part_info *part);
void remove_part(mtd_device *dev, part_info *part);
void remove_device(mtd_device *dev);
void free_device(mtd_device *dev);
void clear_ids();

// The values of "mtdids" and "mtdparts" if these variables aren't set. They describe the partitions that existed at the
// first use, or after return_to_defaults().
struct Defaults {
  const char *ids, *parts;
};
Defaults defaults();
void return_to_defaults();

// These write the changed table to "mtdparts". They return 0, or 1 on failure. `text` describes a single partition,
// "<mtd-id>:<partition>".
[[nodiscard]] int publish_table();
[[nodiscard]] int add_partition(const char *text);

// Parses "<mtd-id>:<partition>,..." and moves `text` past it. Returns a new device, or null on failure.
mtd_device *parse_device(const char **text);
[[nodiscard]] bool parse_ids(const char *text);
// Writes a size with its unit, such as 64k.
int format_size(char *text, size_t room, u64 size);
// Writes the table as a string. Returns false if it doesn't fit.
[[nodiscard]] bool write_table(char *text, size_t room);
// Describes the existing flash partitions in the form of "mtdids" and "mtdparts". A string is empty if there are no
// partitions, or if the description is incomplete.
void describe_flash(char *ids, size_t ids_room, char *parts, size_t parts_room);

}  // namespace tarn::mtdparts
