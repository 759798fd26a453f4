// Writes the records of directory entries, and enlarges directories that are full.
#include "fs/fat/directory_change.h"

#include <algorithm>

#include "common/console/log.h"
#include "fs/fat/chain.h"
#include "fs/fat/names.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int write_failed() {
  log_err(LOGC_FS, "Error: writing directory entry\n");
  return -EIO;
}

// How many of the records are in the same sector as the first one.
size_t in_first_sector(std::span<const RecordPlace> places) {
  auto elsewhere = [&](const RecordPlace &place) { return place.sector != places[0].sector; };
  return size_t(std::ranges::find_if(places, elsewhere) - places.begin());
}

// Writes the records sector by sector, in their order.
int write_records(const FatVolume &volume, std::span<const RecordPlace> places, const dir_entry *records) {
  HeapPtr<u8> sector = allocate_blocks(volume.device, 1);
  if (!sector) return -ENOMEM;
  while (!places.empty()) {
    size_t count = in_first_sector(places);
    if (!volume.read(places[0].sector, 0, volume.sector_size, sector.get())) return write_failed();
    for (size_t i = 0; i < count; ++i) memcpy(&sector[places[i].offset], records++, sizeof(dir_entry));
    if (!volume.write(places[0].sector, 1, sector.get())) return write_failed();
    places = places.subspan(count);
  }
  return 0;
}

// Appends an empty cluster to a directory.
int grow_directory(const FatVolume &volume, AllocationTable &table, u32 last_cluster) {
  if (!last_cluster) return -ENOSPC;
  HeapPtr<u8> zeros = allocate_blocks(volume.device, volume.cluster_sectors);
  if (!zeros) return -ENOMEM;
  auto cluster = allocate_chain(volume, table, 1);
  if (!cluster) return cluster.error();
  memset(zeros.get(), 0, volume.cluster_size);
  if (!volume.write(volume.sector_of(*cluster), volume.cluster_sectors, zeros.get())) {
    (void)release_chain(volume, table, *cluster);  // the first error counts; lost clusters are harmless
    return write_failed();
  }
  if (int error = table.set(last_cluster, *cluster)) return error;
  return table.flush();
}

// Finds contiguous unused records. Enlarges the directory if there are too few.
int find_places(const FatVolume &volume, AllocationTable &table, const dir_entry &directory,
                std::span<RecordPlace> places) {
  for (;;) {
    DirectoryReader reader{volume, table, first_cluster(volume, directory)};
    const dir_entry *record;
    size_t found = 0;
    int error;
    while (found < places.size() && !(error = reader.next_record(record, places[found]))) {
      u8 first = record->nameext.name[0];
      found = first == kEndOfDirectory || first == kDeletedEntry ? found + 1 : 0;
    }
    if (found == places.size()) return 0;
    if (error != -ENOENT) return error;
    if (reader.is_longest()) return -ENOSPC;
    if (int failed = grow_directory(volume, table, reader.last_cluster())) return failed;
  }
}

dir_entry make_slot(std::string_view name, uint number, u8 checksum) {
  std::string_view part = name.substr((number - 1) * kSlotCharacters);
  auto character = [&](size_t i) { return i < part.size() ? u8(part[i]) : i == part.size() ? 0 : 0xffff; };
  dir_slot slot{};
  slot.id = u8(number | (part.size() <= kSlotCharacters ? kLastSlot : 0));
  slot.attr = ATTR_VFAT;
  slot.alias_checksum = checksum;
  for (size_t i = 0; i < 5; ++i) slot.name0_4[i] = u16(character(i));
  for (size_t i = 0; i < 6; ++i) slot.name5_10[i] = u16(character(5 + i));
  for (size_t i = 0; i < 2; ++i) slot.name11_12[i] = u16(character(11 + i));
  return std::bit_cast<dir_entry>(slot);
}

}  // namespace

int update_entry(const FatVolume &volume, const FatDirectoryEntry &entry) {
  return write_records(volume, std::span{entry.places}.subspan(entry.place_count - 1, 1), &entry.record);
}

// The entry itself is written last: without it, the slots have no effect.
int add_entry(const FatVolume &volume, AllocationTable &table, const dir_entry &directory, std::string_view name,
              dir_entry record) {
  auto alias = make_short_name(volume, table, directory, name);
  if (!alias) return alias.error();
  record.nameext = alias->name;
  uint slots = alias->sufficient ? 0 : uint((name.size() + kSlotCharacters - 1) / kSlotCharacters);

  RecordPlace places[kMostSlots + 1];
  auto used = std::span{places}.first(slots + 1);
  if (int error = find_places(volume, table, directory, used)) return error;
  dir_entry records[kMostSlots + 1];
  for (uint i = 0; i < slots; ++i) records[i] = make_slot(name, slots - i, alias_checksum(alias->name));
  records[slots] = record;
  return write_records(volume, used, records);
}

// The entry itself is deleted first: if only its long name were gone, it would still exist under the short one.
int remove_entry(const FatVolume &volume, const FatDirectoryEntry &entry) {
  dir_entry deleted[kMostSlots + 1]{};
  for (dir_entry &record : deleted) record.nameext.name[0] = kDeletedEntry;
  auto places = std::span{entry.places}.first(entry.place_count);
  auto beside = std::ranges::find(places, places.back().sector, &RecordPlace::sector);
  size_t before = size_t(beside - places.begin());
  if (int error = write_records(volume, places.subspan(before), deleted)) return error;
  return write_records(volume, places.first(before), deleted);
}

}  // namespace tarn
