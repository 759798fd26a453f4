// Reading directories.
#include "fs/fat/directory.h"

#include <algorithm>

#include "fs/fat/names.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr std::string_view kSeparators = "/\\";

size_t copy_trimmed(char *to, std::span<const u8> from, bool lower) {
  size_t length = 0;
  for (size_t i = 0; i < from.size() && from[i]; ++i) {
    to[i] = lower ? lower_case(char(from[i])) : char(from[i]);
    if (from[i] != ' ') length = i + 1;
  }
  return length;
}

void short_name_text(const dir_entry &record, char (&text)[14]) {
  size_t length = copy_trimmed(text, record.nameext.name, record.lcase & CASE_LOWER_BASE);
  if (u8(text[0]) == kEscapedE5) text[0] = char(kDeletedEntry);
  text[length] = '.';
  size_t extension = copy_trimmed(text + length + 1, record.nameext.ext, record.lcase & CASE_LOWER_EXT);
  text[extension ? length + 1 + extension : length] = 0;
}

}  // namespace

char lower_case(char c) {
  u8 code = u8(c);
  bool upper = (code >= 'A' && code <= 'Z') || (code >= 0xc0 && code <= 0xde && code != 0xd7);
  return char(upper ? code + 32 : code);
}

bool equal_names(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower_case, lower_case);
}

// Assembles a long name from its slots, which come in descending order. The name is dropped if they don't belong
// together or to the entry: old tools leave slots of deleted entries.
class DirectoryReader::LongName {
 public:
  explicit LongName(FatDirectoryEntry &entry) : entry_{entry} { drop(); }

  void drop() {
    missing_ = 0;
    entry_.place_count = 0;
    entry_.long_name[0] = 0;
    entry_.approximate = false;
  }

  void add(const dir_slot &slot, const RecordPlace &place) {
    uint number = slot.id & (kLastSlot - 1);
    if (slot.id & kLastSlot) {
      drop();
      if (!number || number > kMostSlots) return;
      checksum_ = slot.alias_checksum;
      entry_.long_name[kLongestName] = 0;
    } else if (number != missing_ - 1 || !number || slot.alias_checksum != checksum_) {
      return drop();
    }
    missing_ = number;
    entry_.places[entry_.place_count++] = place;
    char *to = entry_.long_name + (number - 1) * kSlotCharacters;
    bool last = slot.id & kLastSlot;
    if (!put(to, slot.name0_4) || !put(to, slot.name5_10) || !put(to, slot.name11_12)) {
      if (!last) drop();
    } else if (last && to <= entry_.long_name + kLongestName) {
      *to = 0;
    }
  }

  void finish(const dir_entry &record) {
    if (missing_ != 1 || alias_checksum(record.nameext) != checksum_) drop();
  }

 private:
  // Returns false at the end of the name.
  bool put(char *&to, std::span<const le16> characters) {
    for (u16 character : characters) {
      if (to >= entry_.long_name + kLongestName) {
        if (character) drop();
        return false;
      }
      *to = char(character);
      if (!character) return false;
      if (character > 0xff) {
        entry_.approximate = true;
        if (!*to) *to = '?';
      }
      ++to;
    }
    return true;
  }

  FatDirectoryEntry &entry_;
  uint missing_ = 0;  // the number of the slot read last
  u8 checksum_ = 0;
};

DirectoryReader::DirectoryReader(const FatVolume &volume, AllocationTable &table, u32 start)
    : volume_{volume}, table_{table}, next_cluster_{start ? start : volume.root_cluster} {
  if (next_cluster_) return;
  next_sector_ = volume.root_start;
  sectors_left_ = volume.root_length;
}

int DirectoryReader::next_extent() {
  if (!next_cluster_) return -ENOENT;
  if (!volume_.is_cluster(next_cluster_)) return -EIO;
  auto run = table_.run(next_cluster_, kMostRecords * sizeof(dir_entry) / volume_.sector_size);
  if (!run) return -EIO;  // not -EBADMSG, which would mean that the files in it are lost
  next_sector_ = volume_.sector_of(run->first);
  sectors_left_ = run->length * volume_.cluster_sectors;
  last_cluster_ = run->first + run->length - 1;
  next_cluster_ = run->next;
  return 0;
}

