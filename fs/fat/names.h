// Names for new files: paths taken apart, what a name may look like, and its short form.
#pragma once

#include "fs/fat/directory.h"

namespace tarn {

struct PathParts {
  std::string_view directory;  // may be empty: the root
  std::string_view name;       // trimmed
};
PathParts split_path(std::string_view path);

// Without the blanks and dots that no new name has at its ends.
std::string_view trimmed_name(std::string_view name);

// Prints a message when it cannot be the name of a file.
bool is_legal_name(std::string_view name);

struct ShortName {
  short_name name;
  bool sufficient;  // the name needs no long form
};
// One that no other entry of the directory has.
[[nodiscard]] std::expected<ShortName, int> make_short_name(const FatVolume &volume, AllocationTable &table,
                                                            const dir_entry &directory, std::string_view name);

}  // namespace tarn
