// Start-up: however the earlier boot stage enters the loader, the board reaches the prompt. Also resets, power-off and
// crashes.
#include <algorithm>

#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {

namespace {

constexpr uint64_t kMiB = 1 << 20;

struct Entry {
  const char *name;
  BoardOptions options;
  const char *ram;
};

// Returns random data to fill the memory that the loader uses at the top of RAM or for its early heap.
Bytes rubbish(size_t size) {
  Bytes bytes(size);
  uint32_t random = 1;
  for (std::byte &byte : bytes) byte = std::byte((random = random * 1664525 + 1013904223) >> 24);
  return bytes;
}

class EntryTest : public testing::TestWithParam<Entry> {};

TEST_P(EntryTest, ReachesThePrompt) {
  Session session{GetParam().options};
  session.boot_to_prompt();
  EXPECT_LT(session.board().cpu.instructions(), 5'500'000u) << "a start has become slow; see scripts/profile";
  const std::string &printed = session.transcript();
  EXPECT_NE(printed.find("Q-Tarn "), std::string::npos);
  EXPECT_NE(printed.find(GetParam().ram), std::string::npos) << printed;
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
  EXPECT_EQ(session.board().cpu.exception_level(), GetParam().options.exception_level);
  EXPECT_EQ(session.board().cpu.exceptions_taken(), 0u);
}

INSTANTIATE_TEST_SUITE_P(Board, EntryTest,
                         testing::Values(Entry{"Level1", {.exception_level = 1}, "1 GiB"}, Entry{"Level2", {}, "1 GiB"},
                                         Entry{"Level3", {.exception_level = 3}, "1 GiB"},
                                         Entry{"TreeInX2", {.tree_place = TreePlace::kInX2}, "1 GiB"},
                                         Entry{"TreeAppended", {.tree_place = TreePlace::kAppended}, "1 GiB"},
                                         Entry{"TreeBelow", {.tree_place = TreePlace::kBelowLoader}, "1 GiB"},
                                         Entry{"HalfGigabyte", {.ram = 512 * kMiB}, "512 MiB"},
                                         Entry{"TwoGigabytes", {.ram = 2048 * kMiB}, "2 GiB"},
                                         Entry{"FourGigabytes", {.ram = 4096 * kMiB}, "4 GiB"},
                                         Entry{"CoreThatManagesDirtyState", {.hardware_dirty_state = true}, "1 GiB"},
                                         Entry{"RubbishInMemory",
                                               {.loads = {{0x8fb00000, rubbish(5 * kMiB)},
                                                          {0xbd000000, rubbish(48 * kMiB)}},
                                                .rubbish_behind_image = true},
                                               "1 GiB"}),
                         [](auto &info) { return std::string(info.param.name); });

// The first one's translation tables are where the second one puts itself, because its tree reserves less.
TEST(Startup, ALoaderCanBeStartedByAnother) {
  Session session{{.tree = board_tree_with("reserved-memory { top@bfe00000 { reg = <0 0xbfe00000 0 0x200000>; }; };")}};
  session.boot_to_prompt();
  const Bytes &image = session.board().options().image;
  session.write_memory(simboard::kLoaderAddress, image);
  session.write_memory(simboard::kLoaderAddress + image.size(), board_tree_with(""));
  session.type("go 89800000\n");
  session.boot_to_prompt();
}

TEST(Startup, RelocatesItselfToTheTopOfMemory) {
  Session session = Session::booted();
  uint64_t pc = session.board().cpu.pc();
  EXPECT_GT(pc, simboard::kRamBase + 960 * kMiB);
  // A device tree may be appended to the file. So the image must end where its header says, and zero-initialised data
  // must start there.
  EXPECT_EQ(session.word(simboard::kLoaderAddress + 0x10), session.board().options().image.size());
  EXPECT_EQ(session.word(simboard::kLoaderAddress + 0x18), session.board().options().image.size());
  // The copy keeps the link address that it was built for.
  uint64_t copy = pc - (session.board().link_address(pc) - simboard::kLoaderAddress);
  EXPECT_NE(copy, simboard::kLoaderAddress);
  EXPECT_EQ(session.word(copy + 8), simboard::kLoaderAddress);
}

TEST(Startup, TheConsoleRunsAtItsBaudRate) {
  Session session = Session::booted();
  EXPECT_EQ(session.board().console().divisor_register(), 0x22cu);
  EXPECT_NEAR(session.board().console().baud_rate(), 115200, 1000);
}

struct ResetCase {
  const char *name;
  PsciVersion firmware;
  const char *command;
  uint32_t function;
};

class ResetTest : public testing::TestWithParam<ResetCase> {};

TEST_P(ResetTest, AsksTheFirmwareForTheRightReset) {
  auto &[name, firmware, command, function] = GetParam();
  Session session = Session::booted({.psci = firmware});
  session.type(std::string(command) + "\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
  EXPECT_EQ(session.board().psci->last_reset_function, function);
  session.restart();
  session.boot_to_prompt();
}

INSTANTIATE_TEST_SUITE_P(Board, ResetTest,
                         testing::Values(ResetCase{"Cold", PsciVersion::kVersion1Reset2, "reset", 0x84000009},
                                         ResetCase{"Warm", PsciVersion::kVersion1Reset2, "reset -w", 0xc4000012},
                                         ResetCase{"WarmRefused", PsciVersion::kReset2Refused, "reset -w", 0x84000009},
                                         ResetCase{"WarmWithoutReset2", PsciVersion::kVersion1, "reset -w", 0x84000009},
                                         ResetCase{"WarmOnOldFirmware", PsciVersion::kVersion02, "reset -w",
                                                   0x84000009}),
                         [](auto &info) { return std::string(info.param.name); });

TEST(Startup, PoweroffSwitchesTheBoardOff) {
  Session session = Session::booted();
  session.type("poweroff\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
}

TEST(Startup, FailedPoweroffAndResetAreReported) {
  Session session = Session::booted({.psci = PsciVersion::kRefusing});
  EXPECT_NE(session.run_command("poweroff").find("Power off not supported on this platform"), std::string::npos);
  session.type("reset\n");
  session.expect("System reset not supported on this platform");
}

// Returns the functions and source files of an address that the loader has printed, inlined functions first.
std::string place_of(std::string_view address) {
  return output_of("aarch64-linux-gnu-addr2line -f -C -i -e " BUILD_DIRECTORY "/q-tarn.elf " + std::string(address));
}

std::string after(const std::string &text, std::string_view label, size_t length) {
  size_t at = text.find(label);
  EXPECT_NE(at, std::string::npos) << label << " is missing in:\n" << text;
  return at == std::string::npos ? "0" : text.substr(at + label.size(), length);
}

// A crash prints addresses that can be looked up in the program with symbols, and resets the board.
TEST(Startup, CrashIsDumpedAndResetsTheBoard) {
  for (int level : {1, 2, 3}) {
    Session session = Session::booted({.exception_level = level});
    EXPECT_FALSE(session.board().cpu.read_system_register({3, 4, 2, 1}) & 1 << 8) << "SErrors would go unnoticed";
    session.type("md 4f000000 1\n");
    session.expect("\"Synchronous Abort\" handler, esr 0x96000010");
    std::string dump = session.read_until("Resetting CPU ...");
    EXPECT_EQ(dump.starts_with(", far 0x4f000000\r\n"), level < 3) << dump;
    EXPECT_NE(place_of(after(dump, "elr: ", 16)).find("common/text/hexdump.cpp"), std::string::npos) << dump;
    EXPECT_NE(place_of(after(dump, "lr : ", 16)).find(".cpp:"), std::string::npos) << dump;
    std::string instructions = output_of("aarch64-linux-gnu-objdump -d --start-address=0x" + after(dump, "elr: ", 16) +
                                         " " BUILD_DIRECTORY "/q-tarn.elf | head -n 8");
    EXPECT_NE(instructions.find(after(dump.substr(dump.find("Code: ")), "(", 8)), std::string::npos) << dump;
    if (level < 3) {  // at level 3, there is no firmware to ask for a reset
      EXPECT_EQ(session.run_to_end(), Session::End::kReset);
    }
  }
}

// If a start-up step fails, its address in the program is printed, and nothing runs after it.
TEST(Startup, AFailingStepStopsTheBoard) {
  Session session({.tree = board_tree_with("/delete-node/ memory@80000000;")});
  std::string printed = session.read_until("### ERROR ### Please RESET the board ###");
  EXPECT_NE(printed.find("DRAM:  initcall sequence "), std::string::npos) << printed;
  EXPECT_EQ(place_of(after(printed, "failed at call ", 16)).find("tarn::dram_init()"), 0u) << printed;
  EXPECT_NE(printed.find(" (err=-22)\r\n"), std::string::npos) << printed;
  size_t length = session.transcript().size();
  session.run_for(5 * kSecond);
  EXPECT_EQ(session.transcript().size(), length + 2);  // the end of the line
}

// If a device tree node stops the start, its name is printed, even if the node is needed before there is a console.
TEST(Startup, NodesThatStopTheStartAreNamed) {
  const char *two_names = "compatible = \"regulator-fixed\"; regulator-name = \"3V3\"; bootph-all;";
  const std::pair<std::string, std::string> cases[] = {
      {"firmware { scmi { protocol@17 { regulators { regulator@1 { regulator-name = \"sdcard-io\"; }; }; }; }; };",
       "regulator@1: regulator@0 already has the name 'sdcard-io'"},
      {std::string("supply-a {") + two_names + "}; supply-b {" + two_names + "};",
       "node '/supply-b' can't be used: -22"},
      {"gpio-keys { bootph-all; power { linux,code = <1>; }; };", "gpio-keys: power has no label"},
      {"soc@0 { bus@42080000 { display-controller@48010000 { /delete-property/ bootph-all; status = \"okay\"; }; }; };",
       "node '/soc@0/bus@42080000/display-controller@48010000' can't be used: -28"}};
  for (auto &[nodes, message] : cases) {
    Session session({.tree = board_tree_with(nodes)});
    session.expect(message);
    session.expect("Error binding driver '");
    session.expect("### ERROR ### Please RESET the board ###");
  }
}

// Before there is a console, messages need a port that the earlier boot stage has left ready to send.
TEST(Startup, ErrorsBeforeThereIsAConsoleAreReported) {
  constexpr uint64_t kControl = 0x400e0000, kDivisor = 0x400e000c;
  constexpr uint64_t kBootContext = simboard::Tamp::kBase + simboard::Tamp::kBootContext;
  constexpr uint32_t kHyperFlash = 0x8100;  // read before there is a console
  auto options = [&](const std::string &damage) {
    return BoardOptions{.tree = board_tree_with(damage),
                        .presets = {{kBootContext, kHyperFlash}, {kDivisor, 0x22c}, {kControl, 0x20000009}}};
  };
  // The board restarts, so that firmware on trial is given up.
  Session silent_firmware{options("firmware { scmi { arm,smc-id = <0x82001234>; }; };")};
  silent_firmware.expect("can't use the secure firmware's clocks: ");
  silent_firmware.expect("No serial driver found");
  EXPECT_EQ(silent_firmware.run_to_end(), Session::End::kReset);

  // The clocks are available after relocation.
  Session{options("firmware { scmi { /delete-property/ bootph-all; }; };")}.boot_to_prompt();
  Session{options("soc@0 { clock-controller@44200000 { /delete-property/ bootph-all; }; };")}.boot_to_prompt();

  BoardOptions wrong_memory = options("soc@0 { sram@a040000 { ranges = <0 0xa100000 0x1000>; }; };");
  wrong_memory.rubbish_behind_image = true;
  Session crash{wrong_memory};
  crash.expect("esr 0x96000010, far 0xa100004");
  EXPECT_EQ(crash.run_to_end(), Session::End::kReset);
  wrong_memory.presets.pop_back();  // the port is off
  EXPECT_EQ(Session{wrong_memory}.run_to_end(), Session::End::kReset);

  const std::string flash = "memory-controller@40430000 { status = \"okay\"; reg = <0x4f000000 0x400>; };";
  const std::string idle_port = "bus@42080000 { serial@40220000 { bootph-all; }; };";  // its clock is off
  Session{options("soc@0 { " + idle_port + "ommanager@40500000 {" + flash + "}; };")}.expect("far 0x4f000000");
  Session{options("soc@0 { clock-controller@44200000 { /delete-property/ access-controllers; }; };")}.expect(
      "Failed to parse");
}

// The earlier boot stage stores how the board was started in a register that survives a reset. The loader obeys a
// forced mode once, and clears it.
TEST(Startup, AForcedBootModeIsUsedOnce) {
  constexpr uint64_t kBootContext = simboard::Tamp::kBase + simboard::Tamp::kBootContext;
  Session session({.presets = {{kBootContext, 0xabcd6001}}});
  session.expect("Enter fastboot!");
  session.expect("configured in usb2 mode");
  session.type("\x03");  // there is no host
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("printenv boot_device"), "boot_device=usb\n");
  EXPECT_EQ(session.board().tamp.read(simboard::Tamp::kBootContext, 4), 0xabcd6000u);
}

// A peripheral that the firewall keeps for the secure world must not become a device.
TEST(Startup, FirewalledPeripheralsAreNotTouched) {
  constexpr uint64_t kSecure = simboard::Rifsc::kBase + 0x10;
  constexpr unsigned kUsart6 = 36;
  Session open = Session::booted();
  EXPECT_NE(open.run_command("dm tree").find("serial@40220000"), std::string::npos);
  Session closed({.presets = {{kSecure + kUsart6 / 32 * 4, 1u << kUsart6 % 32}}});
  closed.boot_to_prompt();
  EXPECT_EQ(closed.run_command("dm tree").find("serial@40220000"), std::string::npos);
}

TEST(Startup, TheModuleVariantSetsTheMemorySize) {
  Session session({.presets = {{simboard::Tamp::kBase + simboard::Tamp::kVariantA, 0x00304331}}});  // '1', 'C', '0'
  session.boot_to_prompt();
  EXPECT_NE(session.transcript().find("512 MiB"), std::string::npos) << session.transcript();
}

}  // namespace

}  // namespace tarn
