// Prepares the media: erases what the layout says, writes partition tables, and copies boot images.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/dma/dma.h"
#include "common/text/format.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/block/partitions/gpt.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/mtd.h"
#include "drivers/rng/random_uuid.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "lib/text/uuid.h"
#include "memory_map/ram.h"
#include "storage/place.h"

namespace tarn {
namespace {

// --- Erasing ---

int erase_on_card(const vexaprog_part_t &part) {
  blk_desc *disk = mmc_get_blk_desc(part.dev->mmc);
  printf("on mmc %d: ", part.dev_id);
  blk_desc *area = blk_area(disk, part.is_boot_area() ? part.boot_area() : 0);
  int error = area ? storage::DiskArea{area, part.addr / disk->blksz, part.size / disk->blksz}.erase() : -ENODEV;
  if (error) vexaprog_error("%s (0x%x): MMC erase failed", part.name, part.id);
  return error;
}

int erase_on_flash(const vexaprog_part_t &part) {
  printf("on %s: ", part.dev->mtd->name);
  int error = storage::FlashArea{part.dev->mtd, part.addr, part.size}.erase();
  if (error) vexaprog_error("%s (0x%x): MTD erase commands failed (%s)", part.name, part.id, part.dev->mtd->name);
  return error;
}

// Only clears memory that may be written to: the running loader is in RAM, too.
int erase_in_memory(const vexaprog_part_t &part) {
  puts("on ram: ");
  memset(reinterpret_cast<void *>(part.addr), 0, std::min<u64>(part.size, writable_memory_at(part.addr)));
  return 0;
}

int part_delete(const vexaprog_part_t &part) {
  printf("Erasing %s ", part.name);
  int error;
  switch (part.target) {
    case VEXAPROG_MMC: error = erase_on_card(part); break;
    case VEXAPROG_NAND:
    case VEXAPROG_NOR:
    case VEXAPROG_SPI_NAND: error = erase_on_flash(part); break;
    case VEXAPROG_RAM: error = erase_in_memory(part); break;
    default: vexaprog_error("%s (0x%x): erase invalid", part.name, part.id); return -EINVAL;
  }
  if (!error) puts("done\n");
  return error;
}

int erase_parts(vexaprog_data *data, bool whole_devices) {
  for (int i = 0; i < data->layout.count; i++) {
    const vexaprog_part_t &part = data->layout.parts[size_t(i)];
    if (part.target == VEXAPROG_NONE || !part.to_be_erased() || (part.part_type == RAW_IMAGE) != whole_devices)
      continue;
    if (int error = part_delete(part)) return error;
  }
  return 0;
}

// --- Partition tables ---

constexpr const char *kTypes[] = {
    // by vexaprog_part_type
    "8DA63339-0007-60C0-C436-083AC8230908",
    "19D5DF83-11B0-457B-BE2C-7559C13142A5",
    "8a7a84a0-8387-40f6-ab41-a8b9a5a60d23",
    "q-tarn-env",
    "linux",
    "linux",
    "system",
};

// Partitions that other programs find by these UUIDs.
struct KnownPartition {
  vexaprog_part_type type;
  const char *name, *uuid;
};
constexpr KnownPartition kKnownPartitions[] = {
    {PART_FIP, "fip-a", "4fd84c93-54ef-463f-a7ef-ae25ff887087"},
    {PART_FIP, "fip-b", "09c54952-d5bf-45af-acee-335303766fb3"},
    {PART_FWU_MDATA, "metadata1", "5f91c128-e120-48d7-bb64-9fa9aed4c7e3"},
    {PART_FWU_MDATA, "metadata2", "f469f981-5985-4206-8fb3-839956035a65"},
};
// The UUID by which the default environment finds the root file system on this card, or null if it has none for the
// card.
const char *root_uuid(u8 card) {
  char variable[16];
  snprintf(variable, sizeof variable, "uuidrootmmc%d", card);
  return env_get_default(variable);
}

const char *known_uuid(const vexaprog_part_t &part, bool *root_seen) {
  for (const KnownPartition &known : kKnownPartitions)
    if (part.part_type == known.type && !strcmp(part.name, known.name)) return known.uuid;
  bool root = !strcmp(part.name, "rootfs") || !strcmp(part.name, "rootafs");
  return root && !std::exchange(*root_seen, true) ? root_uuid(part.dev_id) : nullptr;
}

// Whether a name has no special characters: names are inserted into commands and lists of alternates later.
bool is_plain_name(const char *name) {
  for (; *name; name++)
    if (u8(*name) < ' ' || strchr("\"\\$;,", *name)) return false;
  return true;
}

disk_partition table_entry(const vexaprog_part_t &part, ulong block_size, bool *root_seen) {
  disk_partition entry = {.start = part.addr / block_size, .size = part.size / block_size, .blksz = block_size};
  strlcpy(entry.name, part.name, sizeof entry.name);
  strlcpy(entry.type_guid, kTypes[part.part_type], sizeof entry.type_guid);
  if (part.part_type == PART_SYSTEM) entry.bootable = PART_BOOTABLE;
  if (const char *uuid = known_uuid(part, root_seen)) strlcpy(entry.uuid, uuid, sizeof entry.uuid);
  else gen_rand_uuid_str(entry.uuid, UUID_STR_FORMAT_GUID);
  return entry;
}

int write_table(vexaprog_data *data, const vexaprog_dev_t &dev) {
  blk_desc *disk = mmc_get_blk_desc(dev.mmc);
  auto entries = HeapPtr<disk_partition>::zeroed(GPT_ENTRY_NUMBERS);
  if (!entries) return -ENOMEM;
  int count = 0;
  bool root_seen = false;
  for (s16 number = 1;; number++) {  // in the order on the card
    const vexaprog_part_t *parts = data->layout.parts.get(), *end = parts + data->layout.count;
    const vexaprog_part_t *part = std::find_if(parts, end, [&](const vexaprog_part_t &candidate) {
      return candidate.dev == &dev && candidate.part_id == number;
    });
    if (part == end) break;
    if (count == GPT_ENTRY_NUMBERS || !is_plain_name(part->name)) return -EINVAL;
    entries[size_t(count++)] = table_entry(*part, disk->blksz, &root_seen);
  }
  if (!count) return 0;
  char disk_guid[UUID_STR_LEN + 1];
  gen_rand_uuid_str(disk_guid, UUID_STR_FORMAT_GUID);
  return gpt_restore(disk, disk_guid, entries.get(), count);
}

int write_tables(vexaprog_data *data) {
  for (const vexaprog_dev_t &dev : std::span{data->dev, size_t(data->dev_nb)}) {
    if (dev.target != VEXAPROG_MMC || !dev.full_update) continue;
    printf("partitions on mmc%d: ", dev.dev_id);
    if (int error = write_table(data, dev)) {
      char device[8];
      snprintf(device, sizeof device, "mmc%d", dev.dev_id);
      vexaprog_error("GPT partitionning fail: %s", device);
      return error;
    }
    puts("done\n");
  }
  return 0;
}

}  // namespace

int vexaprog_write_partitions(vexaprog_data *data) {
  if (int error = erase_parts(data, true)) return error;
  if (int error = write_tables(data)) return error;
  return erase_parts(data, false);
}

int vexaprog_copy_fsbl(const vexaprog_part_t &part) {
  storage::FlashArea area{part.dev->mtd, part.addr, part.size};
  auto start = dma_buffer<std::byte>(kLongestHeader);
  if (!start) return -ENOMEM;
  if (area.read(0, {start.get(), kLongestHeader}) != s64{kLongestHeader}) return -EIO;
  image_header_s header = vexaprog_header_check({start.get(), kLongestHeader});
  if (header.type != HEADER_VEXA_V1 && header.type != HEADER_VEXA_V2) return -EINVAL;
  u64 length = align_up(header.length + header.image_length, u64{part.dev->erase_size});
  if (length > part.size / u64(part.bin_nb)) return -ENOSPC;
  auto image = dma_buffer<std::byte>(length);
  if (!image) return -ENOMEM;
  if (area.read(0, {image.get(), length}) != s64(length)) return -EIO;
  for (int copy = 1; copy < part.bin_nb; copy++)
    if (int error = area.write(u64(copy) * length, {image.get(), length})) return error;
  return 0;
}

void vexaprog_select_boot_area(const vexaprog_part_t &part) {
  mmc *card = part.dev->mmc;
  if (!mmc_set_boot_bus_width(card, 0, 0, 0) && !mmc_set_part_conf(card, 1, u8(part.boot_area()), 0)) return;
  char commands[64];
  snprintf(commands, sizeof commands, "mmc bootbus %d 0 0 0; mmc partconf %d 1 %d 0", part.dev_id, part.dev_id,
           part.boot_area());
  vexaprog_error("commands '%s' failed", commands);
}

}  // namespace tarn
