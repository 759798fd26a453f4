// The environment on an SD card or eMMC: two copies at the end of a partition made for them, or at fixed offsets.
#include "drivers/mmc/mmc.h"

#include <algorithm>
#include <cstring>
#include <expected>
#include <string_view>

#include "board/board.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/gpt.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "env_private.h"
#include "fs/fs.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "lib/text/uuid.h"
#include "storage/place.h"

namespace tarn {
namespace {

constexpr char kPartitionType[] = "3de21764-95bd-54bd-a5c3-4abe786f38a8";

struct FixedPlace {
  const char *property;
  int offset;  // negative: from the end of the device
};
constexpr FixedPlace kFixedPlaces[] = {{"q-tarn,mmc-env-offset", 0x480000},
                                       {"q-tarn,mmc-env-offset-redundant", 0x4c0000}};

struct EnvironmentCard {
  mmc *card = nullptr;
  blk_desc *desc = nullptr;

  storage::DiskArea place(lbaint_t start) const { return {desc, start, blocks()}; }
  lbaint_t blocks() const { return (kEnvironmentSize + desc->blksz - 1) / desc->blksz; }
};

// Returns null, or the reason for a failure.
const char *init_mmc_for_env(EnvironmentCard *device) {
  int number = mmc_get_env_dev();
  device->card = find_mmc_device(number) ? init_mmc_device(number, false) : nullptr;
  if (!device->card) return "No MMC card found";
  udevice *bdev;
  if (blk_get_from_parent(device->card->dev, &bdev)) return "No block device";
  device->desc = blk_area(uclass_plat<blk_desc>(bdev), 0);
  if (device->desc) return nullptr;
  printf("MMC partition switch failed\n");
  return "MMC partition switch failed";
}

// --- Where the copies are ---

// Returns the first partition that `wanted` accepts, -ENOENT if there is none, or another error if the partitions can't
// be read.
template <class Predicate>
std::expected<disk_partition, int> find_partition(blk_desc *desc, Predicate wanted) {
  std::expected<disk_partition, int> found = std::unexpected{-ENOENT};
  int error = for_each_partition(desc, [&](int, const disk_partition &info) {
    if (wanted(info)) found = info;
    return !found;
  });
  if (!found && error) return std::unexpected{error};
  return found;
}

std::expected<disk_partition, int> find_environment_partition(blk_desc *desc) {
  if (const char *name = ofnode_conf_read_str("q-tarn,mmc-env-partition")) {
    auto named = find_partition(desc, [&](auto &part) { return !strncmp(part.name, name, sizeof part.name - 1); });
    if (named || named.error() != -ENOENT) return named;
  }
  return find_partition(desc, [](auto &part) { return !strcasecmp(part.type_guid, kPartitionType); });
}

struct Places {
  lbaint_t start[2];
  bool reserved;  // for the environment, by the card's partition table or by the device tree
};

// These return the first block of a copy, or a negative number if there is no valid position for it.
s64 place_in_partition(const EnvironmentCard &device, const disk_partition &part, int copy) {
  lbaint_t from_end = lbaint_t(copy + 1) * device.blocks();
  return from_end <= part.size ? s64(part.start + part.size - from_end) : -1;
}

s64 fixed_place(const EnvironmentCard &device, int copy) {
  s64 offset = ofnode_conf_read_int(kFixedPlaces[copy].property, kFixedPlaces[copy].offset);
  if (offset == -1) return -1;
  if (offset < 0) offset += s64(device.card->capacity_user);
  return offset < 0 ? -1 : s64((offset + device.desc->blksz - 1) / device.desc->blksz);
}

int mmc_get_env_addr(const EnvironmentCard &device, Places *places) {
  auto part = find_environment_partition(device.desc);
  if (!part && part.error() != -ENOENT) return part.error();
  for (int copy = 0; copy < 2; copy++) {
    s64 start = part ? place_in_partition(device, *part, copy) : fixed_place(device, copy);
    if (start < 0 || u64(start) + device.blocks() > device.desc->lba) {
      printf("Invalid ENV offset in MMC, copy=%d\n", copy);
      return -ENOENT;
    }
    places->start[copy] = lbaint_t(start);
  }
  bool configured = ofnode_read_bool(ofnode_path("/config"), kFixedPlaces[0].property);
  places->reserved = part.has_value() || configured;
  return 0;
}

// --- The copies ---

void read_copies(const EnvironmentCard &device, const Places &places, EnvironmentCopies *copies) {
  copies->read([&](int copy, environment_s *block) {
    bool complete = device.place(places.start[copy]).read(0, bytes_at(block, kEnvironmentSize)) == kEnvironmentSize;
    return complete ? 0 : -EIO;
  });
}

// A card whose environment is about to be changed, with its present contents.
struct Target : EnvironmentCard {
  Places places;
  EnvironmentCopies copies;
};

bool is_blank(ByteView bytes) {
  const std::byte first = bytes[0];
  return (first == std::byte{0x00} || first == std::byte{0xff}) &&
         std::ranges::count(bytes, first) == ssize_t(bytes.size());
}

// Whether the checksum is right if the data after the end of the variables is ignored. It was saved as zeros, but a
// power cut may have left older blocks there.
bool has_checksum(const environment_s &block, size_t end) {
  auto saved = EnvironmentCopies::allocate();
  if (!saved) return false;
  *saved = block;
  memset(saved->data + end, 0, ENV_SIZE - end);
  return env_current_copy(saved.get(), nullptr) != ENV_INVALID;
}

// If a power cut interrupted the saving of the variables, no checksum is right. Then settings are recognised by their
// format: they begin with "NAME=", and there are several variables, or the checksum and flags before them are not text.
// This excludes text files, but not what erase_copy() writes.
bool look_like_settings(const environment_s &block, size_t end) {
  auto is_text = [](char c) { return u8(c) >= ' ' || std::string_view{"\t\n\r\x1b"}.contains(c); };
  const std::string_view data{block.data, sizeof block.data},
      in_front{reinterpret_cast<const char *>(&block), offsetof(environment_s, data)};
  const bool is_named = data[data.find_first_of(std::string_view{"=\0 \t\n\r", 6})] == '=';
  const bool has_several = data.find('\0') < end;
  return is_named && (has_several || !std::ranges::all_of(in_front, is_text)) &&
         std::ranges::all_of(data, [&](char c) { return !c || is_text(c); });
}

bool are_settings(const environment_s &block) {
  const size_t end = std::string_view{block.data, sizeof block.data}.find(std::string_view{"\0", 2});
  return end != std::string_view::npos && (has_checksum(block, end) || look_like_settings(block, end));
}

enum class Owner { kNone, kPartition, kUnknown };

// Whether the partition table assigns any of these blocks to a partition. This is unknown if there is no table, or a
// damaged one, as on a card that is smaller than the image written to it.
Owner owner_by_table(blk_desc *desc, lbaint_t start, lbaint_t count) {
  const part_driver *table = part_driver_lookup_type(desc);
  const int type = table ? table->part_type : PART_TYPE_UNKNOWN;
  char guid[UUID_STR_LEN + 1];
  if ((type != PART_TYPE_EFI && type != PART_TYPE_DOS) || (type == PART_TYPE_EFI && get_disk_guid(desc, guid)))
    return Owner::kUnknown;
  bool has_partitions = false, is_taken = false;
  const int error = for_each_partition(desc, [&](int, const disk_partition &part) {
    has_partitions = true;
    is_taken = start < part.start + part.size && part.start < start + count;
    return !is_taken;
  });
  if (is_taken) return Owner::kPartition;
  // A DOS table only counts if it has partitions and doesn't belong to an ISO image: boot sectors of some file systems
  // look like empty tables, and the table of an ISO image may not cover all of it.
  const bool counts = type == PART_TYPE_EFI || (has_partitions && part_driver_get_type(PART_TYPE_ISO)->test(desc));
  return counts && !error ? Owner::kNone : Owner::kUnknown;
}

// Whether the card is unused. All formats, even those that the loader doesn't know, have data near the start or the end
// of a card. An empty DOS table doesn't count as data: unlike in a boot sector, there is no code before it.
bool is_blank_card(blk_desc *desc) {
  constexpr size_t kReach = 128 * KiB, kDosTable = 440, kDosTableEnd = 512;
  const lbaint_t blocks = std::min<lbaint_t>(kReach / desc->blksz, desc->lba);
  const size_t size = blocks * desc->blksz;
  HeapPtr<u8> buffer{static_cast<u8 *>(malloc(size))};
  const ByteSpan bytes = bytes_at(buffer.get(), size);
  auto read = [&](lbaint_t start) { return storage::DiskArea{desc, start, blocks}.read(0, bytes) == s64(size); };
  return buffer && read(0) && is_blank(bytes.first(kDosTable)) && is_blank(bytes.subspan(kDosTableEnd)) &&
         read(desc->lba - blocks) && is_blank(bytes);
}

// Also returns true if the card can't be read.
bool may_hold_file_system(blk_desc *desc) {
  auto volume = fs::open(desc, 0);
  return volume || volume.error() != -ENODATA;
}

// Whether a copy may be overwritten. On a card that was not made for this board, the default offsets may be inside a
// partition or file system, and even a former environment may have been replaced by a file. So the blocks must still
// hold settings, or be unused.
bool may_change(const Target &target, int copy) {
  auto is_own = [&](int i) { return target.copies.readable[i] && are_settings(*target.copies.block[i]); };
  if (target.places.reserved || is_own(copy)) return true;
  const Owner owner = owner_by_table(target.desc, target.places.start[copy], target.blocks());
  if (owner != Owner::kUnknown) return owner == Owner::kNone;
  const bool blank =
      target.copies.readable[copy] && is_blank(bytes_at(target.copies.block[copy].get(), kEnvironmentSize));
  // A blank copy may also be written if the other one holds settings, so that saving goes on working on such a card.
  return blank && (is_blank_card(target.desc) || (is_own(!copy) && !may_hold_file_system(target.desc)));
}

bool prepare_change(Target *target) {
  if (const char *error = init_mmc_for_env(target)) {
    printf("%s\n", error);
    return false;
  }
  // Read the partition table again: the last write to the card may have changed it.
  part_init(target->desc);
  if (!target->copies || mmc_get_env_addr(*target, &target->places)) return false;
  read_copies(*target, target->places, &target->copies);
  if (may_change(*target, 0) && may_change(*target, 1)) return true;
  printf("No partition for the environment, and its default location may contain other data\n");
  return false;
}

// --- Hooks ---

int load_from_card() {
  EnvironmentCard device;
  if (const char *error = init_mmc_for_env(&device)) {
    env_set_default(error, 0);
    return -EIO;
  }
  Places places;
  EnvironmentCopies copies;
  if (!copies || mmc_get_env_addr(device, &places)) {
    env_set_default(nullptr, 0);
    return -EIO;
  }
  read_copies(device, places, &copies);
  return copies.import();
}

int env_mmc_load() {
  mmc_initialize(nullptr);
  return load_from_card();
}

int env_mmc_save() {
  Target target;
  if (!prepare_change(&target) || !target.copies.find_current()) return 1;
  bool second = EnvironmentCopies::saves_to_second();
  environment_s *block = target.copies.block[second].get();
  if (int ret = env_export(block)) return ret;
  printf("Writing to %sMMC(%d)... ", second ? "redundant " : "", target.desc->devnum);
  if (target.place(target.places.start[second]).write_all(bytes_at(block, kEnvironmentSize))) {
    printf("failed\n");
    return 1;
  }
  EnvironmentCopies::saved(second);
  return 0;
}

// Overwrites a copy with a mark, so that may_change() still recognises its blocks, even if the power fails meanwhile.
bool erase_copy(const Target &target, lbaint_t start) {
  auto mark = EnvironmentCopies::allocate();
  if (!mark) return false;
  strcpy(mark->data, "erased=yes");
  const bool good = !target.place(start).write_all(bytes_at(mark.get(), kEnvironmentSize));
  printf("%d blocks erased at 0x%x: %s\n", good ? int(target.blocks()) : 0, uint(start), good ? "OK" : "ERROR");
  return good;
}

int env_mmc_erase() {
  Target target;
  if (!prepare_change(&target)) return 1;
  printf("\n");
  bool good = true;
  for (lbaint_t start : target.places.start) good &= erase_copy(target, start);
  return good ? 0 : 1;
}

}  // namespace

ENV_DRIVER(mmc) = {
    .name = "MMC",
    .location = ENVL_MMC,
    .load = env_mmc_load,
    .save = env_mmc_save,
    .erase = env_mmc_erase,
};

}  // namespace tarn
