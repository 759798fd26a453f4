// Adding, changing and removing directory entries. Each change takes effect by writing a single sector.
#pragma once

#include "fs/fat/directory.h"

namespace tarn {

// Replaces the record of an entry.
[[nodiscard]] int update_entry(const FatVolume &volume, const FatDirectoryEntry &entry);
// Adds an entry for `name`, with a long name if it needs one.
[[nodiscard]] int add_entry(const FatVolume &volume, AllocationTable &table, const dir_entry &directory,
                            std::string_view name, dir_entry record);
[[nodiscard]] int remove_entry(const FatVolume &volume, const FatDirectoryEntry &entry);

}  // namespace tarn