int DirectoryReader::next_piece() {
  if (!sectors_left_) {
    if (int error = next_extent()) return error;
  }
  u32 sectors = std::min(sectors_left_, kPieceSize / volume_.sector_size);
  if (!volume_.read(next_sector_, 0, sectors * volume_.sector_size, piece_)) return -EIO;
  sector_ = next_sector_;
  size_ = sectors * volume_.sector_size;
  at_ = 0;
  next_sector_ += sectors;
  sectors_left_ -= sectors;
  return 0;
}

int DirectoryReader::next_record(const dir_entry *&record, RecordPlace &place) {
  if (records_ == kMostRecords) return -ENOENT;
  if (at_ == size_) {
    if (int error = next_piece()) return error;
  }
  record = reinterpret_cast<const dir_entry *>(piece_ + at_);
  place = {sector_ + at_ / volume_.sector_size, at_ % volume_.sector_size};
  at_ += sizeof(dir_entry);
  ++records_;
  return 0;
}

int DirectoryReader::next(FatDirectoryEntry &entry) {
  LongName long_name{entry};
  const dir_entry *record;
  RecordPlace place;
  for (;;) {
    if (int error = next_record(record, place)) return error;
    u8 first = record->nameext.name[0];
    if (first == kEndOfDirectory) return -ENOENT;
    if (first == kDeletedEntry) {
      long_name.drop();
    } else if ((record->attr & ATTR_VFAT) == ATTR_VFAT) {
      long_name.add(*reinterpret_cast<const dir_slot *>(record), place);
    } else if (record->attr & ATTR_VOLUME) {
      long_name.drop();
    } else {
      break;
    }
  }
  long_name.finish(*record);
  entry.places[entry.place_count++] = place;
  entry.record = *record;
  short_name_text(*record, entry.short_name);
  return 0;
}

u32 first_cluster(const FatVolume &volume, const dir_entry &record) {
  return volume.fat_bits == 32 ? u32{record.starthi} << 16 | record.start : u32{record.start};
}

bool is_root(const FatVolume &volume, const dir_entry &directory) {
  u32 start = first_cluster(volume, directory);
  return !start || start == volume.root_cluster;
}

int find_entry(const FatVolume &volume, AllocationTable &table, const dir_entry &directory, std::string_view name,
               Match match, FatDirectoryEntry &entry) {
  DirectoryReader reader{volume, table, first_cluster(volume, directory)};
  FatDirectoryEntry candidate;
  bool found = false;
  int error;
  while (!(error = reader.next(candidate))) {
    bool by_long_name = equal_names(candidate.name(), name);
    if (by_long_name && candidate.approximate) {
      if (match == Match::approximately && !found) {
        entry = candidate;
        found = true;
      }
    } else if (by_long_name || equal_names(candidate.short_name, name)) {
      entry = candidate;
      return 0;
    }
  }
  return error == -ENOENT && found ? 0 : error;
}

std::expected<dir_entry, int> resolve_path(const FatVolume &volume, AllocationTable &table, std::string_view path) {
  dir_entry record{};
  record.attr = ATTR_DIR;
  for (;;) {
    path.remove_prefix(std::min(path.find_first_not_of(kSeparators), path.size()));
    if (path.empty()) return record;
    if (!(record.attr & ATTR_DIR)) return std::unexpected{-ENOENT};
    std::string_view name = path.substr(0, path.find_first_of(kSeparators));
    path.remove_prefix(name.size());
    if (is_root(volume, record) && (name == "." || name == "..")) continue;
    FatDirectoryEntry entry;
    int error = find_entry(volume, table, record, name, Match::approximately, entry);
    // Names are trimmed when files are created: look for the trimmed name, too.
    if (error == -ENOENT && trimmed_name(name) != name)
      error = find_entry(volume, table, record, trimmed_name(name), Match::approximately, entry);
    if (error) return std::unexpected{error};
    record = entry.record;
  }
}

}  // namespace tarn
