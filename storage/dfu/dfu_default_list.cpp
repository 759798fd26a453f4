// The default list of alternates: memory, the cards' partitions, the flash memories and the one-time-programmable
// words.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/mtd.h"
#include "drivers/mtd/mtd_partitions.h"
#include "env/env.h"
#include "storage/dfu/dfu_media.h"

namespace tarn {
namespace {

constexpr char kMemory[] =
    "ram 0=qImage ram 0xc2000000 0x2000000;devicetree.dtb ram 0xc4000000 0x100000;"
    "qramdisk.image.gz ram 0xc4400000 0x10000000";
constexpr char kLast[] = "&virt 0=OTP";

// The list as a string of limited length. An alternate that doesn't fit is left out completely: with a truncated number
// it would refer to another area.
class List {
 public:
  List() { length_ = strlen(strcpy(text_, kMemory)); }
  // A group without alternates would make the list invalid, so its beginning is only written with its first alternate.
  void begin_group(const char *interface, const char *device) {
    snprintf(head_, sizeof head_, "&%s %s=", interface, device);
  }
  template <class... Arguments>
  void add(Format<Arguments...> format, Arguments... arguments) {
    add_unchecked(format.text, arguments...);
  }
  void add_unchecked(const char *format, ...) {
    char alternate[160];
    va_list arguments;
    va_start(arguments, format);
    int length = vsnprintf(alternate, sizeof alternate, format, arguments);
    va_end(arguments);
    const char *before = *head_ ? head_ : ";";
    if (length >= int(sizeof alternate) || length_ + strlen(before) + length + sizeof kLast > sizeof text_) return;
    length_ += snprintf(text_ + length_, sizeof text_ - length_, "%s%s", before, alternate);
    *head_ = '\0';
  }
  const char *finish() {
    strcpy(text_ + length_, kLast);
    return text_;
  }

 private:
  char text_[1024] = {};
  size_t length_ = 0;
  char head_[64] = {};
};

// The name of a partition, with "_" for characters that have a meaning in the list.
struct PlainName {
  char text[64];
  explicit PlainName(const char *name) {
    snprintf(text, sizeof text, "%s", name);
    std::replace_if(
        text, text + strlen(text), [](char c) { return strchr(" \t;&=", c); }, '_');
  }
};

void board_get_alt_info_mmc(int dev, List *list) {
  mmc *card = init_mmc_device(dev, false);
  blk_desc *disk = card ? mmc_get_blk_desc(card) : nullptr;
  if (!disk) return;
  const char *name = blk_get_uclass_name(disk->uclass_id);
  int number = disk->devnum;
  char device[12];
  snprintf(device, sizeof device, "%d", number);
  list->begin_group(name, device);
  if (!(card->version & SD_VERSION_SD) && card->capacity_boot) {
    u64 blocks = card->capacity_boot / disk->blksz;
    for (int boot : {1, 2}) list->add("%s%d_boot%d raw 0x0 0x%llx mmcpart %d", name, number, boot, blocks, boot);
  }
  // If the table can't be read, the list simply has no partitions of this card.
  (void)for_each_partition(disk, [&](int part, const disk_partition &info) {
    list->add("%s%d_%s part %d %d", name, number, PlainName{reinterpret_cast<const char *>(info.name)}.text, number,
              part);
    return true;
  });
}

void add_flash_memories(List *list) {
  mtd_probe_devices();
  for (const mtd_info &flash : mtd_devices()) {
    if (mtd_is_partition(&flash)) continue;
    list->begin_group("mtd", flash.name);
    list->add("%s raw 0x0 0x%llx", flash.name, flash.size);
    int number = 0;
    for (const mtd_info &partition : list_range<&mtd_info::node>(&flash.partitions))
      list->add("%s_%s part %d", flash.name, PlainName{partition.name}.text, ++number);
  }
}

}  // namespace

void set_dfu_alt_info(const char *, const char *) {
  if (env_get("dfu_alt_info")) return;
  List list;
  for (int dev : {0, 1}) board_get_alt_info_mmc(dev, &list);
  add_flash_memories(&list);
  env_set("dfu_alt_info", list.finish());
  puts("DFU alt info setting: done\n");
}

}  // namespace tarn
