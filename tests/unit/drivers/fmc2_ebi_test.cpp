// The external bus of the memory controller, with its registers in ordinary memory: what the driver writes for each
// bank's node.
#include <algorithm>

#include "driver_model.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The numbers are printed into the compatible string, so they have to match the names that the
// driver knows.
constexpr int kVexor1 = 1, kVexor25 = 25;

class ExternalBus : public DriverModelTest {
 protected:
  // Has no initial value here. SetUp() clears it before each test, and tests with several cases
  // call SetUp() again, so that nothing is left from the probe before.
  u32 registers_[0x400 / 4];
  u32 &reg(u32 offset) { return registers_[offset / 4]; }

  // 266 MHz make a cycle of 3.759 ns.
  int probe(int generation, const std::string &banks) {
    char text[500];
    ulong base = reinterpret_cast<ulong>(registers_);
    snprintf(text, sizeof(text),
             "#address-cells = <2>; #size-cells = <1>; "
             "clock: clock { compatible = \"fixed-clock\"; #clock-cells = <0>; clock-frequency = <266000000>; }; "
             "bus { compatible = \"zq,vexor%d-fmc2-ebi\"; reg = <0x%lx 0x%lx 0x400>; clocks = <&clock>; "
             "#address-cells = <2>; #size-cells = <1>; ",
             generation, base >> 32, base & 0xffffffff);
    // The banks are appended after formatting, so their length isn't limited by the buffer. The
    // last brace closes the bus node.
    start(text + banks + " };");
    udevice *dev;
    // Getting the device also probes it, so this is the error of the driver's probe function.
    int error = uclass_get_device_by_name(UCLASS_NOP, "bus", &dev);
    // The registers belong to the fixture and outlast the device, so tests can read them after
    // this.
    stop();
    return error;
  }
  void SetUp() override { std::ranges::fill(registers_, 0); }
};

// `properties` are given without their common prefix, "zq,fmc2-ebi-cs-".
std::string bank(int number, int type, std::initializer_list<const char *> properties = {}) {
  // For example, bank(2, 12) gives a node memory@2 with reg = <2 0 0x100> and transaction type 12.
  std::string text = "memory@" + std::to_string(number) + " { reg = <" + std::to_string(number) +
                     " 0 0x100>; zq,fmc2-ebi-cs-transaction-type = <" + std::to_string(type) + ">; ";
  for (const char *property : properties) text += std::string("zq,fmc2-ebi-cs-") + property + "; ";
  return text + "}; ";
}

