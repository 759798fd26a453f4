// The driver of the NAND controller, with its registers in ordinary memory. What it does with a chip is tested on the
// simulated board.
#include <algorithm>
#include <vector>

#include "driver_model.h"
#include "drivers/clk/clk.h"
#include "drivers/mtd/nand/raw/vexa_fmc2/vexa_fmc2_nand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Runs the driver against an array in ordinary memory: tests preset the registers it reads and
// check the ones it writes. One test goes the whole way, from a device tree built by tree()
// through start() and probe(), and compares error codes and console output. The others fill in the
// driver's structures by hand and call its functions directly. The array belongs to the fixture,
// so each test begins with zeros, but the cases inside a test see what earlier ones left there.
class Fmc2Nand : public DriverModelTest {
 protected:
  alignas(4) u32 registers_[0x400 / 4] = {};
  u8 window_[16];  // no chip drives the data lines
  u32 &reg(u32 offset) { return registers_[offset / 4]; }
  Fmc2Nand() { std::ranges::fill(window_, 0xff); }

  // Three cells, as two address cells and one size cell demand: upper half, lower half, size 4.
  // The pointer 0x7f0012345678 becomes <0x7f00 0x12345678 4>.
  std::string address(const void *place) {
    char text[40];
    ulong number = reinterpret_cast<ulong>(place);
    snprintf(text, sizeof text, "<0x%lx 0x%lx 4> ", number >> 32, number & 0xffffffff);
    return text;
  }
  // The controller alone, or as bank 4 of the external bus `bus`.
  std::string tree(const std::string &compatible, const std::string &chip, int windows, const std::string &bus = {}) {
    const std::string clock = "clocks = <&clock>; ";
    std::string regions = bus.empty() ? address(registers_) : "";
    // All windows lead to the same window_. On a bus each is offset 0 of bank 4, which the ranges
    // property of the bus maps there.
    for (int i = 0; i < windows; i++)
      regions += (regions.empty() ? "" : ", ") + (bus.empty() ? address(window_) : "<4 0 4>");
    std::string node =
        "controller { compatible = \"" + compatible + "\"; reg = " + regions + "; " + clock + chip + "}; ";
    // A ranges entry is child address, parent address and size, so address() supplies its last
    // three cells.
    if (!bus.empty())
      node = "bus { compatible = \"" + bus +
             "\"; #address-cells = <2>; #size-cells = <1>; reg = " + address(registers_) + "; ranges = <4 0>, " +
             address(window_) + "; " + clock + node + "}; ";
    return "#address-cells = <2>; #size-cells = <1>; clock: clock { compatible = \"fixed-clock\"; "
           "#clock-cells = <0>; clock-frequency = <200000000>; }; " +
           node;
  }
  int probe() {
    udevice *dev;
    return uclass_get_device_by_driver(UCLASS_MTD, lists_driver_lookup_name("vexa_fmc2_nfc"), &dev);
  }
};

TEST_F(Fmc2Nand, TheDeviceTreeMustDescribeOneChip) {
  const std::string one = "nand { reg = <0>; };";
  struct {
    std::string compatible, chip;
    // Each chip select takes three windows. With 4, cs1 has only its first, so cmd_base is
    // missing; 9 would serve cs0 to cs2, so <2> fails for its number alone.
    int windows;
    int error;
    const char *message;
  } cases[] = {
      {"zq,vexor15-fmc2", one, 3, -ENODEV, ""},
      {"zq,vexor15-fmc2", "", 3, -EINVAL, "NAND chip not defined"},
      {"zq,vexor15-fmc2", one + "other { reg = <1>; };", 6, -EINVAL, "Too many NAND chips defined"},
      {"zq,vexor15-fmc2", "nand { };", 3, -EINVAL, "Invalid reg property size"},
      {"zq,vexor15-fmc2", "nand { reg = <0 1 2 3 4>; };", 3, -EINVAL, "Invalid reg property size"},
      {"zq,vexor15-fmc2", "nand { reg = <2>; };", 9, -EINVAL, "Invalid reg value: 2"},
      {"zq,vexor15-fmc2", "nand { reg = <0 0>; };", 3, -EINVAL, "Cs already assigned: 0"},
      {"zq,vexor15-fmc2", "nand { reg = <1>; };", 4, -EINVAL, "Resource cmd_base not found for cs1"},
      {"zq,vexor1-fmc2-nfc", one, 3, -EINVAL, ""},  // without its bus
  };
  for (auto &c : cases) {
    start(tree(c.compatible, c.chip, c.windows));
    take_output();
    EXPECT_EQ(probe(), c.error) << c.chip;
    std::string output = take_output();
    // An empty message is found in any output, so such cases check only the error code.
    EXPECT_NE(output.find(c.message), std::string::npos) << output;
    // A second try prints the same messages.
    EXPECT_EQ(probe(), c.error) << c.chip;
    EXPECT_EQ(take_output(), output);
    stop();
  }
  EXPECT_EQ(reg(0), 1u << 31);

  for (auto [compatible, bus] :
       {std::pair{"zq,vexor25-fmc2-nfc", "zq,vexor25-fmc2-ebi"}, {"zq,vexor1-fmc2-nfc", "zq,vexor1-fmc2-ebi"}}) {
    start(tree(compatible, one, 3, bus));
    EXPECT_EQ(probe(), -ENODEV) << compatible;
    stop();
  }
}

