/*
 * Checks which parts of RAM plan_dram_map() leaves mapped for given reservations in the device
 * tree. mapped_dram() compiles a small tree, describes 256 MiB of RAM in gd, plans the map and
 * prints the entries of mem_map that lie in RAM as "start+size". The expected strings therefore
 * show the gaps: an address between two pieces isn't mapped.
 */
#include <gtest/gtest.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "device_tree.h"
#include "memory_map/ram.h"
#include "platform.h"

namespace tarn {
namespace {

std::string mapped_dram(const std::string &regions) {
  // gd is shared with the other tests, so it's saved here and restored once the map is planned.
  // The map itself lies in mem_map and stays.
  const global_data before = *gd;
  auto tree = compile_tree(
      "#address-cells = <1>; #size-cells = <1>; reserved-memory { #address-cells = <1>; "
      "#size-cells = <1>; ranges; " +
      regions + " };");
  gd->fdt_blob = tree.data();
  gd->ram_base = 0x80000000;
  gd->ram_size = 0x10000000;
  gd->ram_top = 0x90000000;
  // The 8 bytes beyond 2 MiB take up one more page, so the loader's image appears below as a piece
  // of 0x201000 bytes.
  gd->mon_len = 2 * MiB + 8;
  plan_dram_map();
  *gd = before;
  std::string pieces;
  // The list ends with an entry whose size and attributes are both zero. One with attributes but
  // no size is merely skipped.
  for (const mm_region *region = mem_map; region->size || region->attrs; region++) {
    char line[60];
    // Entries below the start of RAM don't depend on the reservations.
    if (region->phys < 0x80000000 || !region->size) continue;
    EXPECT_EQ(region->virt, region->phys);
    std::snprintf(line, sizeof line, "%lx+%lx ", region->phys, region->size);
    pieces += line;
  }
  return pieces;
}

TEST(DramMap, LeavesOutNoMapRegions) {
  EXPECT_EQ(mapped_dram(""), "80000000+10000000 ");
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x82000000 0x1000>; };"), "80000000+10000000 ") << "reserved, but without no-map";
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x82000000 0x1000>; no-map; status = \"disabled\"; };"), "80000000+10000000 ");
  // The region runs from 82000800 to 82001800 and touches two pages, so the map goes on at
  // 82002000.
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x82000800 0x1000>; no-map; };"), "80000000+2000000 82002000+dffe000 ")
      << "whole pages must be left out";
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x82000000 0x1000>, <0x83000000 0x1000>; no-map; };"),
            "80000000+2000000 82001000+fff000 83001000+cfff000 ")
      << "a region of several ranges";
  // `d` ends at 80001000 and so takes away the first page. `a` and `b` together leave one gap from
  // 82000000 to 82003000. `c` reaches past the end of RAM, but its part stays mapped: the last
  // piece ends at 90000000.
  EXPECT_EQ(
      mapped_dram("a@1 { reg = <0x82000000 0x2000>; no-map; }; b@2 { reg = <0x82001000 0x2000>; no-map; };"
                  "c@3 { reg = <0x8ff00000 0x80000000>; no-map; }; d@4 { reg = <0x60000000 0x20001000>; no-map; };"),
      "80001000+1fff000 82003000+dffd000 ")
      << "the regions overlap each other, the borders of the memory and the loader itself";
  // The page at 82001000 is in both regions, and no-map wins there. The first page of `a` stays
  // mapped.
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x82000000 0x2000>; }; b@2 { reg = <0x82001000 0x2000>; no-map; };"),
            "80000000+2001000 82003000+dffd000 ")
      << "reserved in two ways";
  EXPECT_EQ(mapped_dram("a@1 { reg = <0x89000000 0x1000000>; no-map; };"),
            "80000000+9000000 89800000+201000 8a000000+6000000 ")
      << "the image from which the loader started must stay mapped";
  EXPECT_EQ(mapped_dram("a@1 { reg = <0xa0000000 0x1000>; no-map; };"), "80000000+10000000 ")
      << "beyond the end of memory";
  // This region has no no-map, but is left out because of its node's name.
  EXPECT_EQ(mapped_dram("optee@1 { reg = <0x82000000 0x2000>; };"), "80000000+2000000 82002000+dffe000 ");
}

// A list of reservations has 32 entries. Regions that don't fit must stay mapped: the loader's allocator doesn't
// know that they are reserved either, so it may use their memory.
TEST(DramMap, TooManyRegionsAreReported) {
  std::string regions;
  // The regions have one page each and are 64 KiB apart, so 0xf000 bytes stay mapped between two
  // of them.
  for (int i = 0; i < 40; i++)
    regions += "r@" + std::to_string(i) + " { reg = <" + std::to_string(0x81000000u + unsigned(i) * 0x10000) +
               " 0x1000>; no-map; };";
  console_output.clear();
  EXPECT_NE(mapped_dram(regions).find("81001000+f000 "), std::string::npos);
  // 81270000 is the last region, as 39 is 0x27.
  EXPECT_NE(console_output.find("ERROR: reserving fdt memory region failed (addr=81270000 "), std::string::npos);
}

}  // namespace
}  // namespace tarn
