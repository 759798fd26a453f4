/*
 * Compares parent and phandle lookups in a flattened device tree with those of libfdt, first while
 * the tree is mapped and then after the map is forgotten. The same checks run in both states,
 * since the map may change the speed of an answer but not the answer.
 */
#include "common/device_tree/flat_tree_map.h"

#include <gtest/gtest.h>
#include <libfdt.h>

#include "device_tree.h"

namespace tarn {
namespace {

TEST(FlatTreeMap, AnswersAsWithoutIt) {
  auto tree = compile_tree(R"(
    interrupts = <&pic>;
    bus { uart@1 { clocks = <&osc>; status = "okay"; compatible = "a,uart"; }; deep { deeper { reg = <1 2 3 4>; }; }; };
    osc: oscillator { clock-frequency = <24000000>; compatible = "fixed-clock"; };
    pic: controller { interrupt-controller; compatible = "a,controller"; };
  )");
  const void *blob = tree.data();
  auto expect_equal = [&] {
    // fdt_next_node() lowers the depth below zero when it leaves the root, which ends the walk.
    for (int node = 0, depth = 0; node >= 0 && depth >= 0; node = fdt_next_node(blob, node, &depth))
      EXPECT_EQ(flat_parent(blob, node), fdt_parent_offset(blob, node)) << fdt_get_name(blob, node, nullptr);
    // Includes the invalid phandle 0 and repeats, so that an earlier lookup can't spoil a later
    // one.
    for (u32 phandle : {0, 1, 2, 1, 1, 3, 0})
      EXPECT_EQ(flat_node_by_phandle(blob, phandle), fdt_node_offset_by_phandle(blob, phandle)) << phandle;
    // Offset 2 is not on a 4-byte tag boundary, so both functions must return the same error.
    EXPECT_EQ(flat_parent(blob, 2), fdt_parent_offset(blob, 2)) << "not a node";
  };
  map_flat_tree(blob);
  expect_equal();
  forget_flat_tree_map();
  expect_equal();
}

}  // namespace
}  // namespace tarn
