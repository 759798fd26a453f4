// The handles of a device-tree node and of a whole tree. They work on the flat tree (a blob, read in place) before
// relocation and on the live tree (linked records) after it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct device_node;

using fdt_addr_t = u64;
using fdt_size_t = u64;
constexpr fdt_addr_t FDT_ADDR_T_NONE = ~0ull;
constexpr fdt_size_t FDT_SIZE_T_NONE = ~0ull;

// Live: a node pointer, null when invalid. Flat: the offset in the blob and, in bits 28 to 30, which blob; negative
// when invalid.
union ofnode {
  device_node *np;
  long of_offset;
  friend bool operator==(ofnode a, ofnode b) { return a.of_offset == b.of_offset; }
};

union oftree {
  device_node *np;
  void *fdt;
};

ofnode ofnode_null();
bool ofnode_valid(ofnode node);
bool of_live_active();

}  // namespace tarn
