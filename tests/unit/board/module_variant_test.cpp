// Tests how device trees are adapted to the module's order code, which tells what hardware is fitted.
#include "board/vaskel/tessaro_vexor2/module_variant.h"

#include <gtest/gtest.h>
#include <libfdt.h>

#include "device_tree.h"
#include "lib/bytes.h"
#include "platform.h"

namespace tarn {
namespace {

#define BUS "/soc@0/bus@42080000"

constexpr char kTree[] = R"(
  #address-cells = <2>; #size-cells = <2>;
  memory@80000000 { reg = <0 0x80000000 0 0x40000000>; };
  cpus { cpu@0 { }; cpu@1 { }; };
  thermal-zones { cpu-thermal { trips { gpu-alert { }; }; cooling-maps { map1 { }; }; }; };
  arm-pmu { interrupts = <0 368 4>, <0 369 4>; interrupt-affinity = <1 2>; };
  timer { interrupts = <1 13 0x308>, <1 14 0x308>; };
  usb2_phy2: usb2-phy2 { };
  soc@0 {
    bus@42080000 {
      ttt-sw@4c000000 { }; gpu@48280000 { }; can@402d0000 { }; crypto@42030000 { }; crypto@42040000 { };
      eth1@482c0000 { mdio1 { }; };
      pcie@48400000 { };
      combined: phy@480c0000 { zq,rx_equalizer = <1>; };
      usb@48300000 { usb@48300000 { phys = <&usb2_phy2>; }; };
      i2c@46040000 { rtc@52 { }; tmp102@48 { }; };
    };
  };
)";

class ModuleTrees : public testing::Test {
 protected:
  void SetUp() override {
    console_output.clear();
    blob_ = compile_tree(kTree, 1000);
  }
  void *fdt() { return blob_.data(); }
  bool has(const char *path) { return fdt_path_offset(fdt(), path) >= 0; }
  std::vector<u32> cells(const char *path, const char *property) {
    int length = 0;
    auto value = static_cast<const be32 *>(fdt_getprop(fdt(), fdt_path_offset(fdt(), path), property, &length));
    return value ? std::vector<u32>(value, value + length / 4) : std::vector<u32>{};
  }
  std::string text(const char *path, const char *property) {
    int length = 0;
    auto value = static_cast<const char *>(fdt_getprop(fdt(), fdt_path_offset(fdt(), path), property, &length));
    return value ? std::string(value, length) : "";
  }
  std::vector<u64> blob_;
};

// Converts four characters of the order code to a register's value. The first one is in the lowest byte.
u32 code(const char *text) { return u32(text[0]) | text[1] << 8 | text[2] << 16 | text[3] << 24; }

TEST_F(ModuleTrees, TheFullModuleKeepsEverything) {
  std::vector<u64> before = blob_;
  ModuleVariant full{code("7F99"), code("9999")};
  fit_loader_tree(fdt(), full);
  fit_os_tree(fdt(), full);
  EXPECT_EQ(blob_, before);
}

TEST_F(ModuleTrees, MissingHardwareDisappears) {
  struct {
    const char *a, *b, *gone, *kept;
  } cases[] = {
      {"3C99", "9999", BUS "/ttt-sw@4c000000", "/cpus/cpu@1"},
      {"3C99", "9999", BUS "/gpu@48280000", BUS "/crypto@42030000"},
      {"5F99", "9999", BUS "/ttt-sw@4c000000", BUS "/gpu@48280000"},
      {"0C99", "9999", "/cpus/cpu@1", BUS "/ttt-sw@4c000000"},
      {"0C99", "9999", BUS "/can@402d0000", "/cpus/cpu@0"},
      {"7A99", "9999", BUS "/crypto@42040000", BUS "/gpu@48280000"},
      {"7F99", "0999", BUS "/eth1@482c0000/mdio1", BUS "/eth1@482c0000"},
  };
  for (auto &c : cases)
    for (auto fit : {fit_loader_tree, fit_os_tree}) {
      blob_ = compile_tree(kTree, 1000);
      fit(fdt(), {code(c.a), code(c.b)});
      EXPECT_FALSE(has(c.gone)) << c.a << c.b;
      EXPECT_TRUE(has(c.kept)) << c.a << c.b;
    }
  EXPECT_EQ(console_output, "");  // nodes that are missing anyway cause no errors
}

TEST_F(ModuleTrees, InterruptsAreReducedToASingleCore) {
  ModuleVariant single{code("1F39"), code("9999")};
  fit_loader_tree(fdt(), single);
  EXPECT_EQ(cells("/memory@80000000", "reg"), (std::vector<u32>{0, 0x80000000, 1, 0}));
  EXPECT_EQ(cells("/arm-pmu", "interrupts"), (std::vector<u32>{0, 368, 4, 0, 0, 0}));
  EXPECT_EQ(cells("/arm-pmu", "interrupt-affinity"), (std::vector<u32>{1, 0}));
  // The board's tree has four timer interrupts, this one only two. Nothing may be written beyond the end of the
  // property.
  EXPECT_EQ(cells("/timer", "interrupts"), (std::vector<u32>{1, 13, 0x108, 1, 14, 0x108}));

  blob_ = compile_tree(kTree, 1000);
  fit_os_tree(fdt(), single);
  EXPECT_EQ(cells("/arm-pmu", "interrupts"), (std::vector<u32>{0, 368, 4}));
  EXPECT_EQ(cells("/arm-pmu", "interrupt-affinity"), (std::vector<u32>{1}));
}

TEST_F(ModuleTrees, WithoutPcieTheCombinedPhyServesUsb) {
  fit_os_tree(fdt(), {code("7F99"), code("9390")});
  EXPECT_EQ(text(BUS "/pcie@48400000", "status"), std::string("disabled\0", 9));
  constexpr const char *kPhy = BUS "/phy@480c0000", *kUsb = BUS "/usb@48300000/usb@48300000";
  EXPECT_EQ(cells(kPhy, "zq,rx_equalizer").size(), 0u);
  EXPECT_TRUE(fdt_getprop(fdt(), fdt_path_offset(fdt(), kPhy), "zq,ssc-on", nullptr));
  EXPECT_EQ(text(kUsb, "phy-names"), std::string("usb2-phy\0usb3-phy\0", 18));
  EXPECT_EQ(cells(kUsb, "phys"), (std::vector<u32>{fdt_get_phandle(fdt(), fdt_path_offset(fdt(), "/usb2-phy2")),
                                                   fdt_get_phandle(fdt(), fdt_path_offset(fdt(), kPhy)), 4}));
  EXPECT_FALSE(has(BUS "/i2c@46040000/rtc@52"));
  EXPECT_FALSE(has(BUS "/i2c@46040000/tmp102@48"));
}

}  // namespace
}  // namespace tarn
