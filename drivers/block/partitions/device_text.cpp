// Parses the strings that name devices and partitions: dev[.hwpart][:part] or dev[.hwpart]#name.
#include <bit>
#include <climits>
#include <cstring>
#include <optional>
#include <string_view>

#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/mtd/ubi/ubi.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Turns a text such as `0.1:2` into a block device descriptor and the details of a partition. The
// text is split at its separators, the numbers are read as hexadecimal, and the device is looked
// up before its partition table is consulted. Depending on the text and on what the caller allows,
// the result is a numbered partition, an automatically chosen one, a named one or the whole
// device. Failures come back as negative error codes, mostly with a message on the console.
int fail(int error, const char *what, const char *ifname, std::string_view text) {
  printf("** %s %s %.*s **\n", what, ifname, int(text.size()), text.data());
  return error;
}

// Empty text counts as 0, so `:1` is partition 1 of device 0, and `10` means 16. The copy is
// needed because a view may end in the middle of a string, while the conversion expects a
// terminator. Values above INT_MAX are refused, as results share their type with negative error
// codes.
std::optional<int> hex_number(std::string_view text) {
  char digits[20];
  ulong value = 0;
  if (text.size() >= sizeof digits) return {};
  digits[text.copy(digits, sizeof digits)] = '\0';
  if ((*digits && strict_strtoul(digits, 16, &value)) || value > INT_MAX) return {};
  return int(value);
}

struct Halves {
  std::string_view before;
  std::optional<std::string_view> behind;  // only if there is a separator
};

// `0:` gives an empty second half, whereas `0` gives none; some callers treat the two differently.
Halves split(std::string_view text, char separator) {
  size_t at = text.find(separator);
  if (at == text.npos) return {text, {}};
  return {text.substr(0, at), text.substr(at + 1)};
}

int get_device(const char *ifname, std::string_view text, blk_desc **desc) {
  *desc = nullptr;
  auto [dev_text, hwpart_text] = split(text, '.');
  std::optional<int> dev = hex_number(dev_text);
  if (!dev) return fail(-EINVAL, "Bad device specification", ifname, dev_text);
  std::optional<int> hwpart = hex_number(hwpart_text.value_or("0"));
  // The default "0" can be parsed, so a failure means that there was a text and hwpart_text may be
  // dereferenced.
  if (!hwpart) return fail(-EINVAL, "Bad HW partition specification", ifname, *hwpart_text);

  blk_desc *found = blk_get_devnum_by_uclass_idname(ifname, *dev);
  if (found) found = blk_name_area(found, *hwpart);
  if (!found) return -ENODEV;
  *desc = found;
  if (found->type == DEV_TYPE_UNKNOWN) return -ENODEV;
  // The card may have been exchanged unnoticed.
  if (found->uclass_id == UCLASS_MMC) part_init(found);
  // Device 0 is valid, so callers must test for a negative result.
  return *dev;
}

// Finds the first partition that is marked as bootable, or the first of all if none is.
int find_automatic(blk_desc *desc, disk_partition *info) {
  int found = 0;
  int err = for_each_partition(desc, [&](int part, const disk_partition &candidate) {
    // If partitions 1 and 3 exist and only 3 is bootable, 1 is taken first and then replaced by 3,
    // which ends the search.
    if (!found || candidate.bootable) {
      *info = candidate;
      found = part;
    }
    return !candidate.bootable;
  });
  // A partition found before an error occurred still counts.
  if (found) return found;
  printf("** No valid partitions found **\n");
  return err ? err : -ENOENT;
}

int get_ubi_volume(disk_partition *info) {
  if (!ubi_unmount) {
    printf("UBIFS not mounted, use ubifsmount to mount volume first!\n");
    return -EINVAL;
  }
  strlcpy(info->type, BOOT_PART_TYPE, sizeof info->type);
  strlcpy(info->name, "UBI", sizeof info->name);
  // A volume has no partition number, and the caller has already set its descriptor pointer to
  // null.
  return 0;
}

