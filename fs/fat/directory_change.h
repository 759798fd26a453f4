// Adding, changing and removing directory entries, so that each change takes effect with the writing of one sector.
#pragma once

#include "fs/fat/directory.h"

namespace tarn {

// Replaces the record of an entry.
[[nodiscard]] int update_entry(const FatVolume &volume, const FatDirectoryEntry &entry);
// Makes an entry for `name`, with the long form that it needs.
[[nodiscard]] int add_entry(const FatVolume &volume, AllocationTable &table, const dir_entry &directory,
                            std::string_view name, dir_entry record);
[[nodiscard]] int remove_entry(const FatVolume &volume, const FatDirectoryEntry &entry);

}  // namespace tarn
