// Walks through a list of phandles with arguments, such as "clocks = <&osc>, <&pll 3>", in either form of the tree.
#pragma once

#include <optional>
#include <span>

#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {

// `find(phandle)` returns an optional node. With `ask_nodes`, `cells_of(node)` returns the number of arguments that the
// node requires, or nothing if it doesn't define that; otherwise every entry has `cell_count` arguments. Calls
// `take(node, arguments)` for entry number `index`. If `index` is negative, returns the number of entries.
template <class Find, class CellsOf, class Take>
[[nodiscard]] int walk_phandle_list(std::span<const be32> list, bool ask_nodes, int cell_count, int index, Find find,
                                    CellsOf cells_of, Take take) {
  int entry = 0;
  for (size_t at = 0; at < list.size(); entry++) {
    u32 phandle = list[at++];
    if (!phandle) {
      if (entry == index) return -ENOENT;
      continue;
    }
    decltype(find(phandle)) node;
    if (ask_nodes || entry == index) {
      node = find(phandle);
      if (!node) return -EINVAL;
    }
    std::optional<u32> count = ask_nodes ? cells_of(*node) : std::optional<u32>{cell_count};
    if (!count || *count > list.size() - at) return -EINVAL;
    if (entry == index) {
      take(*node, list.subspan(at, *count));
      return 0;
    }
    at += *count;
  }
  return index < 0 ? entry : -ENOENT;
}

}  // namespace tarn
