// See gpt_partition_list.h.
#include "gpt_partition_list.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "common/text/format.h"
#include "drivers/block/partitions/gpt.h"
#include "drivers/rng/random_uuid.h"
#include "env/env.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kLongestText = 15281;

// Removes the part of `text` up to the separator, and returns it.
std::string_view cut(std::string_view *text, char separator) {
  size_t end = std::min(text->find(separator), text->size());
  std::string_view part = text->substr(0, end);
  text->remove_prefix(std::min(end + 1, text->size()));
  return part;
}

std::optional<std::string_view> find_value(std::string_view pieces, std::string_view key) {
  while (!pieces.empty()) {
    std::string_view piece = cut(&pieces, ',');
    if (piece.starts_with(key) && piece.substr(key.size()).starts_with('=')) return piece.substr(key.size() + 1);
  }
  return {};
}

bool has_piece(std::string_view pieces, std::string_view wanted) {
  while (!pieces.empty())
    if (cut(&pieces, ',') == wanted) return true;
  return false;
}

// Stores a value. "${name}" means the value of that variable, which gets a new GUID if it is unset. Returns false if
// the value is too long or the variable can't be set.
template <size_t Size>
bool store(std::string_view value, char (&out)[Size]) {
  char name[64];
  if (value.size() >= 4 && value.starts_with("${") && value.ends_with('}')) {
    value = value.substr(2, value.size() - 3);
    if (value.size() >= sizeof name) return false;
    name[value.copy(name, sizeof name)] = '\0';
    if (!env_get(name)) {
      char guid[UUID_STR_LEN + 1];
      gen_rand_uuid_str(guid, UUID_STR_FORMAT_GUID);
      if (env_set(name, guid)) return false;
    }
    const char *content = env_get(name);
    if (!content) return false;
    value = content;
  }
  if (value.size() >= Size) return false;
  out[value.copy(out, Size)] = '\0';
  return true;
}

// Converts a number of bytes to whole blocks.
bool store_blocks(const blk_desc *desc, const char *text, lbaint_t *blocks) {
  char *end;
  if (!*text) return false;
  *blocks = ustrtoull(text, &end, 0) / desc->blksz;
  return !*end;
}

bool parse_partition(const blk_desc *desc, std::string_view pieces, bool last, disk_partition *partition) {
  auto name = find_value(pieces, "name"), size = find_value(pieces, "size"), start = find_value(pieces, "start");
  auto uuid = find_value(pieces, "uuid"), type = find_value(pieces, "type");
  char number[64];
  if (!name || !store(*name, partition->name) || !size || !store(*size, number)) return false;
  // Only the last partition can get the rest of the disk.
  bool rest = !strcmp(number, "-") || !strcmp(number, "0");
  if (rest ? !last : !store_blocks(desc, number, &partition->size) || !partition->size) return false;
  if (start && (!store(*start, number) || !store_blocks(desc, number, &partition->start))) return false;
  if (type && !store(*type, partition->type_guid)) return false;
  if (has_piece(pieces, "bootable")) partition->bootable = PART_BOOTABLE;
  if (uuid) return store(*uuid, partition->uuid);
  gen_rand_uuid_str(partition->uuid, UUID_STR_FORMAT_GUID);
  return true;
}

}  // namespace

int parse_partition_list(const blk_desc *desc, const char *text, PartitionList *list) {
  if (!text || !*text) return -ENODATA;
  std::string_view items{text, strnlen(text, kLongestText)};
  if (auto disk = find_value(items, "uuid_disk")) {
    if (!store(cut(&*disk, ';'), list->disk_guid)) return -EINVAL;
    cut(&items, ';');
  } else {
    gen_rand_uuid_str(list->disk_guid, UUID_STR_FORMAT_GUID);
  }
  if (items.ends_with(';')) items.remove_suffix(1);
  if (items.empty()) return -EINVAL;

  list->count = 1 + std::ranges::count(items, ';');
  if (list->count > GPT_ENTRY_NUMBERS) return -E2BIG;
  list->partitions = HeapPtr<disk_partition>::zeroed(list->count);
  if (!list->partitions) return -ENOMEM;
  for (int i = 0; i < list->count; ++i)
    if (!parse_partition(desc, cut(&items, ';'), i == list->count - 1, &list->partitions[i])) return -EINVAL;
  return 0;
}

}  // namespace tarn
