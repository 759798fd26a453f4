// What the allocator asks of the map.
#pragma once

#include "lib/types.h"

namespace tarn {

// The highest free place that ends at or below `max_addr`; 0 when there is none.
u64 efi_find_free_memory(u64 length, u64 max_addr);
// Whether the address belongs to known memory that is in use, or to free memory.
[[nodiscard]] bool efi_check_allocated(u64 address, bool must_be_allocated);

}  // namespace tarn