int get_whole_device(const char *ifname, std::string_view dev_text, blk_desc *desc, disk_partition *info,
                     bool allowed) {
  if (!desc->lba) return fail(-EINVAL, "Bad device size -", ifname, dev_text);
  if (!allowed) return fail(-EPROTONOSUPPORT, "No partition table -", ifname, dev_text);
  return part_get_info_whole_disk(desc, info);
}

int get_numbered(blk_desc *desc, int part, disk_partition *info) {
  int err = part_get_info(desc, part, info);
  if (!err) return part;
  printf("** Invalid partition %d **\n", part);
  return err;
}

}  // namespace

int blk_get_device_by_str(const char *ifname, const char *dev_hwpart_str, blk_desc **desc) {
  return get_device(ifname, dev_hwpart_str ? dev_hwpart_str : "", desc);
}

int blk_get_device_part_str(const char *ifname, const char *dev_part_str, blk_desc **desc, disk_partition *info,
                            int allow_whole_dev) {
  *desc = nullptr;
  *info = {};
  if (!strcmp(ifname, "ubi")) return get_ubi_volume(info);

  // Missing text, empty text and `-` all select the device named in the environment, which may
  // include a partition.
  if (!dev_part_str || !*dev_part_str || !strcmp(dev_part_str, "-")) dev_part_str = env_get("bootdevice");
  if (!dev_part_str) {
    printf("** No device specified **\n");
    return -ENODEV;
  }
  auto [dev_text, part_text] = split(dev_part_str, ':');
  int dev = get_device(ifname, dev_text, desc);
  if (dev < 0) return fail(dev, "Bad device specification", ifname, dev_text);

  bool automatic = part_text == "auto", unspecified = part_text.value_or("").empty();
  // `0` and `0:` stand for partition 1 here, but unlike an explicit `0:1` they may fall back to
  // the whole device below.
  std::optional<int> number = automatic || unspecified ? 1 : hex_number(*part_text);
  if (!number || (!*number && !allow_whole_dev))
    return fail(-ENOENT, "Bad partition specification", ifname, dev_part_str);

  blk_desc *disk = *desc;
  disk->log2blksz = std::bit_width(disk->blksz) - 1;
  bool has_table = part_driver_lookup_type(disk);
  if (*number && !has_table && disk->table.state == partition_table::kUnreadable) return -EIO;  // there may be a table
  if (!*number || !has_table) {
    // Without a table, `0:1` is refused even if whole devices are allowed, since a particular
    // partition was asked for; `0` and `0:auto` then give the whole device. An explicit `0:0` gets
    // it even if there is a table.
    bool asks_for_partition = !automatic && !unspecified && *number;
    return get_whole_device(ifname, dev_text, disk, info, allow_whole_dev && !asks_for_partition);
  }
  int part = automatic ? find_automatic(disk, info) : get_numbered(disk, *number, info);
  if (part < 0) return part;
  if (strncmp(info->type, BOOT_PART_TYPE, sizeof info->type)) {
    printf("** Invalid partition type \"%.32s\" (expect \"%s\")\n", info->type, BOOT_PART_TYPE);
    return -EINVAL;
  }
  return part;
}

int part_get_info_by_dev_and_name_or_num(const char *ifname, const char *dev_part_str, blk_desc **desc,
                                         disk_partition *info, int allow_whole_dev) {
  if (dev_part_str) {
    auto [dev_text, name] = split(dev_part_str, '#');
    if (name && get_device(ifname, dev_text, desc) >= 0) {
      // The name reaches to the end of dev_part_str, so its data() is terminated.
      int part = part_get_info_by_name(*desc, name->data(), info);
      if (part >= 0) return part;
      printf("Could not find \"%s\" partition\n", name->data());
    }
  }
  // Also reached if the device or the name wasn't found; the whole text, including any `#`, is
  // then parsed as the numbered form.
  int part = blk_get_device_part_str(ifname, dev_part_str, desc, info, allow_whole_dev);
  if (part < 0) printf("Couldn't find partition %s %s\n", ifname, dev_part_str ? dev_part_str : "");
  return part;
}

}  // namespace tarn