// A controller set up without probing. The priv pointers lead from the MTD device to the chip and
// on to the controller. The strength is set before the callbacks, as it alone tells the BCH engine
// from the Hamming engine here.
struct Engine {
  vexa_fmc2_nfc nfc{};
  nand_chip &chip = nfc.nand.chip;
  Engine(void *registers, int strength) {
    nfc.io_base = Mmio{reinterpret_cast<ulong>(registers)};
    chip.priv = &nfc;
    chip.mtd.priv = &chip;
    chip.ecc.strength = strength;
    vexa_fmc2_nfc_nand_callbacks_setup(&chip);
  }
};

TEST_F(Fmc2Nand, CorrectsBitsThatTheEccEngineReports) {
  Engine bch{registers_, FMC2_ECC_BCH8};
  u8 data[512] = {};
  reg(0x254) = 1 << 1;
  reg(0x27c) = 1 << 1 | 3 << 4;
  // Two bit positions share a register, 16 bits apart. Position 9 is bit 1 of byte 1, and 4095 is
  // bit 7 of byte 511.
  reg(0x280) = 4095 << 16 | 9;
  // The data ends at position 4095, so this third error is neither corrected nor counted, and the
  // result is 2.
  reg(0x284) = 4100;  // in the stored ECC, not in the data
  EXPECT_EQ(bch.chip.ecc.correct(&bch.chip.mtd, data, nullptr, nullptr), 2);
  EXPECT_EQ(data[1], 2);
  EXPECT_EQ(data[511], 0x80);
  EXPECT_EQ(std::ranges::count(data, 0), 510);
  reg(0x27c) = 1 << 1 | 15 << 4;  // more errors than position fields
  EXPECT_LE(bch.chip.ecc.correct(&bch.chip.mtd, data, nullptr, nullptr), 8);
  reg(0x27c) |= 1;
  EXPECT_EQ(bch.chip.ecc.correct(&bch.chip.mtd, data, nullptr, nullptr), -EBADMSG);
  reg(0x254) = 0;
  take_output();
  EXPECT_EQ(bch.chip.ecc.correct(&bch.chip.mtd, data, nullptr, nullptr), -ETIMEDOUT);
  EXPECT_EQ(take_output(), "Bch timeout\n");
}

TEST_F(Fmc2Nand, HammingCodeLocatesASingleWrongBit) {
  Engine hamming{registers_, FMC2_ECC_HAM};
  auto correct = [&](u8 *data, u32 difference) {
    u8 stored[3] = {0x12, 0x34, 0x56}, calculated[3];
    // Only the difference between the two codes matters, so any stored bytes will do. The lowest
    // byte comes first.
    for (int i = 0; i < 3; i++) calculated[i] = stored[i] ^ u8(difference >> 8 * i);
    return hamming.chip.ecc.correct(&hamming.chip.mtd, data, stored, calculated);
  };
  for (u32 position : {0u, 5u, 2730u, 4095u}) {
    u8 data[512] = {};
    u32 difference = 0;
    // Each of the 12 position bits sets one bit of a pair: 10 for a one, 01 for a zero. Position 0
    // gives 0x555555, position 5 gives 0x555566.
    for (int i = 0; i < 12; i++) difference |= (position >> i & 1 ? 2 : 1) << 2 * i;
    EXPECT_EQ(correct(data, difference), 1);
    EXPECT_EQ(data[position / 8], 1 << position % 8);
    // Inverting the top pair flips position bit 11, so the code names the bit 2048 places away.
    EXPECT_EQ(correct(data, difference ^ 3 << 22), 1) << "the code of another bit";
    // A pair of 00, or of 11 in the next line, fits no single wrong data bit.
    EXPECT_EQ(correct(data, difference & ~3u), -EBADMSG);
    EXPECT_EQ(correct(data, difference | 3), -EBADMSG);
    EXPECT_EQ(correct(data, 0), 0);
  }
}

TEST_F(Fmc2Nand, TimingsFollowTheChip) {
  start(tree("zq,vexor15-fmc2", "", 0));
  vexa_fmc2_nfc nfc{};
  nfc.io_base = Mmio{reinterpret_cast<ulong>(registers_)};
  nfc.nand.chip.priv = &nfc;
  udevice *dev;
  // The device is needed only for its clock of 200 MHz. It is not probed, which would fail without
  // a chip node.
  ASSERT_EQ(uclass_find_first_device(UCLASS_MTD, &dev), 0);
  ASSERT_EQ(clk_get_by_index(dev, 0, &nfc.clk), 0);
  struct {
    int mode, error;
    u32 common, attribute, control;  // in cycles of 5 ns
  } cases[] = {
      {0, 0, 0x01060a04, 0x014c0a22, 4 << 13 | 3 << 9},
      {3, 0, 0x01010601, 0x014f0613, 1 << 13 | 1 << 9},
      {4, -EOPNOTSUPP, 0, 0, 0},
  };
  for (auto &c : cases) {
    nand_data_interface timings;
    ASSERT_EQ(onfi_init_data_interface(&nfc.nand.chip, &timings, NAND_SDR_IFACE, c.mode), 0);
    EXPECT_EQ(vexa_fmc2_nfc_setup_interface(&nfc.nand.chip, -1, &timings), c.error);
    // Cleared after the call with chip select -1, so the values below come from the call for chip
    // 0. For the rejected mode they must stay 0.
    reg(0x88) = reg(0x8c) = reg(0x80) = 0;
    EXPECT_EQ(vexa_fmc2_nfc_setup_interface(&nfc.nand.chip, 0, &timings), c.error);
    EXPECT_EQ(reg(0x88), c.common) << c.mode;
    EXPECT_EQ(reg(0x8c), c.attribute) << c.mode;
    EXPECT_EQ(reg(0x80), c.control) << c.mode;
  }
}

}  // namespace
}  // namespace tarn
