/*
 * Checks the flat tree lookups against the libfdt calls for the same purpose, first with the tree
 * mapped and again after the map has been forgotten, so both ways must give the same offsets,
 * pointers and lengths. A second test maps trees with one damaged byte and makes lookups without
 * comparing the results, so only a crash or a sanitizer's report makes it fail.
 */
#include "devicetree/flat_tree_map.h"

#include <gtest/gtest.h>
#include <libfdt.h>

#include "device_tree.h"

namespace tarn {
namespace {

TEST(FlatTreeMap, ReturnsTheSameResultsAsLibfdt) {
  auto tree = compile_tree(R"(
    interrupts = <&pic>;
    bus { uart@1 { clocks = <&osc>; status = "okay"; compatible = "a,uart"; }; deep { deeper { reg = <1 2 3 4>; }; }; };
    osc: oscillator { clock-frequency = <24000000>; compatible = "fixed-clock"; };
    pic: controller { interrupt-controller; compatible = "a,controller"; };
  )");
  const void *blob = tree.data();
  auto expect_equal = [&] {
    for (int node = 0, depth = 0; node >= 0 && depth >= 0; node = fdt_next_node(blob, node, &depth)) {
      SCOPED_TRACE(fdt_get_name(blob, node, nullptr));
      EXPECT_EQ(flat_parent(blob, node), fdt_parent_offset(blob, node));
      EXPECT_EQ(flat_phandle(blob, node), fdt_get_phandle(blob, node));
      EXPECT_EQ(flat_first_subnode(blob, node), fdt_first_subnode(blob, node));
      EXPECT_EQ(flat_next_subnode(blob, node), fdt_next_subnode(blob, node));
      for (const char *name : {"compatible", "status", "reg", "interrupt-controller", "absent", ""}) {
        int length = 0, expected_length = 0;
        EXPECT_EQ(flat_property(blob, node, name, &length), fdt_getprop(blob, node, name, &expected_length)) << name;
        EXPECT_EQ(length, expected_length) << name;
      }
      // One side counts properties by index, the other follows offsets. After the loop, the index
      // equals the number of properties, so asking for it must give null.
      int property = fdt_first_property_offset(blob, node), index = 0;
      for (; property >= 0; property = fdt_next_property_offset(blob, property)) {
        const char *name, *expected_name;
        int length, expected_length;
        EXPECT_EQ(flat_property_at(blob, node, index++, &name, &length),
                  fdt_getprop_by_offset(blob, property, &expected_name, &expected_length));
        EXPECT_STREQ(name, expected_name);
        EXPECT_EQ(length, expected_length);
      }
      const char *name;
      int length;
      EXPECT_EQ(flat_property_at(blob, node, index, &name, &length), nullptr);
    }
    // dtc gives the two referenced nodes the phandles 1 and 2, so 3 belongs to no node. The
    // repetitions would reveal an answer wrongly kept from an earlier call.
    for (u32 phandle : {0, 1, 2, 1, 1, 3, 0})
      EXPECT_EQ(flat_node_by_phandle(blob, phandle), fdt_node_offset_by_phandle(blob, phandle)) << phandle;
    EXPECT_EQ(flat_parent(blob, 2), fdt_parent_offset(blob, 2)) << "not a node";
    for (const char *path : {"/", "", "/bus", "//bus//uart@1/", "/bus/uart", "/bus/uart@", "/bus/uar", "/osc",
                             "/bus/deep/deeper", "/bus/none", "bus"})
      EXPECT_EQ(flat_path(blob, path), fdt_path_offset(blob, path)) << path;
  };
  map_flat_tree(blob);
  expect_equal();
  forget_flat_tree_map();
  expect_equal();
}

TEST(FlatTreeMap, DamagedTreesAreReadWithinBounds) {
  auto tree = compile_tree(R"( status = "okay"; bus { reg = <1>; }; )");
  auto *blob = reinterpret_cast<std::byte *>(tree.data());
  for (uint32_t at = 0; at < fdt_size_dt_struct(blob); at++) {
    std::byte *damaged = blob + fdt_off_dt_struct(blob) + at, old = *damaged;
    for (int value : {0, 1, 2, 3, 9, 0x7f, 0xff}) {
      *damaged = std::byte(value);
      map_flat_tree(blob);
      int length;
      // The root's tag and empty name take 8 bytes and its property 12 + 8, so bus begins at 28.
      // At 4 and 24 there are no nodes.
      for (int node : {0, 4, 24, 28}) flat_property(blob, node, "reg", &length);
      flat_first_subnode(blob, 0);
      forget_flat_tree_map();
    }
    *damaged = old;
  }
}

}  // namespace
}  // namespace tarn
