// Names for new files: splitting paths, checking names, and making short names.
#pragma once

#include "fs/fat/directory.h"

namespace tarn {

struct PathParts {
  std::string_view directory;  // may be empty: the root
  std::string_view name;       // trimmed
};
PathParts split_path(std::string_view path);

// Removes leading blanks, and trailing blanks and dots: names of new files have none.
std::string_view trimmed_name(std::string_view name);

// Prints a message if the name isn't allowed.
bool is_legal_name(std::string_view name);

struct ShortName {
  short_name name;
  bool sufficient;  // the name needs no long form
};
// Makes a short name that no other entry of the directory has.
[[nodiscard]] std::expected<ShortName, int> make_short_name(const FatVolume &volume, AllocationTable &table,
                                                            const dir_entry &directory, std::string_view name);

}  // namespace tarn