// Times are rounded up to whole cycles: 20 / 3.759 = 5.3 becomes 6. The read timings 0x80050600
// hold this as 6 from bit 8 on and as 5, one less, from bit 16 on. In the same way 4 ns are 2
// cycles, stored as 2 in the top bits of the read timings but as 1 in those of the write timings.
TEST_F(ExternalBus, PropertiesSetTheRegisters) {
  struct {
    const char *name;
    std::string node;
    // The two control values differ just for the continuous clock, whose enable bit 20 is in the
    // bank's control register on the older generation and in the common register 0x20 on the newer
    // one.
    u32 control, timings, write_timings, vexor25_control;
  } cases[] = {
      {"NOR, without properties", bank(0, 7), 0x5059, 0x300fffff, 0x300fffff, 0x5059},
      {"synchronous PSRAM", bank(0, 8, {"cpsize = <128>", "address-setup-ns = <1>"}), 0x91115, 0x00ff0000, 0x000f0000,
       0x91115},
      {"20 ns are 6 cycles",
       bank(0, 2,
            {"data-setup-ns = <20>", "bus-turnaround-ns = <20>", "data-hold-ns = <4>", "write-data-hold-ns = <4>",
             "address-setup-ns = <0>", "buswidth = <8>", "write-data-setup-ns = <0>", "address-hold-ns = <8>"}),
       0x5001, 0x80050600, 0x400f010f, 0x5001},
      {"multiplexed",
       bank(0, 1,
            {"mux-enable", "address-setup-ns = <0>", "address-hold-ns = <0>", "waitpol-high", "wait-enable",
             "asyncwait-enable", "byte-lane-setup-ns = <100>"}),
       0xc09217, 0x000fff11, 0x000fffff, 0xc09217},
      // A clock period of 30 ns is 8 cycles, stored as a divider of 7. A latency of 60 ns is 16 cycles, or 2 clock
      // periods, stored as 0.
      {"continuous clock",
       bank(0, 10, {"cclk-enable", "clk-period-ns = <30>", "data-latency-ns = <60>", "waitcfg-enable"}), 0x181959,
       0x007f0000, 0x000f0000, 0x81959},
  };
  for (auto &c : cases) {
    for (int generation : {kVexor1, kVexor25}) {
      SetUp();
      EXPECT_EQ(probe(generation, c.node), 0) << c.name;
      // The shift binds more tightly than the mask, so this tests bit 20.
      bool is_new = generation == kVexor25, continuous = reg(0x20) & 1 << 20;
      // The controller is enabled by bit 31, which is in the first bank's control register on the
      // older generation and in register 0x20 on the newer one.
      EXPECT_EQ(reg(0), (is_new ? c.vexor25_control : c.control) | (is_new ? 0 : 1u << 31)) << c.name;
      // With a common continuous clock the divider isn't stored in the bank's timings: 0x007f0000
      // becomes 0x000f0000.
      EXPECT_EQ(reg(4), continuous ? c.timings & ~0x00f00000 : c.timings) << c.name;
      EXPECT_EQ(reg(0x104), c.write_timings) << c.name;
      if (is_new) {
        // 0x170000 is the clock's enable bit 20 together with the divider 7 from bit 16 on.
        EXPECT_EQ(reg(0x20), 1u << 31 | (continuous ? 0x170000 : 0)) << c.name;
      }
    }
  }
}

// A maximum is rounded down: 375 / 3.759 = 99.8 gives 99 cycles and 187 / 3.759 = 49.7 gives 49.
TEST_F(ExternalBus, MaximumLowPulseTimesAreObserved) {
  std::string banks = bank(0, 0, {"max-low-pulse-ns = <375>"}) + bank(1, 0, {"max-low-pulse-ns = <187>"}) +
                      bank(2, 0, {"max-low-pulse-ns = <375>"});
  EXPECT_EQ(probe(kVexor1, banks), 0);
  // The older generation has one counter for all banks, so the shortest time wins: 49, with bits
  // 16 to 18 enabling it for banks 0 to 2.
  EXPECT_EQ(reg(0x20), 0x70000u | 49);
  SetUp();
  EXPECT_EQ(probe(kVexor25, banks), 0);
  // On the newer generation each bank has its own two-bit code in its control register, which is
  // at 8 times the bank's number. The longer time gets code 3 and the shorter one code 2.
  EXPECT_EQ(reg(0) >> 20 & 3, 3u);
  EXPECT_EQ(reg(8) >> 20 & 3, 2u);
}

