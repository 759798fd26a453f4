// The environment on each flash memory that a board can start from, also when the power fails during a save.
#include <algorithm>

#include "simboard/media/flash/spi_nor.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

constexpr uint32_t kFromHyperFlash = 0x8100;

struct Medium {
  const char *name, *place;
  uint32_t context;
  bool BoardOptions::*fitted;
  bool volumes = false;
};

class EnvironmentOnFlash : public testing::TestWithParam<Medium> {
 protected:
  EnvironmentOnFlash() : session{options()} {
    session.boot_to_prompt();
    if (GetParam().volumes) session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000");
  }
  static BoardOptions options() {
    BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, GetParam().context}}};
    options.*GetParam().fitted = true;
    return options;
  }
  std::string version_after_power_cycle() {
    session.cycle_power();
    session.boot_to_prompt();
    return session.run_command("echo $version");
  }

  Session session;
};

// Unit tests cut the power at every single write. This test includes the chips, their drivers and the start-up.
TEST_P(EnvironmentOnFlash, IsSavedLoadedAndErased) {
  EXPECT_NE(session.transcript().find(std::string("Loading Environment from ") + GetParam().place), std::string::npos);
  session.run_ok("setenv version old; saveenv; setenv version new");
  auto before = session.board().save();
  uint64_t written = session.board().power.state.writes;
  session.run_ok("saveenv");
  uint64_t writes = session.board().power.state.writes - written;
  EXPECT_EQ(version_after_power_cycle(), "new\n");

  session.board().restore(*before);
  session.board().power.cut_after(writes / 2);
  session.type("saveenv\r");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
  std::string version = version_after_power_cycle();
  EXPECT_TRUE(version == "old\n" || version == "new\n") << version;

  std::string output = session.run_command("env erase; echo $?");
  if (GetParam().context == kFromHyperFlash) {
    EXPECT_EQ(output, "not possible\n1\n");
    return;
  }
  EXPECT_TRUE(output.ends_with("OK\n0\n")) << output;
  EXPECT_EQ(version_after_power_cycle(), "\n");
}

// A saved list of protected variables (".flags") takes effect at the next start, but only from HyperFlash: other media
// can't be read before the first variable is created. Boards may have lists on those media that were always ignored,
// and that must not start to reject settings.
TEST_P(EnvironmentOnFlash, SavedProtectionAppliesOnlyOnHyperFlash) {
  session.run_ok(
      "setenv fixed 1; setenv text a; setenv bootcmd 'echo booted'"
      "; setenv .flags 'fixed:dr,text:d,boot.*:sr,later:sr'; saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $fixed $text $bootcmd"), "1 a echo booted\n");
  const bool counts = GetParam().context == kFromHyperFlash;
  for (const char *name : {"fixed", "bootcmd", "later"})
    EXPECT_EQ(session.run_command(std::string("setenv ") + name + " 2").contains("## Error: Can't"), counts) << name;

  session.run_ok("env export -t 90000000; env import -d -t 90000000 $filesize");
  EXPECT_EQ(session.run_command("echo $fixed $text $bootcmd"), counts ? "1 a echo booted\n" : "2 a 2\n");

  // The protection ends when its variable is deleted, however that happens.
  session.run_command("setenv .flags");
  session.run_ok("setenv later 3; setenv fixed 3");
  session.run_ok("setenv .flags 'later:sr'; env default -a");
  session.run_ok("setenv later 4; setenv later 5; saveenv");
  EXPECT_EQ(session.run_command("echo $later"), "5\n");
}

TEST_P(EnvironmentOnFlash, TheSavedBootDelayAndBaudRateAreUsed) {
  session.run_ok("setenv bootdelay 3; setenv .callbacks baudrate:; setenv baudrate fast; setenv .callbacks; saveenv");
  session.cycle_power();
  session.expect("## Baudrate 0 bps not supported");
  session.expect("autoboot:  3 ");
  session.type(" ");
  session.expect(Session::kPrompt);
  session.run_ok("setenv baudrate 115200");
  // A slow port still sends the first messages when it is about to be reset, and a fast one when it becomes slow.
  session.run_ok("setenv .callbacks baudrate:; setenv baudrate 9600; setenv .callbacks; saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_NEAR(session.board().console().baud_rate(), 9600, 100);
  if (GetParam().context != kFromHyperFlash) return;  // only HyperFlash is read before there is a console
  session.run_ok("setenv .callbacks baudrate:; setenv baudrate 230400; setenv .callbacks; saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_NEAR(session.board().console().baud_rate(), 230400, 2000);
}

// Both memories have a partition for the environment. The memory that the board didn't start from must not even be
// formatted.
TEST(EnvironmentOnTwoFlashes, IsOnTheOneThatTheBoardStartedFrom) {
  for (auto [context, other] : {std::pair{0x3100u, "spi-nand0"}, {0x7100u, "nand0"}}) {
    BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}};
    options.nand = options.spi_nand = true;
    Session session{options};
    session.boot_to_prompt();
    session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000; saveenv");
    session.run_ok(std::string{"mtd read "} + other + " 90000000 0 1000000");
    auto content = session.memory(0x90000000, 0x1000000);
    EXPECT_TRUE(std::ranges::all_of(content, [](std::byte byte) { return byte == std::byte(0xff); })) << other;
  }
}

// The chip keeps its old data without reporting an error.
TEST(EnvironmentOnWornFlash, AFailedEraseIsReported) {
  auto chip = std::make_shared<simboard::SpiNor>(simboard::Image(16 << 20, std::byte(0xff)));
  Session session{{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, 0x4100}}, .spi_nor = true},
                  [&](Board &board) { board.spi.connect(0, chip); }};
  session.boot_to_prompt();
  session.run_ok("saveenv");
  chip->faults().keeps_data = true;
  EXPECT_TRUE(session.run_command("env erase").ends_with("Failed (-5)\n"));
}

// These chips refuse to write to the same 16 bytes twice, even to mark a copy as obsolete.
TEST(EnvironmentOnFlashWithEcc, EachSaveCounts) {
  Session session{{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, 0x4100}}, .spi_nor = true},
                  [&](Board &board) {
                    board.spi.connect(0, std::make_shared<simboard::SpiNor>(simboard::spi_nor_kind("S25HL512T")));
                  }};
  session.boot_to_prompt();
  session.run_ok("setenv version old; saveenv; setenv version new; saveenv");
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("echo $version"), "new\n");
  session.run_ok("env erase");
}

INSTANTIATE_TEST_SUITE_P(, EnvironmentOnFlash,
                         testing::Values(Medium{"SpiNor", "SPIFlash...", 0x4100, &BoardOptions::spi_nor},
                                         Medium{"HyperFlash", "Flash...", kFromHyperFlash, &BoardOptions::hyperflash},
                                         Medium{"SpiNand", "UBI...", 0x7100, &BoardOptions::spi_nand, true},
                                         Medium{"RawNand", "UBI...", 0x3100, &BoardOptions::nand, true}),
                         [](auto &info) { return std::string(info.param.name); });

}  // namespace
}  // namespace tarn
