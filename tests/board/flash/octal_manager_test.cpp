// The manager of the octal memory interfaces: how the device tree configures it, and which configurations are rejected.
#include "tests/board/session.h"

namespace tarn {
namespace {

struct ManagerSession : Session {
  ManagerSession(const std::string &properties, const std::string &reserved = "",
                 std::vector<std::pair<uint64_t, uint32_t>> presets = {})
      : Session({.tree = board_tree_with("soc@0 { ommanager@40500000 { " + properties + " }; }; reserved-memory { " +
                                         reserved + " };"),
                 .presets = std::move(presets),
                 .spi_nand = true}) {
    boot_to_prompt();
  }
};

}  // namespace

TEST(OctalManagerTest, SharedPins) {
  ManagerSession session{"zq,omm-mux = <1>; zq,omm-req2ack-ns = <30>; zq,omm-cssel-ovr = <1>;"};
  EXPECT_NE(session.run_ok("mtd list").find("spi-nand0"), std::string::npos);
  // 30 ns are six clocks of 200 MHz. The second interface has 128 MiB of the window.
  EXPECT_EQ(session.board().octal_manager.read(0, 4), 5u << 16 | 0x30 | 1);
  EXPECT_EQ(session.board().syscfg.setting(simboard::Syscfg::kOctalMapping), 2u);
}

TEST(OctalManagerTest, InvalidWindowsAreRejected) {
  constexpr struct {
    const char *place, *message;
  } kCases[] = {
      {"reg = <0 0x6c000000 0 0x8000000>;", "[0x6c000000-0x73ffffff] doesn't fit inside [0x60000000-0x6fffffff]"},
      {"reg = <0 0x64000000 0 0x8000000>;", "[0x60000000-0x67ffffff] overlaps [0x64000000-0x6bffffff]"},
  };
  for (auto [place, message] : kCases) {
    ManagerSession session{"", std::string("mm-ospi2@68000000 { ") + place + " };"};
    std::string output = session.run_command("mtd list");
    EXPECT_NE(output.find(message), std::string::npos) << output;
    EXPECT_NE(output.find("No MTD device found"), std::string::npos) << output;
  }
}

// Another processor has configured the manager, so the loader only compares its settings with the tree.
TEST(OctalManagerTest, SettingsOfAnotherProcessorAreOnlyChecked) {
  constexpr uint32_t kFirewallId = 111, kForAnotherProcessor = 1 | 2 << 4;
  constexpr uint64_t kFirewall = 0x42080000, kMapping = 0x44232c00;
  for (uint32_t mapping : {2, 1}) {
    ManagerSession session{"", "", {{kFirewall + 0x100 + 8 * kFirewallId, kForAnotherProcessor}, {kMapping, mapping}}};
    std::string output = session.run_command("mtd list");
    EXPECT_EQ(output.find("AMCR value not coherent") == std::string::npos, mapping == 2) << output;
    EXPECT_EQ(output.find("spi-nand0") != std::string::npos, mapping == 2) << output;
  }
}

// The loader only takes a shared interface's semaphore when it uses the interface.
TEST(OctalManagerTest, ASharedInterfaceIsLockedOnlyWhenUsed) {
  constexpr uint32_t kFirewallId = 75, kBySemaphore = 3 | 2 << 16;
  constexpr uint64_t kRules = 0x42080100 + 8 * kFirewallId;
  ManagerSession session{"", "", {{kRules, kBySemaphore}}};
  EXPECT_EQ(session.run_ok("md.l 4208035c 1").substr(10, 8), "00000000");
  EXPECT_NE(session.run_ok("mtd list").find("spi-nand0"), std::string::npos);
  EXPECT_EQ(session.run_ok("md.l 4208035c 1").substr(10, 8), "00000011");
}

}  // namespace tarn
