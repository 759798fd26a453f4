/*
 * Checks property reads, node lookups, phandles, address translation and writes through one node
 * interface, whether the tree behind it is a flat blob or the live tree built from that blob.
 * Global data decides which form is used: while of_root is null, reads go to the flat blob in
 * fdt_blob. The fixtures therefore save the global data, point it at a compiled tree and restore
 * it afterwards. Where the two forms disagree, live() picks the expected value. Other tests call
 * the code of one form directly, and the last one reads randomly damaged blobs in both forms.
 */
#include "devicetree/ofnode.h"

#include <cstring>
#include <random>

#include <gtest/gtest.h>
#include <libfdt.h>
#include <sanitizer/lsan_interface.h>

#include "arch/global_data.h"
#include "common/heap/heap.h"
#include "device_tree.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The expected numbers below are derived from this tree. The first soc range maps 0x0 to
// 0x140000000 for 0x10000 bytes, the second maps 0x20000 to 0x200000000 for 0x1000 bytes, and
// 0x90000 lies in neither. Adding a cell, string or child node here shifts the indices, sizes and
// counts that the tests compare.
constexpr char kBoard[] = R"(
  #address-cells = <2>; #size-cells = <2>;
  aliases { serial0 = "/soc/uart@1000"; serial12 = "/soc/uart@2000"; i2c = "/soc/i2c"; loop = "loop"; };
  chosen { stdout-path = "serial0:115200n8"; };
  config { speed = <7>; name-of-it = "fast"; };
  osc: oscillator { #clock-cells = <0>; };
  pll: pll { #clock-cells = <1>; };
  soc {
    compatible = "simple-bus"; #address-cells = <1>; #size-cells = <1>;
    ranges = <0x0 0x1 0x40000000 0x10000>, <0x20000 0x2 0x0 0x1000>;
    dma-ranges = <0x0 0x0 0x80000000 0x10000000>;
    uart@1000 {
      compatible = "vexa,uart", "Generic-Uart"; reg = <0x1000 0x100>, <0x20010 0x20>; reg-names = "control", "fifo";
      clocks = <&pll 5>, <0>, <&osc>, <&pll 9>; bytes = [01 02 03]; status = "okay"; phy-mode = "rgmii-id"; flag;
      unterminated = [61 62 63]; names = "a", "bc", "d"; q-tarn,dm-pre-reloc;
    };
    uart@2000 { reg = <0x2000 0x100>; status = "ok"; clocks = <&pll>; bootph-all; q-tarn,dm-pre-reloc; };
    outside@90000 { reg = <0x90000 0x100>; };
    i2c { #address-cells = <1>; #size-cells = <0>; sensor@48 { reg = <0x48>; }; };
  };
  closed { #address-cells = <1>; #size-cells = <1>; device@10 { reg = <0x10 4>; }; };)";

// The same tree in both forms: GetParam() is true for the live tree, and false for the flat one.
class OfnodeTest : public testing::TestWithParam<bool> {
 protected:
  // The global data is copied into old_ before the body changes it. Only the live variant builds a
  // tree, from the same blob, so a null of_root is what makes the other variant read the flat
  // form.
  OfnodeTest() : blob_{compile_tree(kBoard, 4096)}, old_{*gd} {
    gd->fdt_blob = blob_.data();
    gd->of_root = nullptr;
    gd->flags = GD_FLG_RELOC;
    oftree_reset();
    if (live()) {
      EXPECT_EQ(of_live_build(blob_.data(), &gd->of_root), 0);
    }
  }
  ~OfnodeTest() override {
    // The root must be freed before the global data is restored, because that overwrites the
    // pointer to it. In the flat variant it is null, and free does nothing.
    free(gd->of_root);
    *gd = old_;
  }
  static bool live() { return GetParam(); }
  static ofnode uart() { return ofnode_path("/soc/uart@1000"); }

  // The global data points into this buffer, so it has to stay in place while the tree is in use.
  // Elements of u64 give the blob the 8-byte alignment that the flat format requires.
  std::vector<u64> blob_;
  global_data old_;
};
INSTANTIATE_TEST_SUITE_P(, OfnodeTest, testing::Bool(), [](const auto &info) { return info.param ? "Live" : "Flat"; });

TEST_P(OfnodeTest, ReadsProperties) {
  ofnode node = uart();
  ASSERT_TRUE(ofnode_valid(node));
  u32 value = 0, pair[2];
  // The index counts cells, not entries: reg holds 0x1000 0x100 0x20010 0x20, so index 2 is the
  // start of the second entry and index 4 is just past the end.
  EXPECT_EQ(ofnode_read_u32_index(node, "reg", 2, &value), 0);
  EXPECT_EQ(value, 0x20010u);
  EXPECT_EQ(ofnode_read_u32_index(node, "reg", 4, &value), -EOVERFLOW);
  EXPECT_EQ(ofnode_read_u32(node, "absent", &value), -EINVAL);
  // Three bytes are too short for one cell, so the default is returned.
  EXPECT_EQ(ofnode_read_u32_default(node, "bytes", 42), 42u);
  EXPECT_EQ(ofnode_read_u32_array(node, "reg", pair, 2), 0);
  EXPECT_EQ(pair[1], 0x100u);
  EXPECT_STREQ(ofnode_read_string(node, "names"), "a");
  // A value must contain a terminating zero byte to be read as a string, which rules out both
  // these bytes and the empty flag.
  EXPECT_EQ(ofnode_read_string(node, "unterminated"), nullptr);
  EXPECT_EQ(ofnode_read_string(node, "flag"), nullptr);
  EXPECT_TRUE(ofnode_read_bool(node, "flag"));
  // The size includes the terminators of the three strings: 2 + 3 + 2 = 7.
  EXPECT_EQ(ofnode_read_size(node, "names"), 7);
  EXPECT_EQ(ofnode_stringlist_search(node, "names", "d"), 2);
  // Whole strings are compared, so "b" does not match the entry "bc".
  EXPECT_EQ(ofnode_stringlist_search(node, "names", "b"), -ENODATA);
  EXPECT_EQ(ofnode_stringlist_search(node, "absent", "b"), live() ? -ENOENT : -ENODATA);
  EXPECT_EQ(ofnode_stringlist_search(node, "unterminated", "x"), live() ? -EILSEQ : -EINVAL);
  EXPECT_NE(ofnode_read_u8_array_ptr(node, "bytes", 3), nullptr);
  // The live tree wants the exact length, while the flat tree also accepts 2 of the 3 bytes.
  EXPECT_EQ(ofnode_read_u8_array_ptr(node, "bytes", 2) == nullptr, live());
  EXPECT_EQ(ofnode_read_phy_mode(node), PHY_INTERFACE_MODE_RGMII_ID);
  EXPECT_EQ(ofnode_conf_read_int("speed", 1), 7);
  EXPECT_EQ(ofnode_conf_read_int("absent", 1), 1);

  std::string names;
  ofprop prop;
  // The loop ends at the first nonzero result, which reports that no property is left.
  for (int end = ofnode_first_property(ofnode_path("/config"), &prop); !end; end = ofnode_next_property(&prop)) {
    const char *name;
    int length;
    ofprop_get_property(&prop, &name, &length);
    names += name + std::to_string(length) + " ";
  }
  // Properties come in the order of the source, and "fast" counts 5 bytes with its terminator.
  EXPECT_EQ(names, "speed4 name-of-it5 ");
}

TEST_P(OfnodeTest, FindsNodes) {
  ofnode soc = ofnode_path("/soc");
  EXPECT_STREQ(ofnode_get_name(soc), "soc");
  EXPECT_STREQ(ofnode_get_name(ofnode_root()), "");
  EXPECT_EQ(ofnode_get_name(ofnode_null()), nullptr);
  EXPECT_EQ(ofnode_get_child_count(soc), 4);
  EXPECT_TRUE(ofnode_get_parent(uart()) == soc);
  EXPECT_TRUE(ofnode_path("serial0") == uart());
  EXPECT_FALSE(ofnode_valid(ofnode_path("loop"))) << "an alias that names itself";
  EXPECT_FALSE(ofnode_valid(ofnode_path("/soc/uart")) && live());
  EXPECT_EQ(ofnode_valid(ofnode_find_subnode(soc, "uart")), !live()) << "only the flat tree ignores unit addresses";
  EXPECT_TRUE(ofnode_by_compatible(ofnode_null(), "vexa,uart") == uart());
  EXPECT_EQ(ofnode_device_is_compatible(uart(), "generic-uart"), live()) << "only the live tree ignores case";
  // The search begins after the given node, so starting from the only match finds nothing, whereas
  // the null node above starts at the beginning of the tree.
  EXPECT_FALSE(ofnode_valid(ofnode_by_compatible(uart(), "vexa,uart")));
  char path[16];
  // The path has 14 characters and needs a 15th byte for the terminator, so a size of 15 just fits
  // and 14 does not.
  EXPECT_EQ(ofnode_get_path(uart(), path, 15), 0);
  EXPECT_STREQ(path, "/soc/uart@1000");
  EXPECT_EQ(ofnode_get_path(uart(), path, 14), -ENOSPC);

  EXPECT_TRUE(ofnode_is_enabled(uart()));
  EXPECT_TRUE(ofnode_is_enabled(soc));
  EXPECT_FALSE(ofnode_is_enabled(ofnode_path("/soc/uart@2000"))) << "\"ok\" is not \"okay\"";
  // This node has both tags, and bootph-all alone settles the answer without setting the migration
  // flag. The node checked next has only the other tag, which does set it. The flag is not cleared
  // in between, so the order of these two checks matters.
  EXPECT_TRUE(ofnode_pre_reloc(ofnode_path("/soc/uart@2000")));
  EXPECT_FALSE(gd->flags & GD_FLG_OF_TAG_MIGRATE);
  EXPECT_TRUE(ofnode_pre_reloc(uart()));
  EXPECT_TRUE(gd->flags & GD_FLG_OF_TAG_MIGRATE);
}

TEST_P(OfnodeTest, FollowsPhandles) {
  ofnode_phandle_args args;
  // The index counts entries, whose lengths vary with the cell count of the node they refer to:
  // the six cells of clocks form the four entries <&pll 5>, <0>, <&osc> and <&pll 9>. The result
  // is shared, so the checks after a call look at what that call stored.
  auto parse = [&](int index) {
    return ofnode_parse_phandle_with_args(uart(), "clocks", "#clock-cells", 0, index, &args);
  };
  EXPECT_EQ(parse(0), 0);
  EXPECT_STREQ(ofnode_get_name(args.node), "pll");
  EXPECT_EQ(args.args_count, 1);
  EXPECT_EQ(args.args[0], 5u);
  EXPECT_EQ(parse(1), -ENOENT) << "an empty entry";
  EXPECT_EQ(parse(2), 0);
  EXPECT_TRUE(args.node == ofnode_path("/oscillator"));
  EXPECT_EQ(args.args_count, 0);
  // An index past the last entry gives the same error as an empty entry, so a caller cannot tell
  // them apart by the code alone.
  EXPECT_EQ(parse(4), -ENOENT);
  EXPECT_EQ(parse(-1), -EINVAL);
  // The empty entry is counted too, which keeps the count usable as a limit for the index.
  EXPECT_EQ(ofnode_count_phandle_with_args(uart(), "clocks", "#clock-cells", 0), 4);
  EXPECT_EQ(ofnode_count_phandle_with_args(uart(), "absent", "#clock-cells", 0), -ENOENT);
  // Neither clock node has this cell count property, so the length of the first entry cannot be
  // determined.
  EXPECT_EQ(ofnode_count_phandle_with_args(uart(), "clocks", "#reset-cells", 0), -EINVAL);
  EXPECT_EQ(ofnode_count_phandle_with_args(ofnode_path("/soc/uart@2000"), "clocks", "#clock-cells", 0), -EINVAL)
      << "the argument is past the end";
}

TEST_P(OfnodeTest, TranslatesAddresses) {
  fdt_size_t size;
  // Offset 0x1000 is in the first range of soc: 0x140000000 + 0x1000.
  EXPECT_EQ(ofnode_get_addr_size_index(uart(), 0, &size), 0x140001000u);
  EXPECT_EQ(size, 0x100u);
  // Offset 0x20010 is 0x10 into the second range, which gives 0x200000000 + 0x10. The call after
  // it returns the same entry as written in reg.
  EXPECT_EQ(ofnode_get_addr_index(uart(), 1), 0x200000010u);
  EXPECT_EQ(ofnode_get_addr_size_index_notrans(uart(), 1, &size), 0x20010u);
  // There are only two entries, and a failed lookup overwrites the size as well as returning the
  // invalid address.
  EXPECT_EQ(ofnode_get_addr_size_index(uart(), 2, &size), FDT_ADDR_T_NONE);
  EXPECT_EQ(size, FDT_SIZE_T_NONE);
  EXPECT_EQ(ofnode_get_addr(ofnode_path("/soc/outside@90000")), FDT_ADDR_T_NONE);
  // The bus of this sensor has no size cells and no ranges. The live tree returns its address
  // untranslated, while the flat tree reports none.
  EXPECT_EQ(ofnode_get_addr(ofnode_path("/soc/i2c/sensor@48")), live() ? 0x48 : FDT_ADDR_T_NONE);
  EXPECT_EQ(ofnode_get_addr(ofnode_path("/closed/device@10")), live() ? FDT_ADDR_T_NONE : 0x10)
      << "only the live tree insists on \"ranges\"";

  resource res;
  EXPECT_EQ(ofnode_read_resource_byname(uart(), "control", &res), 0);
  // The end is inclusive: 0x140001000 + 0x100 - 1.
  EXPECT_EQ(res.end, 0x1400010ffu);
  EXPECT_EQ(ofnode_read_resource(uart(), 2, &res), -EINVAL);
  // The address is passed in the byte order of the tree and goes through dma-ranges instead of
  // ranges: 0x80000000 + 0x100.
  be32 address = 0x100;
  EXPECT_EQ(ofnode_translate_dma_address(uart(), &address), 0x80000100u);
}

TEST_P(OfnodeTest, WritesProperties) {
  // Freeing the root does not release nodes and properties added later, so leak detection is off
  // for this scope.
  __lsan::ScopedDisabler what_is_added_to_a_live_tree_stays;
  ofnode node = ofnode_path("/config"), child, again;
  EXPECT_EQ(ofnode_write_u32(node, "speed", 9), 0);
  EXPECT_EQ(ofnode_write_string(node, "new", "text"), 0);
  EXPECT_EQ(ofnode_conf_read_int("speed", 0), 9);
  EXPECT_STREQ(ofnode_conf_read_str("new"), "text");
  ASSERT_EQ(ofnode_add_subnode(node, "sub", &child), 0);
  // Even when the name is taken, the call hands back the node that has it.
  EXPECT_EQ(ofnode_add_subnode(node, "sub", &again), -EEXIST);
  EXPECT_TRUE(child == again);
  // "su" is a prefix of "sub" and must still count as a new name. Adding it can move "sub" in the
  // flat tree, which is why that node is looked up again before it is used.
  EXPECT_EQ(ofnode_add_subnode(node, "su", &again), 0);
  EXPECT_FALSE(ofnode_path("/config/su") == ofnode_path("/config/sub"));

  // The source node is after the target, so it moves while it is copied.
  child = ofnode_path("/config/sub");
  ASSERT_EQ(ofnode_copy_props(uart(), child), 0);
  // The six cells of clocks arrive complete: 6 * 4 = 24 bytes.
  EXPECT_EQ(ofnode_read_size(child, "clocks"), 24);
  EXPECT_EQ(ofnode_stringlist_search(child, "names", "d"), 2);
  EXPECT_TRUE(ofnode_read_bool(child, "q-tarn,dm-pre-reloc"));
}

// A node handle has to remember which blob it belongs to. The value of x differs in each blob and
// so reveals a lookup that went to the wrong one.
TEST(Oftree, SeveralFlatTreesCanBeUsedAtATime) {
  global_data old = *gd;
  std::vector<std::vector<u64>> blobs;
  for (int i = 0; i < 5; i++) {
    blobs.push_back(compile_tree("a { x = <" + std::to_string(i) + ">; ref = <&b>; b: b { y = <3>; }; };"));
  }
  gd->of_root = nullptr;
  gd->fdt_blob = blobs[0].data();
  gd->flags = 0;
  EXPECT_FALSE(oftree_valid(oftree_from_fdt(blobs[1].data()))) << "before relocation there is only the control tree";
  gd->flags = GD_FLG_RELOC;
  oftree_reset();
  // Besides the control tree in blobs[0], three more trees are accepted and a fourth is refused.
  for (int i = 1; i < 4; i++) EXPECT_TRUE(oftree_valid(oftree_from_fdt(blobs[i].data())));
  EXPECT_FALSE(oftree_valid(oftree_from_fdt(blobs[4].data())));

  // This tree was registered above, so it is found again although no further tree can be added.
  ofnode a = oftree_path(oftree_from_fdt(blobs[2].data()), "/a");
  EXPECT_EQ(ofnode_read_u32_default(a, "x", 99), 2u);
  ofnode b = ofnode_first_subnode(a);
  EXPECT_EQ(ofnode_to_fdt(b), blobs[2].data());
  EXPECT_TRUE(ofnode_get_parent(b) == a);
  ofnode_phandle_args args;
  // The phandle is resolved in the tree of the node that holds it, not in the control tree. With
  // no name for the cell count, the fixed count of 0 applies.
  ASSERT_EQ(ofnode_parse_phandle_with_args(a, "ref", nullptr, 0, 0, &args), 0);
  EXPECT_TRUE(args.node == b);
  *gd = old;
}

class LiveTreeTest : public testing::Test {
 protected:
  // The tests leave their tree in the global data, so it is freed here before the saved copy
  // replaces the pointer.
  ~LiveTreeTest() override {
    free(gd->of_root);
    *gd = old_;
  }
  // A failed assertion in here returns only from this helper, and the calling test goes on. The
  // blob is kept in a member so that it outlasts the test body.
  void build(const std::string &body) {
    blob_ = compile_tree(body);
    ASSERT_EQ(of_live_build(blob_.data(), &gd->of_root), 0);
  }
  std::vector<u64> blob_;
  global_data old_ = *gd;
};

TEST_F(LiveTreeTest, ScansAliases) {
  build(kBoard);
  device_node *uart = of_find_node_opts_by_path(nullptr, "/soc/uart@1000", nullptr);
  EXPECT_EQ(of_alias_get_id(uart, "serial"), 0);
  // The part before the number must match in full, so "seria" does not find serial0.
  EXPECT_EQ(of_alias_get_id(uart, "seria"), -ENODEV);
  EXPECT_EQ(of_alias_get_highest_id("serial"), 12);
  EXPECT_EQ(of_alias_get_highest_id("i2c"), -1) << "no number at the end";
  // The text after the colon in stdout-path is split off as options, and the part before it is
  // resolved as an alias.
  EXPECT_EQ(of_get_stdout(), uart);
  EXPECT_STREQ(of_stdout_options, "115200n8");

  device_node *other;
  // A second tree is built from the same blob without becoming the control tree, and the test has
  // to free it itself.
  ASSERT_EQ(unflatten_device_tree(blob_.data(), &other), 0);
  EXPECT_NE(of_find_node_opts_by_path(other, "/soc/uart@1000", nullptr), nullptr);
  EXPECT_EQ(of_find_node_opts_by_path(other, "serial0", nullptr), nullptr) << "aliases belong to the control tree";
  for (const char *path : {"", "//soc", "/soc/", "/:x", "serial0/none"}) {
    EXPECT_EQ(of_find_node_opts_by_path(nullptr, path, nullptr), nullptr) << path;
  }
  free(other);
}

TEST_F(LiveTreeTest, PhandlesHaveThreeNames) {
  build("a { linux,phandle = <5>; phandle = <5>; }; b { phandle = <7>; ibm,phandle = <9>; };");
  EXPECT_STREQ(gd->of_root->full_name, "/");
  EXPECT_STREQ(gd->of_root->child->full_name, "/a");
  EXPECT_EQ(gd->of_root->child->phandle, 5u);
  // Node b has two different values and ibm,phandle wins, so it is found by 9 and not by 7.
  EXPECT_EQ(of_find_node_by_phandle(nullptr, 9), gd->of_root->child->sibling);
  EXPECT_EQ(of_find_node_by_phandle(nullptr, 7), nullptr);
}

// In old blobs, nodes have a path instead of a name.
TEST_F(LiveTreeTest, ReadsOldFormat) {
  blob_ = compile_tree("bus { uart@5 { x = <1>; }; };", 0, 3);
  ASSERT_EQ(of_live_build(blob_.data(), &gd->of_root), 0);
  device_node *uart = of_find_node_opts_by_path(nullptr, "/bus/uart@5", nullptr);
  ASSERT_NE(uart, nullptr);
  // The short name drops the unit address, while full_name keeps the whole path.
  EXPECT_STREQ(uart->name, "uart");
  EXPECT_STREQ(uart->full_name, "/bus/uart@5");
}

TEST(FlatTree, AliasesMatchTheLastPartOfThePath) {
  auto blob = compile_tree(kBoard);
  // The number starts at -1, so the 12 taken from serial12 can only come from the call.
  int node = fdt_path_offset(blob.data(), "/soc/uart@2000"), number = -1;
  EXPECT_EQ(fdtdec_get_alias_seq(blob.data(), "serial", node, &number), 0);
  EXPECT_EQ(number, 12);
  EXPECT_EQ(fdtdec_get_alias_seq(blob.data(), "mmc", node, &number), -ENOENT);
  EXPECT_EQ(fdtdec_get_alias_highest_id(blob.data(), "serial"), 12);
}

TEST(FlatTree, ReservesMemory) {
  auto blob = compile_tree("#address-cells = <2>; #size-cells = <2>;", 2048);
  void *fdt = blob.data();
  // Both bounds are inclusive, so this region is 0x10000000 bytes long.
  fdt_memory region = {0x100000000, 0x10fffffff};
  const char *const compatibles[] = {"one", "two"};
  u32 phandle = 0, again = 0;
  ASSERT_EQ(fdtdec_add_reserved_memory(fdt, "fb", &region, compatibles, 2, &phandle, FDTDEC_RESERVED_MEMORY_NO_MAP), 0);
  // The unit address is written as two hexadecimal halves, so 0x100000000 becomes "1,0". When the
  // upper half is zero it is left out, as in fb@1000 below.
  int node = fdt_path_offset(fdt, "/reserved-memory/fb@1,0");
  ASSERT_GE(node, 0);
  EXPECT_EQ(fdt_get_phandle(fdt, node), phandle);
  EXPECT_TRUE(fdtdec_get_bool(fdt, node, "no-map"));
  EXPECT_EQ(fdt_stringlist_search(fdt, node, "compatible", "two"), 1);
  fdt_resource found;
  ASSERT_EQ(fdt_get_resource(fdt, node, "reg", 0, &found), 0);
  EXPECT_EQ(found.start, region.start);
  EXPECT_EQ(found.end, region.end);

  std::vector<u64> before = blob;
  // The same range under another name returns the existing phandle and leaves the blob unchanged
  // byte for byte.
  EXPECT_EQ(fdtdec_add_reserved_memory(fdt, "other", &region, nullptr, 0, &again, 0), 0);
  EXPECT_EQ(again, phandle);
  EXPECT_EQ(blob, before) << "the region was there already";
  // The first end extends the region and the second lies inside it, so the expected end is the
  // same in both rounds.
  for (u64 end : {0x11fffffff, 0x10000ffff}) {
    region.end = end;
    EXPECT_EQ(fdtdec_add_reserved_memory(fdt, "fb", &region, nullptr, 0, nullptr, 0), 0);
    ASSERT_EQ(fdt_get_resource(fdt, fdt_path_offset(fdt, "/reserved-memory/fb@1,0"), "reg", 0, &found), 0);
    EXPECT_EQ(found.end, 0x11fffffffu) << "a region only grows";
  }

  blob = compile_tree(R"(#address-cells = <2>; #size-cells = <2>; reserved-memory {
    #address-cells = <2>; #size-cells = <2>; fb@1000 { reg = <0 0x1000 0 0x1000>, <0 0x8000 0 0x1000>; }; };)",
                      2048);
  // The assignment replaced the contents of the vector, so the pointer must be fetched again.
  fdt = blob.data();
  // This starts like the first range of fb@1000 but ends at 0x2fff instead of 0x1fff, so that
  // range has to grow in place.
  region = {0x1000, 0x2fff};
  EXPECT_EQ(fdtdec_add_reserved_memory(fdt, "fb", &region, nullptr, 0, nullptr, 0), 0);
  node = fdt_path_offset(fdt, "/reserved-memory/fb@1000");
  ASSERT_EQ(fdt_get_resource(fdt, node, "reg", 0, &found), 0);
  EXPECT_EQ(found.end, 0x2fffu);
  ASSERT_EQ(fdt_get_resource(fdt, node, "reg", 1, &found), 0) << "the region's other range must stay reserved";
  EXPECT_EQ(found.start, 0x8000u);

  std::string long_name(100, 'x');
  region = {0x1000, 0x1fff};
  EXPECT_EQ(fdtdec_add_reserved_memory(fdt, long_name.c_str(), &region, nullptr, 0, nullptr, 0), 0);
}

TEST_P(OfnodeTest, ReadsDisplayTimings) {
  constexpr char kPanel[] = R"(
    panel { display-timings { first {}; second {
      clock-frequency = <1000>; hactive = <1 2 3>; vactive = <480>; hfront-porch = <1>; hback-porch = <1>;
      hsync-len = <1>; vfront-porch = <1>; vback-porch = <1>; vsync-len = <1>; hsync-active = <0>;
      pixelclk-active = <1>; interlaced; }; }; };
    single { panel-timing { clock-frequency = <1 2>; }; };)";
  auto blob = compile_tree(kPanel);
  // The fixture's tree is replaced by one for the panels. The root is set to null after it is
  // freed, so that the fixture does not free it again if building the new one fails.
  free(gd->of_root);
  gd->of_root = nullptr;
  gd->fdt_blob = blob.data();
  oftree_reset();
  if (live()) {
    ASSERT_EQ(of_live_build(blob.data(), &gd->of_root), 0);
  }

  display_timing timing;
  ofnode panel = ofnode_path("/panel");
  EXPECT_EQ(ofnode_decode_display_timing(panel, 1, &timing), 0);
  // A single cell sets the minimum, typical and maximum alike, while three cells set them in that
  // order, so hactive has a typical value of 2.
  EXPECT_EQ(timing.pixelclock.max, 1000u);
  EXPECT_EQ(timing.hactive.typ, 2u);
  // A polarity flag is set only for a property that is present: hsync-active of 0 means low, and
  // the missing vsync-active adds nothing.
  EXPECT_EQ(timing.flags, DISPLAY_FLAGS_HSYNC_LOW | DISPLAY_FLAGS_PIXDATA_POSEDGE | DISPLAY_FLAGS_INTERLACED);
  EXPECT_EQ(ofnode_decode_display_timing(panel, 2, &timing), -EINVAL);
  EXPECT_NE(ofnode_decode_display_timing(ofnode_path("/single"), 0, &timing), 0)
      << "two cells are neither one nor three";
  EXPECT_EQ(ofnode_decode_display_timing(ofnode_path("/single"), 1, &timing), -EINVAL);
  int node = fdt_path_offset(blob.data(), "/panel");
  EXPECT_EQ(fdtdec_decode_display_timing(blob.data(), node, 1, &timing), 0);
  EXPECT_EQ(timing.vactive.min, 480u);
  // Offset 0 is the root node, which has no timings of its own.
  EXPECT_EQ(fdtdec_decode_display_timing(blob.data(), 0, 0, &timing), -FDT_ERR_NOTFOUND);
}

// Calls functions that read a node of the current tree, for this node and all below it.
void read_everything(ofnode node, int depth) {
  // The depth limit bounds the recursion when damage changes how nodes are nested. Results are
  // ignored here, since only the memory accesses matter.
  if (!ofnode_valid(node) || depth > 8) return;
  u32 cells[4];
  fdt_size_t size;
  resource res;
  ofnode_phandle_args args;
  char path[100];
  (void)ofnode_get_path(node, path, sizeof path);
  ofnode_is_enabled(node);
  ofnode_read_phy_mode(node);
  (void)ofnode_read_u32_array(node, "reg", cells, 4);
  ofnode_stringlist_search(node, "names", "d");
  ofnode_device_is_compatible(node, "x");
  for (int i = 0; i < 3; i++) {
    ofnode_get_addr_size_index(node, i, &size);
    (void)ofnode_read_resource(node, uint(i), &res);
    (void)ofnode_parse_phandle_with_args(node, "clocks", "#clock-cells", 0, i, &args);
  }
  ofnode_count_phandle_with_args(node, "clocks", nullptr, 1);
  for (ofnode child : ofnode_subnodes(node)) read_everything(child, depth + 1);
}

TEST(DamagedTree, IsReadWithinItsBounds) {
  global_data old = *gd;
  auto good = compile_tree(kBoard);
  size_t size = fdt_totalsize(good.data());
  // The fixed seed repeats the same damage in every run, so a failing round can be reproduced.
  std::mt19937 random{1};
  int readable = 0;
  for (int round = 0; round < 3000; round++) {
    // In a heap block of the exact size, the sanitizer detects accesses past the tree's end.
    auto *bytes = static_cast<u8 *>(malloc(size));
    memcpy(bytes, good.data(), size);
    for (int change = 0; change < 1 + round % 4; change++) {
      // Seven of eight rounds spare the 40 bytes of the header, because damage there often makes
      // the blob unreadable as a whole. The remaining rounds may hit any byte.
      size_t at = round % 8 ? 40 + random() % (size - 40) : random() % size;
      bytes[at] = random() % 2 ? u8(random()) : u8(bytes[at] ^ 1 << random() % 8);
    }
    gd->fdt_blob = bytes;
    gd->flags = 0;
    gd->of_root = nullptr;
    // A damaged total size could claim more than was allocated, and reads within that claim would
    // leave the block, so such blobs are skipped.
    if (!fdt_check_header(bytes) && fdt_totalsize(bytes) <= size) {
      read_everything(ofnode_root(), 0);
      for (const char *alias : {"serial0", "loop", "i2c/sensor@48"}) ofnode_path(alias);
      int number;
      (void)fdtdec_get_alias_seq(bytes, "serial", fdt_path_offset(bytes, "/soc/uart@2000"), &number);
      fdtdec_get_alias_highest_id(bytes, "serial");
      // The reads above used the flat form because of_root was null. A successful build sets it,
      // so the same reads now go through the live tree.
      if (!of_live_build(bytes, &gd->of_root)) {
        readable++;
        read_everything(ofnode_root(), 0);
        for (const char *alias : {"serial0", "loop", "i2c/sensor@48"}) ofnode_path(alias);
      }
      free(gd->of_root);
    }
    free(bytes);
  }
  // This guards against a run that rejects nearly every blob and would therefore test almost
  // nothing.
  EXPECT_GT(readable, 500);
  *gd = old;
}

}  // namespace
}  // namespace tarn
