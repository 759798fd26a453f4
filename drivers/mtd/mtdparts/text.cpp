// Reads and writes the strings of "mtdids" and "mtdparts".
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/bounded_text.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "drivers/mtd/mtdparts/table.h"

namespace tarn::mtdparts {
namespace {

// Turns the text of the variables into lists of ids, devices and partitions, and back into text.
// parse_ids() has to run first, because parse_device() looks up its name among the ids.
// parse_device() and parse_part() move the text pointer on only after success, so the next call
// continues where the last one stopped. Each partition is checked against its flash and sorted in
// as soon as it is read. In the other direction, write_table() prints the table, and
// describe_flash() prints the partitions that the flash devices already have.
constexpr u64 kSmallestPartition = 4096;

void add_size(BoundedText &text, u64 size) {
  char number[24];
  format_size(number, sizeof number, size);
  text.add("%s", number);
}

// The offset that a partition gets if "mtdparts" doesn't contain one. In parse_parts(), it's the end of the previous
// partition, in mtd_parse_partitions() the sum of all previous sizes. So an offset is only left out if it is equal to
// both.
struct Place {
  u64 end = 0, sum = 0;
  // Take three partitions of 1m at 0, 2m and 3m. The second doesn't start at the end of the first,
  // so its offset is written. The third starts at `end`, 3m, but `sum` is only 2m, so its offset
  // is written too.
  bool implied(u64 offset) const { return offset == end && offset == sum; }
  void pass(u64 offset, u64 size) {
    end = offset + size;
    sum += size;
  }
};

// Names are in brackets, so they can't contain a closing one.
bool can_be_written(const char *name) { return *name && !strchr(name, ')'); }

u64 parse_size(const char **text) {
  char *end;
  u64 size = simple_strtoull(*text, &end, 0);
  constexpr const char kUnits[] = "kKmMgG";
  // strchr() also finds the terminator, so the end of the text has to be ruled out first.
  if (const char *unit = *end ? strchr(kUnits, *end) : nullptr) {
    // Each unit has two letters. 'M' has index 3, which gives 3 / 2 + 1 = 2 and a shift of 20.
    int shift = 10 * (int(unit - kUnits) / 2 + 1);
    // A size that overflows becomes the largest value below kToTheEnd. It isn't mistaken for a
    // fill-up partition, and validate() rejects it.
    size = size > ~0ull >> shift ? kToTheEnd - 1 : size << shift;
    end++;
  }
  *text = end;
  return size;
}

part_info *new_part(const char *name, size_t length, u64 size, u64 offset) {
  // The extra byte is already zero and terminates the name, which is copied without a terminator.
  auto *part = static_cast<part_info *>(calloc(1, sizeof(part_info) + length + 1));
  if (!part) {
    printf("out of memory\n");
    return nullptr;
  }
  memcpy(part->name, name, length);
  part->size = size;
  part->offset = offset;
  return part;
}

// For "1m@2m(env)ro,-", this returns size 0x100000, offset 0x200000, the name "env" and the
// read-only flag, and leaves `text` at "-". On failure `text` doesn't move.
HeapPtr<part_info> parse_part(const char **text) {
  const char *at = *text;
  u64 size = kToTheEnd, offset = kBehindPrevious;
  if (*at == '-') at++;
  else if ((size = parse_size(&at)) < kSmallestPartition) {
    printf("partition size too small (%llx)\n", size);
    return {};
  }
  if (*at == '@') offset = parse_size(&++at);

  char generated[22];
  snprintf(generated, sizeof generated, "0x%08llx@0x%08llx", size, offset);
  const char *name = generated;
  size_t length = strlen(generated);
  bool named = *at == '(';
  if (named) {
    name = at + 1;
    const char *end = strchr(name, ')');
    if (!end) {
      printf("no closing ) found in partition name\n");
      return {};
    }
    length = end - name;
    if (!length) {
      printf("empty partition name\n");
      return {};
    }
    at = end + 1;
  }
  HeapPtr<part_info> part{new_part(name, length, size, offset)};
  if (!part) return {};
  // write_table() leaves out generated names, so they don't turn into names that look chosen by
  // the user.
  part->auto_name = !named;
  if (!strncmp(at, "ro", 2)) {
    part->mask_flags = MTD_WRITEABLE_CMD;
    at += 2;
  }
  if (*at == ',') {
    if (size == kToTheEnd) {
      printf("no partitions allowed after a fill-up partition\n");
      return {};
    }
    // Only a comma is skipped. A ';' stays in place, because parse_parts() recognises the end of
    // the device by it.
    at++;
  } else if (*at && *at != ';') {
    printf("unexpected character '%c' at the end of partition\n", *at);
    return {};
  }
  *text = at;
  return part;
}

mtdids *find_id_named(const char *name, size_t length) {
  // The name in the text is followed by ':' and not by a terminator, so the lengths have to be
  // compared as well.
  for (mtdids &id : IdRange(&table.ids))
    if (strlen(id.mtd_id) == length && !memcmp(id.mtd_id, name, length)) return &id;
  return nullptr;
}

u64 end_of_last_part(const mtdids *id) {
  // Finds a device only if it is already in the table, as with add_partition(). A new partition
  // without an offset then goes behind the existing ones.
  mtd_device *dev = find_device(id->type, id->num);
  if (!dev) return 0;
  const part_info *last = part_number(dev, dev->num_parts - 1);
  return last->offset + last->size;
}

bool parse_parts(mtd_device *dev, const char **text) {
  u64 next = end_of_last_part(dev->id);
  while (**text && **text != ';') {
    HeapPtr<part_info> part = parse_part(text);
    if (!part) return false;
    if (part->offset == kBehindPrevious) part->offset = next;
    // Has to come before `next` is computed, because it puts in the actual size of a fill-up
    // partition.
    if (!validate(dev->id, part.get())) return false;
    next = part->offset + part->size;
    if (!add_sorted(dev, part.get())) return false;
    // From here on the list owns the partition. On the failure paths above, the HeapPtr still
    // frees it.
    part.release();
  }
  // A device without any partition counts as a failure.
  return dev->num_parts;
}

// Parses one "<dev-id>=<mtd-id>" that ends at `end`.
bool parse_id(const char *text, const char *end) {
  const char *rest;
  u8 type, num;
  if (mtd_id_parse(text, &rest, &type, &num)) return false;
  if (*rest != '=') {
    printf("mtdids: incorrect <dev-num>\n");
    return false;
  }
  const char *name = rest + 1;
  const mtd_info *mtd = flash_of(type, num);
  if (!mtd) return false;
  if (name >= end) {
    printf("mtdids: no <mtd-id> identifier\n");
    return false;
  }
  if (find_id(type, num)) {
    printf("device id %s%d redefined, please correct mtdids variable\n", mtd_type_name(type), num);
    return false;
  }
  // The zeroed byte after the name terminates it.
  auto *id = static_cast<mtdids *>(calloc(1, sizeof(mtdids) + (end - name) + 1));
  if (!id) {
    printf("out of memory\n");
    return false;
  }
  id->type = type;
  id->num = num;
  id->size = mtd->size;
  memcpy(id->mtd_id, name, end - name);
  list_add_tail(&id->link, &table.ids);
  return true;
}

}  // namespace

int format_size(char *text, size_t room, u64 size) {
  constexpr struct {
    int shift;
    const char *letter;
  } kUnits[] = {{30, "g"}, {20, "m"}, {10, "k"}};
  // Takes the largest unit that divides the size without a rest: 0x180000 isn't a multiple of 1m,
  // so it becomes "1536k". Zero is a multiple of everything and would become "0g", so it is left
  // to the last line.
  for (auto &[shift, letter] : kUnits)
    if (size && !(size & ((1ull << shift) - 1))) return snprintf(text, room, "%llu%s", size >> shift, letter);
  return snprintf(text, room, "%llu", size);
}

mtd_device *parse_device(const char **text) {
  const char *name = *text, *colon = strchr(name, ':');
  if (!colon) {
    printf("no <mtd-id> identifier\n");
    return nullptr;
  }
  mtdids *id = find_id_named(name, colon - name);
  if (!id) {
    printf("invalid mtd device '%.*s'\n", int(colon - name), name);
    return nullptr;
  }
  mtd_device *dev = HeapPtr<mtd_device>::zeroed().release();
  if (!dev) {
    printf("out of memory\n");
    return nullptr;
  }
  dev->id = id;
  INIT_LIST_HEAD(&dev->parts);
  const char *at = colon + 1;
  if (!parse_parts(dev, &at)) {
    // Frees the partitions that were read before the faulty one too.
    free_device(dev);
    return nullptr;
  }
  *text = *at == ';' ? at + 1 : at;
  return dev;
}

bool parse_ids(const char *text) {
  // The table must not contain devices at this point, since their `id` would point to freed
  // memory.
  clear_ids();
  while (*text) {
    const char *comma = strchr(text, ',');
    if (!parse_id(text, comma ? comma : text + strlen(text))) break;
    text = comma ? comma + 1 : "";
  }
  // After a failure, `text` still points to the faulty entry and so isn't empty. A partly read
  // list is dropped as a whole.
  if (!*text && !list_empty(&table.ids)) return true;
  clear_ids();
  return false;
}

bool write_table(char *text, size_t room) {
  BoundedText out{{text, room}};
  for (const mtd_device &dev : DeviceRange(&table.devices)) {
    out.add("%s%s:", out.empty() ? "" : ";", dev.id->mtd_id);
    Place place;
    const char *separator = "";
    for (const part_info &part : PartRange(&dev.parts)) {
      out.add("%s", separator);
      separator = ",";
      // validate() has replaced the size of a fill-up partition, so a number is written here even
      // if the user wrote "-".
      add_size(out, part.size);
      if (!place.implied(part.offset)) {
        out.add("@");
        add_size(out, part.offset);
      }
      place.pass(part.offset, part.size);
      if (!part.auto_name) out.add("(%s)", part.name);
      if (part.mask_flags & MTD_WRITEABLE_CMD) out.add("ro");
    }
  }
  return !out.is_cut();
}

void describe_flash(char *ids, size_t ids_room, char *parts, size_t parts_room) {
  BoundedText id_text{{ids, ids_room}}, part_text{{parts, parts_room}};
  bool unwritable = false;
  mtd_probe_devices();
  for (const mtd_info &mtd : mtd_devices()) {
    if (mtd_is_partition(&mtd) || list_empty(&mtd.partitions)) continue;
    // The device's own name also serves as its <mtd-id>, as in "nand0=nand0".
    id_text.add("%s%s=%s", id_text.empty() ? "" : ",", mtd.name, mtd.name);
    Place place;
    bool has_parts = false;
    for (const mtd_info &part : list_range<&mtd_info::node>(&mtd.partitions)) {
      if (part.size < kSmallestPartition) continue;  // such as one that begins after the end of the chip
      if (!can_be_written(part.name)) unwritable = true;
      // The device's name is written with its first partition that isn't skipped. A device whose
      // partitions are all too small gets no entry here.
      if (has_parts) part_text.add(",");
      else part_text.add("%s%s:", part_text.empty() ? "" : ";", mtd.name);
      has_parts = true;
      add_size(part_text, part.size);
      if (!place.implied(part.offset)) part_text.add("@0x%llx", part.offset);
      place.pass(part.offset, part.size);
      part_text.add("(%s)", part.name);
      // Marks a partition only if it is read-only while its device is writable.
      if (mtd.flags & ~part.flags & MTDF_WRITABLE) part_text.add("ro");
    }
  }
  // An incomplete description would move or lose partitions.
  if (id_text.is_cut()) *ids = 0;
  // The partitions refer to the ids by name, so they are useless without them.
  if (id_text.is_cut() || part_text.is_cut() || unwritable) *parts = 0;
}

}  // namespace tarn::mtdparts