TEST_F(ExternalBus, InvalidDeviceTreeNodesAreRejected) {
  // Chip select 4 is valid for a child node, whereas 5 is out of range. A NAND controller
  // conflicts with a bank that waits for NWAIT just on the older generation, as the last three
  // cases show.
  const std::string nand = "nand@4 { reg = <4 0 0x100>; }; ";
  struct {
    int generation;
    std::string banks;
    int error;
    const char *message;
  } cases[] = {
      {kVexor25, "", -ENODEV, "no subnodes found, disable the driver."},
      {kVexor25, bank(0, 0) + "other@0 { reg = <0 0 1>; };", -EINVAL, "bank already assigned: 0"},
      {kVexor25, "other { reg = <5 0 1>; };", -EINVAL, "invalid reg value: 5"},
      {kVexor25, "other { reg = <1 0 1>; };", -EINVAL, "transaction-type not defined in the device tree"},
      {kVexor25, bank(2, 12), -EINVAL, "setup chip select 2 failed: -22"},
      {kVexor25, bank(2, 0, {"buswidth = <32>"}), -EINVAL, "property zq,fmc2-ebi-cs-buswidth could not be set: -22"},
      {kVexor1, bank(0, 10, {"wait-enable"}) + nand, -EINVAL, "NWAIT signal connected to EBI and NAND controllers"},
      {kVexor25, bank(0, 10, {"wait-enable"}) + nand, 0, ""},
      {kVexor1, bank(0, 10) + nand, 0, ""},
  };
  for (auto &c : cases) {
    SetUp();
    // Drops what was printed before, so that the message must come from this probe.
    take_output();
    EXPECT_EQ(probe(c.generation, c.banks), c.error) << c.banks;
    EXPECT_NE(take_output().find(c.message), std::string::npos) << c.message;
    bool enabled = reg(c.generation == kVexor1 ? 0 : 0x20) >> 31;
    // The enable bit must come last: a tree that is rejected halfway must not leave the controller
    // running.
    EXPECT_EQ(enabled, !c.error) << c.banks;
  }
}

// Bank 2 is guarded by resource 3, so the resource number is one more than the bank's. Number 0 is
// the common configuration, tested at the end.
TEST_F(ExternalBus, ResourcesOfOtherOwnersAreNotUsed) {
  constexpr u32 kFiltered = 1, kShared = 2, kWithUs = 1 << 17;
  struct {
    u32 secure, rules, semaphore;
    const char *message;
  } cases[] = {
      {0, 0, 0, nullptr},
      {1 << 3, 0, 0, "resource 3 is configured as secure"},
      {0, kFiltered | 1 << 4, 0, nullptr},
      {0, kFiltered | 2 << 4, 0, "static CID2 set for resource 3"},
      {0, kFiltered | kShared, 0, "CID1 is block-listed for resource 3"},
      {0, kFiltered | kShared | kWithUs, 1 << 4, nullptr},
      {0, kFiltered | kShared | kWithUs, 1 | 2 << 4, "resource 3 is already used by CID2"},
  };
  for (auto &c : cases) {
    SetUp();
    // Bit 3 is the resource's secure bit. Its rules are at 0x30c + 24 = 0x324 and its semaphore at
    // 0x328.
    reg(0x300) = c.secure;
    reg(0x30c + 8 * 3) = c.rules;
    reg(0x310 + 8 * 3) = c.semaphore;
    take_output();
    EXPECT_EQ(probe(kVexor25, bank(2, 0)), c.message ? -EACCES : 0);
    std::string output = take_output();
    EXPECT_NE(output.find(c.message ? c.message : ""), std::string::npos) << output;
    // Offset 16 is bank 2's control register. It must still be 0 after a refusal, so access has to
    // be checked before anything is written.
    EXPECT_EQ(reg(16) != 0, !c.message);
  }

  // The common configuration belongs to the secure world, which may not have enabled the controller yet.
  for (u32 not_ready : {0, 1}) {
    SetUp();
    // Bit 0 makes the common configuration secure. A nonzero value at 0x84 then stands for a
    // controller that isn't enabled yet, and the probe must fail.
    reg(0x300) = 1;
    reg(0x84) = not_ready;
    EXPECT_EQ(probe(kVexor25, bank(2, 8, {"cclk-enable"})), not_ready ? -EACCES : 0);
    // Even the successful probe leaves the common register alone, although the bank asks for the
    // continuous clock and the controller would otherwise be enabled here.
    EXPECT_EQ(reg(0x20), 0u);
  }
  // The output isn't taken inside the loop, so it still holds the message of the second round.
  EXPECT_NE(take_output().find("FMC2 is not ready to be used."), std::string::npos);
}

}  // namespace
}  // namespace tarn
