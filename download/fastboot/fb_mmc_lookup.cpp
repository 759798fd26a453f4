// Looks up the names that a host may use for a partition: a name in the partition table, an alias or a raw area defined
// in the environment, or a device string such as "1:2".
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "download/fastboot/fb_mmc.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr size_t kLongestPartitionName = 32;

const char *variable_of(const char *prefix, const char *name) {
  char variable[kLongestPartitionName + 26 + 1];
  int length = snprintf(variable, sizeof(variable), "%s%s", prefix, name);
  return length < int(sizeof(variable)) ? env_get(variable) : nullptr;
}

// Parses a variable of the form "START SIZE [mmcpart NUMBER]", in blocks.
std::optional<storage::DiskArea> raw_area(blk_desc *dev, const char *name) {
  const char *value = variable_of("fastboot_raw_partition_", name);
  HeapPtr<char> text{value ? strdup(value) : nullptr};
  if (!text) return std::nullopt;
  char *rest = text.get();
  auto next_word = [&] {
    const char *word;
    do word = strsep(&rest, " ");
    while (word && !*word);
    return word;
  };
  const char *start = next_word(), *size = next_word();
  if (!size) {
    log_err(LOGC_NONE, "Invalid number of arguments.\n");
    return std::nullopt;
  }
  const char *option = next_word(), *number = next_word();
  if (option && !strcmp(option, "mmcpart"))
    dev = number ? blk_area(dev, int(simple_strtoul(number, nullptr, 0))) : nullptr;
  if (!dev) return std::nullopt;
  return storage::DiskArea{dev, simple_strtoul(start, nullptr, 0), simple_strtoul(size, nullptr, 0)};
}

// Whether a name can be a device string. Other names are not looked up as such, because that would print errors: hosts
// regularly ask for partitions that don't exist, such as "boot_a".
bool may_be_device_text(const char *name) {
  const char *end = name;
  while (is_hex_digit(*end)) end++;
  return end != name && (!*end || strchr(".:#", *end));
}

const char *reason_of(int error) {
  switch (error) {
    case -EPROTONOSUPPORT: return "unknown partition table type";
    case -ENOSYS:
    case -EINVAL: return "invalid partition or device";
    case -ENODEV: return "no such device";
    case -ENOENT: return "no such partition";
    default: return "unanticipated error";
  }
}

}  // namespace

std::optional<storage::DiskArea> fastboot_mmc_find_area(const char *name, char *response, int *part) {
  if (!name || !*name) {
    fastboot_fail("partition not given", response);
    return std::nullopt;
  }
  if (const char *alias = variable_of("fastboot_partition_alias_", name)) name = alias;
  disk_partition info;
  blk_desc *dev = blk_get_dev("mmc", FASTBOOT_MMC_DEV);
  int number = dev ? part_get_info_by_name(dev, name, &info) : -ENODEV;
  if (number < 0 && dev) {
    if (auto area = raw_area(dev, name)) return area;
  }
  if (number < 0)
    number = may_be_device_text(name) ? part_get_info_by_dev_and_name_or_num("mmc", name, &dev, &info, 1) : -EINVAL;
  if (number < 0) {
    fastboot_fail(reason_of(number), response);
    return std::nullopt;
  }
  if (part) *part = number;
  return storage::DiskArea{dev, info};
}

}  // namespace tarn
